/*
 * Checks which paths the library accepts and how its list of folders follows the backend. The list
 * lives in the module's memory, so `restart` loads the module anew, while the backend and the fake
 * desktop with its keychain stay the same. Signing in comes before the first load, and the tests
 * then compare what the module answers with the requests that the backend received. Several of
 * them hold an answer back to show that a late list cannot undo a newer change.
 */
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { FakeShell } from '../../src/shell/fake.js';
import { createFakeShell } from '../../src/shell/fake.js';

let backend: Backend;
let desktop: FakeShell;
let library: typeof import('../../src/services/library/libraryFolders.js');
let root: string;
let movie: string;

beforeEach(async () => {
  backend = await startBackend();
  process.env.BACKEND_URL = backend.url;
  desktop = createFakeShell();
  await backend.session.signIn(desktop.keychain);
  await restart();

  // The temporary folder can itself be behind a link, and the answers are real paths, so the
  // expected paths must be real as well.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'library-')));
  movie = join(root, 'Movies', 'a.mkv');
  // The second name merely begins like the first, and the third differs only in case. A plain
  // comparison of prefixes, or one that ignores case, would accept the wrong files. Creating all
  // three needs a file system that distinguishes case.
  for (const folder of ['Movies', 'MoviesPrivate', 'movies']) {
    mkdirSync(join(root, folder));
    writeFileSync(join(root, folder, 'a.mkv'), '');
  }
});

afterEach(() => backend.close());

/**
 * The reset has to come first: the library then loads the same new shell module that was just
 * given the desktop.
 */
async function restart() {
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  library = await import('../../src/services/library/libraryFolders.js');
}

/**
 * Each test has a backend of its own, so the count starts at zero.
 */
const fetches = () => backend.received('GET /api/library/folders').length;

test('accepts only files whose real path is in an enabled folder', async () => {
  const added = await library.addLibraryFolder(`${join(root, 'Movies')}///`);
  expect(added).toMatchObject({ kind: 'ok', folder: { path: join(root, 'Movies'), enabled: true } });
  symlinkSync(join(root, 'MoviesPrivate', 'a.mkv'), join(root, 'Movies', 'out.mkv'));
  symlinkSync(movie, join(root, 'in.mkv'));
  // Each pair is a path and its answer. A link into the folder gives the real file, and a link out
  // of it gives null although it lies inside. The folder itself and missing files give null too.
  const cases = [
    [movie, movie],
    [join(root, 'in.mkv'), movie],
    [join(root, 'Movies', 'out.mkv'), null],
    [`${root}/Movies/../MoviesPrivate/a.mkv`, null],
    [join(root, 'MoviesPrivate', 'a.mkv'), null],
    [join(root, 'movies', 'a.mkv'), null],
    [join(root, 'Movies', 'missing.mkv'), null],
    [join(root, 'Movies'), null],
  ] as const;
  for (const [asked, answer] of cases)
    expect(await library.assertPathUnderEnabledFolder(asked), asked).toBe(answer);

  const { id } = library.getCachedLibraryFolders()[0] ?? { id: '' };
  // The file has not changed, so the null that follows comes from the switched-off folder alone.
  expect(await library.setLibraryFolderEnabled(id, false)).toMatchObject({ kind: 'ok' });
  expect(await library.assertPathUnderEnabledFolder(movie)).toBeNull();
});

test('fetches the folders again at a later request after a failure, at most every 10 s', async () => {
  await library.addLibraryFolder(join(root, 'Movies'));
  // Forgets the folder that was just added, so the module depends on the fetch that is about to
  // fail.
  await restart();
  backend.setFault('GET /api/library/folders', { status: 503, body: { error: 'busy' } });
  expect(await library.refreshLibraryFolders()).toEqual({ kind: 'error', status: 503, message: 'busy' });
  expect(library.describeFolderCache()).toBe(
    'load=stale(0s ago) flag=null folders=0 enabled=0 lastError=503:busy',
  );
  backend.setFault('GET /api/library/folders', null);
  // The backend works again, but the failure is less than 10 s old. The path is refused without
  // another request, and the count stays at 1.
  expect(await library.assertPathUnderEnabledFolder(movie)).toBeNull();
  expect(fetches()).toBe(1);

  // One millisecond past the 10 s a new fetch is allowed. The two simultaneous questions share it,
  // so the count rises to 2 and not to 3.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10_001 });
  const asked = [movie, movie].map((path) => library.assertPathUnderEnabledFolder(path));
  expect(await Promise.all(asked)).toEqual([movie, movie]);
  vi.useRealTimers();
  expect(fetches()).toBe(2);
});

test('ignores a list that was requested before a folder was switched off', async () => {
  const added = await library.addLibraryFolder(join(root, 'Movies'));
  const folder = added.kind === 'ok' ? added.folder : undefined;
  let answerLate = () => {};
  const late = new Promise<void>((resolve) => {
    answerLate = resolve;
  });
  let enabled = true;
  backend.route('GET /api/library/folders', async () => {
    // The answer is put together before the wait, so it still says that the folder is enabled when
    // it is finally sent.
    const body = { folders: [{ ...folder, enabled }] };
    await late;
    return { body };
  });
  const list = library.refreshLibraryFolders();
  // The request must have reached the backend before the folder is switched off; otherwise the
  // list would not be outdated.
  await vi.waitFor(() => expect(fetches()).toBe(1));
  await library.setLibraryFolderEnabled(folder?.id ?? '', false);
  // A later fetch would now report the true state, so only the delayed answer can wrongly enable
  // the folder.
  enabled = false;
  answerLate();
  await list;
  expect(await library.assertPathUnderEnabledFolder(movie)).toBeNull();
});

test('reports why the backend refused a change', async () => {
  const add = () => library.addLibraryFolder(join(root, 'Movies'));
  // Null means that nothing is known yet; the first successful change settles it.
  expect(library.isLibraryFeatureEnabled()).toBeNull();
  const added = await add();
  expect(library.isLibraryFeatureEnabled()).toBe(true);
  expect(await add()).toEqual({ kind: 'duplicate' });

  const id = added.kind === 'ok' ? (added.folder?.id ?? '') : '';
  expect(await library.deleteLibraryFolder(id)).toEqual({ kind: 'ok' });
  expect(await library.deleteLibraryFolder(id)).toEqual({ kind: 'not_found' });

  backend.library.featureOn = false;
  expect(await library.refreshLibraryFolders()).toEqual({ kind: 'flag_off' });
  expect(await library.setLibraryFolderEnabled(id, true)).toEqual({ kind: 'flag_off' });
  expect(await add()).toEqual({ kind: 'flag_off' });

  await restart();
  // The reply names no agent. The feature is still off at this point, yet the result is
  // `no_agent`, so the missing agent is noticed before the folder request can be refused.
  backend.setFault('POST /system/agent', { body: {} });
  expect(await add()).toEqual({ kind: 'no_agent' });
});

test('forgets the folders when another account signs in', async () => {
  await library.addLibraryFolder(join(root, 'Movies'));
  backend.setFault('GET /api/library/folders', { delayMs: 100 });
  // This list belongs to the first account and is still under way when the other one signs in. It
  // must be dropped when it arrives.
  const late = library.refreshLibraryFolders();
  await vi.waitFor(() => expect(fetches()).toBe(1));

  const { storeSession } = await import('../../src/session/auth.js');
  // Has the three parts of a JWT. The middle one holds the account in `sub`, which is how the
  // change of account can be seen.
  const accessToken = `eyJ.${btoa('{"sub":"bob"}')}.x`;
  await storeSession({ accessToken, refreshToken: 'refresh-of-bob', agentCredential: null });
  await late;
  expect(library.getCachedLibraryFolders()).toEqual([]);
  // `never` shows that the state is back at its beginning, as opposed to a list that was loaded
  // and happened to be empty.
  expect(library.describeFolderCache()).toBe('load=never(never) flag=null folders=0 enabled=0');
});

test('remembers the folders after a restart, but not for another account or after a sign-out', async () => {
  await library.addLibraryFolder(join(root, 'Movies'));
  const { keychain } = desktop;
  const foldersAfterRestart = async () => {
    await restart();
    // The token is read first so that the account is known when the stored folders are recalled.
    // No refresh is requested here.
    await (await import('../../src/session/auth.js')).getToken();
    library.recallLibraryFolders();
    return library.getCachedLibraryFolders().length;
  };
  expect(await foldersAfterRestart()).toBe(1);
  // Writes to the keychain directly, without the sign-in code, so nothing had the chance to clear
  // the folders. They must be refused because they belong to another account.
  await keychain.set('Trevik Agent', 'jwt', `eyJ.${btoa('{"sub":"bob"}')}.x`);
  expect(await foldersAfterRestart()).toBe(0);
  await keychain.delete('Trevik Agent', 'jwt');
  expect(await foldersAfterRestart()).toBe(0);
});

test.each([
  ['/', '/'],
  ['C:\\', 'C:\\'],
  ['D:\\Films\\', 'D:\\Films'],
])('the folder %s is registered as %s', async (chosen, path) => {
  await library.addLibraryFolder(chosen);
  expect(backend.received('POST /api/library/folders')[0]?.body).toMatchObject({ path });
});
