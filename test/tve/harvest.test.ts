/** Tests harvests of the simulated provider's networks in a real browser. */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import { processesOf } from '../../household/harness.js';
import { trustAuthority } from '../../household/provider/authority.js';
import type { NetworkSwitches } from '../../household/provider/pages.js';
import type { Provider } from '../../household/provider/site.js';
import { startProvider } from '../../household/provider/site.js';
import { harvest } from '../../src/services/tve/harvester.js';
import { PAGE_GONE } from '../../src/services/tve/harvestResult.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';
import type { LinuxProviderBrowser } from '../../src/shell/linux/providerBrowser.js';
import { createProviderBrowser } from '../../src/shell/linux/providerBrowser.js';
import { GNOME, useGnome } from '../shell/gnome.js';

vi.setConfig({ testTimeout: 240_000, hookTimeout: 400_000 }); // the first run on a computer also encodes the provider's videos
/**
 * Besides being the folder of the stored profile, this path identifies the browser's processes in
 * noBrowserRuns.
 */
const profile = `${process.env.HOME}/profile`;

let desktop: Desktop;
let provider: Provider;
/**
 * The tests share this browser and its profile. One of them replaces the object to simulate a
 * restart, so helpers must go through the variable.
 */
let browser: LinuxProviderBrowser;

beforeAll(async () => {
  [provider, desktop] = await Promise.all([startProvider(2), startDesktop(['display'])]);
  // The desktop's variables must be in the environment before the browser is created, because its
  // processes need them to find the display.
  Object.assign(process.env, desktop.env);
  trustAuthority(process.env.HOME ?? '');
  browser = createProviderBrowser(profile, 5000);
  // Tells the browser that a keyring is there, so that it uses the profile on disk. The tests that
  // leave this call out get a profile in memory.
  browser.connect(true);
  // Everything but the provider browser is fake. harvest gets its browser from the shell, so a new
  // browser object must be set here again.
  setShell({ ...createFakeShell(), providerBrowser: browser });
});
afterAll(async () => {
  // The optional calls matter when beforeAll has failed halfway and some variables are still
  // unset. The browser ends before the desktop on which it shows its windows.
  await browser?.disconnect();
  await Promise.all([provider?.close(), desktop?.stop()]);
});

/** A short limit for harvests that find nothing, because those always run until their limit. */
const DEADLINE_MS = 30_000;
const look = (id: string, timeoutMs = 45_000) => harvest({ id, liveUrl: provider.pageOf(id) }, timeoutMs);
const noBrowserRuns = () => vi.waitFor(() => expect(processesOf(profile)).toEqual([]), 30_000);

test('finds the stream of every playable network and the failure reason of every other, with one page load each', async () => {
  provider.signsInByItself = true;
  // Each case has a network id, the switches that differ from the defaults, and the part of the
  // harvest result that must match.
  const cases: [string, Partial<NetworkSwitches>, object][] = [
    ['plain', {}, { ok: true, encryption: 'none' }],
    ['framed', { asks: 'in a frame' }, { ok: true }],
    ['advert', { offers: 'advert first' }, { ok: true, masterUrl: expect.stringContaining('/master.m3u8') }],
    ['intrusive', { isIntrusive: true }, { ok: true }],
    ['encrypted', { offers: 'drm' }, { reason: 'drm' }],
    ['refused', { inContract: false }, { reason: 'not_entitled' }],
    ['dash', { offers: 'dash' }, { reason: 'dash_only' }],
    ['silent', { offers: 'nothing' }, { reason: 'needs_sign_in' }],
    ['limited', { offers: 'only one stream at a time' }, { reason: 'no_stream' }],
    ['walled', { wall: 'bot check' }, { reason: 'bot_defense' }],
    ['busy', { wall: 'slow down' }, { reason: 'rate_limited' }],
  ];
  for (const [id, switches] of cases) provider.set(id, switches);
  for (let next = 0; next < cases.length; next += 2) {
    // Eleven cases make five pairs and one single harvest.
    const pair = cases.slice(next, next + 2); // the agent also runs two harvests at a time
    const results = await Promise.all(
      pair.map(([id]) => look(id, /dash|silent|limited/.test(id) ? DEADLINE_MS : undefined)),
    );
    expect(results).toMatchObject(pair.map(([, , expected]) => expected));
  }
  // The id is compared along with the count so that a failure names the network.
  for (const [id] of cases) expect([id, provider.pageLoads(id)]).toEqual([id, 1]);
  // Hidden pages may not open windows, so the intrusive network leaves this count at 0. The
  // sign-in window test uses the same switch and expects 2.
  expect(provider.pageLoads('window')).toBe(0);
  expect(provider.pageLoads('notifications-denied')).toBe(1);
  provider.set('down', { wall: 'down' });
  expect(await look('down')).toMatchObject({ detail: 'The network page failed to load (-324).' });
  // When memory is short, the system ends the page's process.
  expect(await harvest({ id: 'crashed', liveUrl: 'chrome://crash' })).toBe(PAGE_GONE);
});

test('leaves no address with a token in the files of the profile', async () => {
  provider.signsInByItself = true;
  const liveUrl = `${provider.pageOf('plain')}?code=secret-of-a-sign-in`;
  const found = await harvest({ id: 'plain', liveUrl });
  const token = found.ok ? new URL(found.masterUrl).searchParams.get('token') : null;
  // This also protects the search below: without a token it would look for an empty string, which
  // every file contains.
  expect(token).toHaveLength(36);
  // The browser may still write to its profile until it has exited, so the files are read only
  // after that.
  await noBrowserRuns();
  const files = readdirSync(profile, { recursive: true, withFileTypes: true }).filter((file) =>
    file.isFile(),
  );
  const leaks = files.filter((file) => {
    // The content stays a buffer, so the search also works in binary files such as the browser's
    // databases.
    const content = readFileSync(join(file.parentPath, file.name));
    return content.includes(token ?? '') || content.includes('secret-of-a-sign-in');
  });
  expect(leaks.map(({ name }) => name)).toEqual([]);
});

test('without a keyring, keeps the profile in memory, and deletes the one that a killed agent has left there', async () => {
  const memory = process.env.XDG_RUNTIME_DIR ?? '';
  const profiles = () => readdirSync(memory).filter((name) => name.startsWith('provider-browser-'));
  // The number in the name stands where the agent puts its process id. It is above the highest
  // process id that Linux gives out, so this folder cannot belong to a running agent.
  mkdirSync(join(memory, 'provider-browser-99999999-left'));
  const other = createProviderBrowser(`${profile}-2`, 5000);
  await other.openHidden('about:blank', {});
  // Exactly one folder remains, with the id of this process, so starting the browser has deleted
  // the abandoned one.
  expect(profiles()).toEqual([expect.stringContaining(`-${process.pid}-`)]);
  await other.disconnect();
  expect(profiles()).toEqual([]);
  expect(existsSync(`${profile}-2`)).toBe(false);
});

test('when the keyring starts after the agent, the next start of the browser uses the stored profile', async () => {
  const memory = process.env.XDG_RUNTIME_DIR ?? '';
  const profiles = () => readdirSync(memory).filter((name) => name.startsWith('provider-browser-'));
  const other = createProviderBrowser(`${profile}-3`, 500);
  const page = await other.openHidden('about:blank', {});
  const [early = ''] = profiles();
  // The browser is already running with its profile in memory when the keyring appears. It keeps
  // that profile until it exits, so the page is closed and the exit awaited before the next start.
  other.connect(true);
  page.close();
  await vi.waitFor(() => expect(processesOf(join(memory, early))).toEqual([]), 30_000);
  await other.openHidden('about:blank', {});
  // Both facts are needed: no profile is left in memory, and the one on disk now exists.
  expect([profiles(), existsSync(`${profile}-3`)]).toEqual([[], true]);
  await other.disconnect();
});

test('keeps the provider sign-in after the agent has restarted, and deletes it completely on sign-out', async () => {
  provider.signsInByItself = false;
  await noBrowserRuns();
  // Puts the provider's cookie into the browser directly, so the test needs no sign-in page. With
  // signsInByItself off, nothing else can sign the browser in.
  browser.cookies.keep(provider.login, [provider.signIn()]);
  expect(await look('plain')).toMatchObject({ ok: true });
  await browser.disconnect();
  browser = createProviderBrowser(profile, 5000); // it has no cookies in memory
  browser.connect(true);
  setShell({ ...createFakeShell(), providerBrowser: browser });
  expect(await look('plain')).toMatchObject({ ok: true });

  // The marker shows whether clear deletes the whole profile folder, not just its cookies.
  writeFileSync(join(profile, 'mark'), '');
  const underWay = look('plain', DEADLINE_MS);
  // This reference is taken before clear to simulate a response that arrives after the sign-out
  // and still wants to store its cookie. The late cookie must have no effect.
  const { cookies } = browser;
  await browser.clear();
  expect(existsSync(join(profile, 'mark'))).toBe(false);
  const since = provider.requests.length;
  cookies.keep(provider.login, ['sso=late; Path=/']);
  expect(cookies.headerFor(provider.login)).toBe('');
  // The first harvest was under way during the deletion, so only its failure is certain, not the
  // reason. The second starts afterwards and must find no sign-in.
  const results = await Promise.all([underWay, look('plain', DEADLINE_MS)]);
  expect(results).toMatchObject([{ ok: false }, { reason: 'needs_sign_in' }]);
  expect(provider.requests.slice(since).filter(({ cookie }) => cookie !== '')).toEqual([]);
});

test('the sign-in window keeps its bar above the network page when moved or resized, and lets the page open windows', async () => {
  provider.signsInByItself = true;
  provider.set('sign-in', { isIntrusive: true });
  const title = 'Sign in here';
  // Names under .invalid never resolve, so such a link cannot lead to a real site. Its click is
  // reported to onBarLink with the rest of the address, here "skip".
  const prefix = 'https://bar.invalid/';
  const heard: string[] = [];
  const walk = await browser.openWalk({
    ...{ title, width: 900, height: 600, minWidth: 300, minHeight: 200, barHeight: 64 },
    barLinkPrefix: prefix,
    onBarLink: (rest) => heard.push(rest),
    watcher: { onRequest: ({ url }) => heard.push(new URL(url).pathname) },
  });
  onTestFinished(() => walk.close()); // an open window would make the next test fail, too
  const closed = vi.fn();
  walk.onClosed(closed);
  // The link covers the whole bar, so the exact place of the click below does not matter.
  await walk.setBar(`<title>${title}</title><a href="${prefix}skip" style="position:fixed;inset:0">Skip</a>`);
  // The command prints lines such as WIDTH=900, which become the properties of an object.
  const geometry = async (window: string) => {
    const found = await desktop.input('getwindowgeometry', '--shell', window);
    return Object.fromEntries(found.split('\n').map((line) => line.split('='))) as Record<string, string>;
  };
  const ids = (await desktop.input('search', '--name', `^${title}$`)).trim().split('\n');
  // The bar and the page are separate windows with the same title. They are told apart by their
  // numeric ids, and the smaller one is taken as the bar.
  const [bar = '', page = ''] = ids.sort((one, other) => Number(one) - Number(other));
  /** Waits until the page fills the space below the bar, then returns its offset from the bar's window. */
  const pageOffset = () =>
    vi.waitFor(async () => {
      const [outer, inner] = [await geometry(bar), await geometry(page)];
      // The page must be as wide as the outer window and 64 pixels lower in height. At 800 by 500,
      // for example, it has to be 800 by 436.
      expect([inner.WIDTH, Number(inner.HEIGHT) + 64]).toEqual([outer.WIDTH, Number(outer.HEIGHT)]);
      return [Number(inner.X) - Number(outer.X), Number(inner.Y) - Number(outer.Y)];
    }, 20_000);
  const offset = await pageOffset();
  await desktop.input('windowmove', bar, '30', '50');
  await desktop.input('windowsize', bar, '800', '500');
  await vi.waitFor(async () => expect(await pageOffset()).toEqual(offset), 20_000);
  const { X, Y } = await geometry(bar);
  await vi.waitFor(
    async () => {
      // A point 30 pixels down lies within the 64 pixels of the bar. A set is compared because a
      // repeated attempt may click twice; it also shows that no page request has been made yet.
      await desktop.input('mousemove', String(Number(X) + 40), String(Number(Y) + 30), 'click', '1');
      expect(new Set(heard)).toEqual(new Set(['skip']));
    },
    { timeout: 20_000, interval: 1500 }, // a busy browser can miss a click on a window that has just been moved
  );

  walk.load(provider.pageOf('sign-in'));
  await vi.waitFor(
    async () => {
      // Key presses go to the focused window, so each attempt focuses the sign-in window first.
      await walk.focus();
      await desktop.input('key', 'Return'); // closes the page's message box
      expect(provider.pageLoads('window')).toBe(2);
    },
    { timeout: 30_000, interval: 1500 }, // a message box ignores keys that are pressed in quick succession
  );
  const popUp = () => desktop.input('search', '--name', '^window live$', 'getwindowgeometry');
  await vi.waitFor(async () => expect(await popUp()).toContain('1000x600'), 20_000);
  await vi.waitFor(() => expect(heard).toContain('/sign-in/master.m3u8'), 30_000);
  await walk.close();
  expect(closed).toHaveBeenCalledOnce();
  await noBrowserRuns();
});

test('after a restart of the browser, networks whose site has installed a service worker still play, each its own stream', async () => {
  provider.signsInByItself = true;
  const ids = ['one', 'two'];
  for (const id of ids) provider.set(id, { hasServiceWorker: true });
  const ownStreams = ids.map((id) => ({ masterUrl: expect.stringContaining(`/${id}/master.m3u8`) }));
  // This first visit lets the site install its service worker. After the browser has exited, the
  // next start finds the worker in the stored profile.
  expect(await look('one')).toMatchObject({ ok: true });
  await noBrowserRuns();
  const heard: string[] = [];
  const walk = await browser.openWalk({
    ...{ title: 'Sign in', width: 900, height: 600, minWidth: 300, minHeight: 200, barHeight: 64 },
    barLinkPrefix: 'https://bar.invalid/',
    onBarLink: () => {},
    watcher: { onRequest: ({ url }) => heard.push(new URL(url).pathname) },
  });
  walk.load(provider.pageOf('one'));
  await vi.waitFor(() => expect(heard).toContain('/one/master.m3u8'), 30_000);
  // Both harvests run while the sign-in window still shows network one, so requests of three pages
  // must not be mixed up.
  expect(await Promise.all(ids.map((id) => look(id)))).toMatchObject(ownStreams);
  await walk.close();
  await noBrowserRuns(); // the worker does not keep the browser running
});

test.runIf(existsSync(GNOME))('a sign-in page that opens as a tab is large enough on GNOME', async () => {
  await useGnome();
  const walk = await browser.openWalk({
    ...{ title: 'Sign in', width: 900, height: 600, minWidth: 300, minHeight: 200, barHeight: 64 },
    ...{ barLinkPrefix: 'https://bar.invalid/', onBarLink() {}, watcher: {} },
  });
  onTestFinished(() => walk.close());
  // The local page opens the provider's page by script and gives no window size, so the browser
  // itself decides how to show it.
  walk.load(`data:text/html,<script>open('${provider.pageOf('tab')}')</script>`);
  const tab = () => desktop.input('search', '--name', '^tab live - Chromium$', 'getwindowgeometry');
  await vi.waitFor(async () => expect(await tab()).toContain('1000x600'), 20_000);
});
