/** Tests the TV provider channels from sign-in to sign-out, with fake provider pages and the simulated backend. */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { FakeHiddenPage, FakeShell } from '../../src/shell/fake.js';
import { createFakeShell } from '../../src/shell/fake.js';

/**
 * The path is fixed when this module loads, so HOME must be set before then. Tests read and write
 * status.json here directly to see or fake what the agent has stored.
 */
const folder = join(process.env.HOME ?? '', '.trevik', 'tve');
/**
 * The ids are listed out of alphabetical order on purpose of the checks below, which expect pages
 * to load as harbour, hill, lake. The upper-case names let a test recognise a name, such as
 * HARBOUR, in the sign-in bar.
 */
const NETWORKS = ['lake', 'harbour', 'hill'].map((id) => ({
  id,
  name: id.toUpperCase(),
  live_url: `https://${id}.example/live`,
}));

let backend: Backend;
let fake: FakeShell;
/**
 * Holds the module instance of the current start. startAgain replaces it, so helpers must read
 * this variable at call time instead of keeping its functions across a restart.
 */
let control: typeof import('../../src/services/tve/tveControl.js');
let sources: typeof import('../../src/services/tuners/channelSourceMap.js');
/** Simulates what a network's page does as soon as it is opened. */
let act: (page: FakeHiddenPage) => void;

// One backend serves all tests of the file. Its address is put into the environment before
// startAgain loads the agent's modules for the first time.
beforeAll(async () => {
  backend = await startBackend();
  process.env.BACKEND_URL = backend.url;
});
afterAll(() => backend.close());

// The order matters: stored files and backend state are reset first, then startAgain creates a new
// fake shell, and only then does the account sign in, because the sign-in goes into the keychain
// of that new shell.
beforeEach(async () => {
  rmSync(folder, { recursive: true, force: true });
  backend.tve.catalog = NETWORKS;
  backend.tve.verdicts.clear();
  backend.session.account = 'ann';
  await startAgain();
  await backend.session.signIn(fake.keychain);
});
// The backend outlives the test, so its fault must be removed here. Stopping goes through the
// current control instance, which is the one that the last startAgain has loaded.
afterEach(async () => {
  backend.setFault('GET /api/tve/catalog', null);
  await control.stopTve();
});

/** Simulates a restart of the agent: module state is lost, files and the given keychain secrets remain. */
async function startAgain(secrets = new Map<string, string>()): Promise<void> {
  // Makes the dynamic imports below load new module instances. A static import at the top of the
  // file would still refer to the old ones.
  vi.resetModules();
  fake = createFakeShell();
  fake.secrets = secrets;
  // Each start returns to refusing pages, so a test that needs another behaviour has to set act
  // after calling startAgain.
  act = refuse;
  const { openHidden } = fake.providerBrowser;
  fake.providerBrowser.openHidden = async (url, watcher) => {
    const page = await openHidden(url, watcher);
    // The page's event comes 5 ms later, after openHidden has handed the page to its caller. The
    // value of act is taken when the page opens, so changing it later does not affect pages that
    // are already open.
    setTimeout(act, 5, { url, watcher });
    return page;
  };
  // The shell module must come from the same fresh set of modules as the control module. Otherwise
  // the fake would be registered in an instance that the control module does not use.
  (await import('../../src/shell/index.js')).setShell(fake);
  control = await import('../../src/services/tve/tveControl.js');
  sources = await import('../../src/services/tuners/channelSourceMap.js');
}

/** Simulates a provider that refuses the network because it is not part of the contract. */
function refuse({ watcher }: FakeHiddenPage): void {
  // The refusal is a 403 for a request inside the page, not for the page itself. The tests expect
  // the status not_entitled from it, unlike the main-frame 403 in wall.
  const url = 'https://login.provider.com/authorize';
  watcher.onResponse?.({ url, status: 403, headers: {}, isMainFrame: false });
}
/**
 * Simulates a bot check: the page itself is answered with 403 and a header that marks the bot
 * defence. The tests expect the status blocked from this.
 */
function wall({ url, watcher }: FakeHiddenPage): void {
  watcher.onResponse?.({ url, status: 403, headers: { 'x-datadome': '1' }, isMainFrame: true });
}

const statuses = () => Object.fromEntries(control.tveState().networks.map(({ id, status }) => [id, status]));
const all = (status: string) => ({ lake: status, harbour: status, hill: status });
const command = (name: unknown) => control.answerTveCommand({ requestId: 'r', command: name });
/**
 * Waits for a running check to end. It returns at once when no check is running, so the check has
 * to be started first.
 */
const checked = () => vi.waitFor(() => expect(control.tveState().checking).toBe(false));

test('stays disabled and hidden until the backend supplies a list of networks for the account', async () => {
  backend.tve.catalog = null;
  await control.startTve();
  expect(control.tveState()).toEqual({ enabled: false, signInOpen: false, checking: false, networks: [] });
  expect(sources.tveMasterUrl('lake')).toBeNull();
  expect(fake.hiddenPages).toEqual([]);
  // The menu module is imported only now so that it shares the module instances of this start.
  expect((await import('../../src/services/desktop/providerMenu.js')).providerSubmenu()).toEqual([]);
  expect(await command('status')).toMatchObject({ ok: true, state: { enabled: false } });
  expect(await command('check')).toMatchObject({ ok: false, error: 'not_enabled' });
  expect(await command('reboot')).toMatchObject({ ok: false, error: 'bad_command' });
  // Plain objects inherit a property named toString, so looking up the command in an object must
  // not accept inherited names.
  expect(await command('toString')).toMatchObject({ ok: false, error: 'bad_command' });
  // A command without a request id gets no answer at all, not an error.
  expect(await control.answerTveCommand({ command: 'status' })).toBeNull();
  // The check command asks the backend for the list again, so the agent becomes enabled without
  // another startTve.
  backend.tve.catalog = NETWORKS;
  expect(await command('check')).toMatchObject({ ok: true, state: { enabled: true, checking: true } });
  expect(sources.tveMasterUrl('lake')).toMatch(/\/tve\/[\w-]{24}\/lake\/master\.m3u8$/);
});

test('keeps its networks when something other than the backend answers', async () => {
  await control.startTve();
  backend.setFault('GET /api/tve/catalog', { body: '<!doctype html><title>Log in to this Wi-Fi</title>' });
  await control.startTve();
  expect(statuses()).toEqual(all('unknown'));
  await control.stopTve();
  // The fault is still set and module state is gone, so the networks seen after this restart must
  // come from what the agent stored earlier.
  await startAgain(fake.secrets);
  await control.startTve();
  expect(statuses()).toEqual(all('unknown'));
});

test('posts every verdict to the backend, keeps it after a restart, and does not check a blocked network again', async () => {
  act = (page) => (page.url.includes('hill') ? wall(page) : refuse(page));
  await control.startTve();
  control.checkTveNetworks();
  await checked();
  const expected = { ...all('not_entitled'), hill: 'blocked' };
  expect(statuses()).toEqual(expected);
  // Verdicts may reach the backend after the check has ended, hence the wait. The keys are sorted
  // because their order of arrival is not part of the expectation.
  await vi.waitFor(() =>
    expect([...backend.tve.verdicts.keys()].sort()).toEqual(['harbour', 'hill', 'lake']),
  );
  await control.stopTve();
  await startAgain(fake.secrets);
  const loaded: string[] = [];
  act = (page) => {
    loaded.push(page.url);
    refuse(page);
  };
  // With the catalog failing, both the networks and their verdicts have to be restored from
  // storage. The next check then loads harbour and lake but skips hill, whose stored status is
  // blocked.
  backend.setFault('GET /api/tve/catalog', { status: 500 });
  await control.startTve();
  expect(statuses()).toEqual(expected);
  control.checkTveNetworks();
  await checked();
  expect(loaded).toEqual(['https://harbour.example/live', 'https://lake.example/live']);
});

test('the sign-in window shows the networks that do not play yet, and all of them are checked after it closes', async () => {
  await control.startTve();
  const order: string[] = [];
  act = (page) => {
    order.push(page.url.slice(8, 12));
    // The first page answers after 200 ms, which keeps the first check in progress while the
    // sign-in window opens.
    if (order.length === 1) setTimeout(refuse, 200, page);
    else refuse(page);
  };
  control.checkTveNetworks();
  expect(await command('sign_in')).toMatchObject({ ok: true, state: { signInOpen: true } });
  expect(await command('check')).toMatchObject({ ok: false, error: 'sign_in_open' });
  const { providerSubmenu } = await import('../../src/services/desktop/providerMenu.js');
  expect(providerSubmenu()).toMatchObject([
    {
      label: 'TV Provider (Beta) — 0 of 3 channels',
      items: [{ label: 'Sign-in Window Is Open', enabled: false }, { enabled: false }],
    },
  ]);
  expect(fake.walk?.bar).toContain('HARBOUR');
  await fake.walk?.close();
  // The last three loads must be one full pass over the networks. The count above three, checked
  // below, shows that a page had also been loaded before that pass.
  await vi.waitFor(() => expect(order.slice(-3)).toEqual(['harb', 'hill', 'lake']));
  await checked();
  expect(order.length).toBeGreaterThan(3);
  fake.providerBrowser.openWalk = () => Promise.reject(new Error('no display'));
  expect(await command('sign_in')).toMatchObject({ ok: false, error: 'nothing_to_sign_in' });
});

test('deletes the provider sign-in when another account signs in, and stays disabled while deleting it fails', async () => {
  await control.startTve();
  control.checkTveNetworks();
  await checked();
  backend.session.account = 'bob';
  await backend.session.signIn(fake.keychain);
  // While deletion fails, status.json must keep naming ann. That name is how the next start
  // notices that the stored sign-in belongs to another account and tries again.
  fake.clearProvider = () => Promise.reject(new Error('the disk is full'));
  await control.startTve();
  expect(control.tveState().enabled).toBe(false);
  expect(sources.tveMasterUrl('lake')).toBeNull();
  expect(JSON.parse(readFileSync(join(folder, 'status.json'), 'utf8')).account).toBe('ann');
  const clear = vi.fn(async () => {});
  fake.clearProvider = clear;
  await control.startTve();
  expect(clear).toHaveBeenCalledOnce();
  expect(statuses()).toEqual(all('unknown'));
  expect(JSON.parse(readFileSync(join(folder, 'status.json'), 'utf8'))).toEqual({
    account: 'bob',
    networks: [],
  });
});

test('deletes the provider sign-in for another account, also after a check while nobody was signed in', async () => {
  await control.startTve();
  await control.stopTve();
  // No secrets are passed, so nobody is signed in during the next check. That check must not make
  // the agent forget that the stored sign-in was ann's, or bob would inherit it.
  await startAgain(); // the keyring is empty after a sign-out
  await control.startTve();
  control.checkTveNetworks();
  await checked();
  backend.session.account = 'bob';
  await backend.session.signIn(fake.keychain);
  const clear = vi.fn(async () => {});
  fake.clearProvider = clear;
  await control.startTve();
  expect(clear).toHaveBeenCalledOnce();
  expect(statuses()).toEqual(all('unknown'));
});

test('adopts stored verdicts that name no account, and after a provider sign-out marks networks as needs_sign_in', async () => {
  // A start and stop create the folder, since writeFileSync does not create missing folders.
  await control.startTve();
  await control.stopTve();
  const verdict = (id: string, status: string) => ({
    id,
    status,
    encryption: null,
    detail: null,
    checkedAt: '',
  });
  const old = { networks: [verdict('lake', 'available'), verdict('hill', 'drm')] };
  writeFileSync(join(folder, 'status.json'), JSON.stringify(old));
  await startAgain(fake.secrets);
  await control.startTve();
  expect(statuses()).toEqual({ lake: 'available', harbour: 'unknown', hill: 'drm' });
  expect(await command('sign_out')).toMatchObject({ ok: true });
  // Signing out turns lake's available and harbour's unknown into needs_sign_in, while the drm
  // verdict stays.
  expect(statuses()).toEqual({ lake: 'needs_sign_in', harbour: 'needs_sign_in', hill: 'drm' });
});

test('random overlapping sign-ins, starts, stops and checks leave at most one relay, no page and no foreign verdict', async () => {
  // The fixed seed repeats the same choices in every run. signIn also draws a number, but before
  // its first await, so the order of draws does not depend on timing.
  const random = seeded(7);
  const signIn = async () => {
    backend.session.account = random() < 0.5 ? 'ann' : 'bob';
    await backend.session.signIn(fake.keychain);
    await control.startTve();
  };
  const actions = [
    signIn,
    control.startTve,
    control.stopTve,
    control.signOutTve,
    async () => void control.checkTveNetworks(),
    async () => void (await command('sign_in')),
    async () => fake.walk?.close(),
  ];
  const running: Promise<unknown>[] = [];
  for (let round = 0; round < 200; round += 1) {
    // The action is not awaited, so actions overlap. The generator stays below 1, so the index
    // lies between 0 and 6.
    running.push(actions[Math.floor(random() * actions.length)]?.() ?? Promise.resolve());
    if (random() < 0.5) await new Promise((resolve) => setTimeout(resolve, random() * 10));
  }
  await Promise.all(running);
  await fake.walk?.close();
  // Whatever the random actions left behind, this ends in a started state with a known account,
  // which the following expectations need.
  await signIn();
  await checked();
  await vi.waitFor(() => expect(fake.hiddenPages).toEqual([]));
  expect(listeners()).toBe(1);
  expect(JSON.parse(readFileSync(join(folder, 'status.json'), 'utf8')).account).toBe(backend.session.account);
  // Switching to the account that is not signed in shows whether verdicts of the previous one
  // leak: every status has to be unknown again.
  backend.session.account = backend.session.account === 'ann' ? 'bob' : 'ann';
  await backend.session.signIn(fake.keychain);
  await control.startTve();
  expect(statuses()).toEqual(all('unknown'));
  await control.stopTve();
  await vi.waitFor(() => expect(listeners()).toBe(0), 1000);
  expect(readdirSync(folder).filter((name) => name.endsWith('.tmp'))).toEqual([]);
});

/** Returns how many TCP servers of this process are listening, not counting the backend's. */
function listeners(): number {
  const servers = process.getActiveResourcesInfo().filter((name) => name === 'TCPServerWrap');
  // The backend accounts for one listening server, so a running relay gives 1 and a stopped one 0.
  return servers.length - 1;
}

/** Returns a random number generator that gives the same numbers in every run. */
function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    // The product stays below 2^53, so the arithmetic is exact. A seed of 0 would give only zeros.
    // Seed 7 gives the state 337897 first, which is about 0.00016 after the division.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}
