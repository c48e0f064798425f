/*
 * Tests how the recordings folder is decided, checked and changed by the user. Before each test
 * the modules are loaded anew and get a new fake shell, and the tests reach both through `folders`
 * and `desktop`. The decision is tested with callbacks that only keep a set in memory. The check
 * and the change of folder work on real files and on scripted dialog answers, and the last test
 * runs a separate program with mounts of its own.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { FakeShell } from '../../src/shell/fake.js';
import { runWithOwnMounts } from '../library/deadDrives.js';

/**
 * Without `getRecordingsDir` of paths.js the type matches the object that `beforeEach` builds.
 * There the later spread wins, so recordingsDir.js has to come after paths.js.
 */
type Folders = typeof import('../../src/services/core/recordingsFolder.js') &
  typeof import('../../src/services/core/recordingsDir.js') &
  Omit<typeof import('../../src/services/core/paths.js'), 'getRecordingsDir'>;
let folders: Folders;
let desktop: FakeShell;

beforeEach(async () => {
  // The shell must be set after this reset. Otherwise `setShell` would change an instance of the
  // shell module that the newly loaded folder modules do not use.
  vi.resetModules();
  delete process.env.TREVIK_RECORDINGS_DIR;
  const { createFakeShell } = await import('../../src/shell/fake.js');
  const { setShell } = await import('../../src/shell/index.js');
  desktop = createFakeShell();
  setShell(desktop);
  folders = {
    ...(await import('../../src/services/core/recordingsFolder.js')),
    ...(await import('../../src/services/core/paths.js')),
    ...(await import('../../src/services/core/recordingsDir.js')),
  };
});

const bad = (reason: string) => ({ ok: false as const, reason });

/**
 * `usable` are the folders that exist, `makes` those that can be created, and `stored` the folder
 * that must be saved. In the third case `/mine` is missing and cannot be created, so `/default` is
 * used and saved. In the last case `/default` would work as well, but a folder from the
 * environment is not replaced.
 */
const folderCases = [
  { case: 'keeps a folder that works', usable: ['/mine'], outcome: 'configured' },
  { case: 'creates a missing folder', usable: [], makes: ['/mine'], outcome: 'created' },
  {
    case: 'uses the default folder from now on when the chosen one cannot be created',
    usable: ['/default'],
    outcome: 'fellBackToDefault',
    stored: '/default',
  },
  { case: 'records nothing when the default folder is missing, too', usable: [], outcome: 'degraded' },
  {
    case: 'records nothing when the folder that the environment names is missing',
    usable: ['/default'],
    source: 'env' as const,
    outcome: 'degraded',
  },
];
test.each(folderCases.map((folder) => [folder.case, folder] as const))(
  '%s',
  async (_, { usable, makes = [], source = 'config' as const, outcome, stored = null }) => {
    const there = new Set<string>(usable);
    let kept: string | null = null;
    const decision = await folders.decideRecordingsDir({
      dir: '/mine',
      source,
      defaultDir: '/default',
      // Reads the same set that `create` adds to, so a folder passes the check once it has been
      // created.
      validate: async (dir) => (there.has(dir) ? { ok: true } : bad('gone')),
      async create(dir) {
        if (!(makes as string[]).includes(dir)) throw new Error('no');
        there.add(dir);
      },
      async store(dir) {
        kept = dir;
      },
    });
    expect(decision).toMatchObject({ outcome, recordable: outcome !== 'degraded' });
    // A warning is due exactly when the chosen folder is not used: after a fallback and when
    // nothing can be recorded.
    expect(decision.warning === null).toBe(outcome === 'configured' || outcome === 'created');
    expect(kept).toBe(stored);
  },
);

test('validateRecordingsDir refuses system folders, missing folders and files', async () => {
  const file = join(homedir(), 'a file');
  writeFileSync(file, '');
  expect(await folders.validateRecordingsDir('/tmp')).toEqual(bad('/tmp is a system directory'));
  expect(await folders.validateRecordingsDir('/nowhere/tv')).toEqual(
    bad('/nowhere/tv does not exist (is the drive mounted?)'),
  );
  expect(await folders.validateRecordingsDir(file)).toEqual(bad(`${file} is not a directory`));
  // Nothing has created this folder, and its name begins with dots without being a step to the
  // parent. Neither may lead to a refusal.
  expect(await folders.validateRecordingsDir(join(homedir(), 'new', '...and tv'))).toEqual({ ok: true });
  // A path below a plain file, and a name of 300 characters where Linux file systems usually allow
  // 255 bytes. Both must give a refusal, not an exception.
  for (const odd of [join(file, 'tv'), `/nowhere/${'x'.repeat(300)}`])
    expect(await folders.validateRecordingsDir(odd)).toMatchObject({ ok: false });
  expect(folders.resolveLiveBufferDir()).toBe(join(homedir(), 'Trevik', 'LiveBuffer'));
});

test('validateRecordingsDir refuses an ext4 drive that can no longer be written to after an error', async () => {
  const files = await vi.importActual<typeof import('node:fs')>('node:fs');
  // Adds the flag to the end of every mount line, where the options of the file system stand. All
  // other files are read unchanged.
  const readFileSync = (path: string, encoding: 'utf8') => {
    const text = files.readFileSync(path, encoding);
    return path === '/proc/self/mountinfo' ? text.replaceAll('\n', ',emergency_ro\n') : text;
  };
  vi.doMock('node:fs', () => ({ ...files, readFileSync }));
  onTestFinished(() => void vi.doUnmock('node:fs'));
  // `doMock` affects only later imports, so the module has to be loaded again to see the changed
  // file.
  vi.resetModules();
  const { validateRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  expect(await validateRecordingsDir(homedir())).toEqual(bad(`${homedir()} is not writable`));
});

test('lets the user keep the previous folder or choose another after an unusable one', async () => {
  const before = folders.resolveRecordingsDir();
  const file = join(homedir(), 'no folder');
  writeFileSync(file, '');
  const pickNow = () => folders.promptChangeRecordingsDir(() => {});
  const question = vi.spyOn(desktop.dialogs, 'showMessage');
  // Runs in place of the question, while the first change is still waiting for its answer. The
  // returned 1 keeps the previous folder.
  question.mockImplementationOnce(async () => {
    expect(folders.resolveRecordingsDir()).toBe(before); // recordings that start meanwhile must not go to the unusable folder
    expect(await pickNow()).toBe(false); // there is only one question at a time
    return 1;
  });
  desktop.dialogAnswers = [file];
  expect(await pickNow()).toBe(false);
  expect(question).toHaveBeenCalledOnce();
  expect(folders.resolveRecordingsDir()).toBe(before);

  const good = join(homedir(), 'good');
  mkdirSync(good);
  // The replacement above was for one call, so the question now takes its answer from this list:
  // pick the file, answer 0 to choose another, pick the good folder.
  desktop.dialogAnswers = [file, 0, good];
  expect(await pickNow()).toBe(true);
  expect(await folders.getRecordingsDir()).toBe(good);
  expect(desktop.messages.at(-1)).toContain(`New recordings will be saved to:\n${good}`);
});

test('keeps the folder on a drive that the desktop mounts after the start', async () => {
  const lines = await runWithOwnMounts('../core/lateDriveProgram.ts', 'mount -t tmpfs tmpfs /media');
  expect(lines).toEqual(['/media/ann/usb/Recordings']);
});
