/** Harvests of the simulated provider's networks, in a real browser. */
import { existsSync } from 'node:fs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import { processesOf } from '../../household/harness.js';
import { trustAuthority } from '../../household/provider/authority.js';
import { LOGIN } from '../../household/provider/pages.js';
import type { NetworkSwitches, Provider } from '../../household/provider/site.js';
import { startProvider } from '../../household/provider/site.js';
import { harvest } from '../../src/services/tve/harvester.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';
import type { LinuxProviderBrowser } from '../../src/shell/linux/providerBrowser.js';
import { createProviderBrowser } from '../../src/shell/linux/providerBrowser.js';

vi.setConfig({ testTimeout: 240_000, hookTimeout: 400_000 }); // the provider's names stand for one run at a time
const profile = `${process.env.HOME}/profile`;

let desktop: Desktop;
let provider: Provider;
let browser: LinuxProviderBrowser;

beforeAll(async () => {
  [provider, desktop] = await Promise.all([startProvider(), startDesktop(['display'])]);
  Object.assign(process.env, desktop.env);
  trustAuthority(process.env.HOME ?? '');
  browser = createProviderBrowser(profile, 1000);
  browser.connect(true);
  setShell({ ...createFakeShell(), providerBrowser: browser });
});
afterAll(async () => {
  await browser?.disconnect();
  await Promise.all([provider?.close(), desktop?.stop()]);
});

const look = (id: string, timeoutMs = 20_000) => harvest({ id, liveUrl: provider.pageOf(id) }, timeoutMs);
const noBrowserRuns = () => vi.waitFor(() => expect(processesOf(profile)).toEqual([]), 30_000);

test('finds the stream of every network that has one, and the reason of every other, with one page load each', async () => {
  provider.signsInByItself = true;
  const cases: [string, Partial<NetworkSwitches>, object][] = [
    ['plain', {}, { ok: true, encryption: 'none' }],
    ['framed', { asks: 'in a frame' }, { ok: true }],
    ['advert', { offers: 'advert first' }, { ok: true, masterUrl: expect.stringContaining('/master.m3u8') }],
    ['intrusive', { isIntrusive: true }, { ok: true }],
    ['encrypted', { offers: 'drm' }, { reason: 'drm' }],
    ['refused', { inContract: false }, { reason: 'not_entitled' }],
    ['dash', { offers: 'dash' }, { reason: 'dash_only' }],
    ['silent', { offers: 'nothing' }, { reason: 'needs_sign_in' }],
    ['walled', { wall: 'bot check' }, { reason: 'bot_defense' }],
    ['busy', { wall: 'slow down' }, { reason: 'rate_limited' }],
  ];
  for (const [id, switches] of cases) provider.set(id, switches);
  for (let next = 0; next < cases.length; next += 2) {
    const pair = cases.slice(next, next + 2); // as many at once as the agent harvests
    const results = await Promise.all(pair.map(([id]) => look(id)));
    expect(results).toMatchObject(pair.map(([, , expected]) => expected));
  }
  for (const [id] of cases) expect([id, provider.pageLoads(id)]).toEqual([id, 1]);
  expect(provider.pageLoads('window')).toBe(0);
  expect(provider.pageLoads('notifications-denied')).toBe(1);
  provider.set('down', { wall: 'down' });
  expect(await look('down')).toMatchObject({ detail: 'The network page failed to load (-324).' });
});

test('keeps the provider sign-in while no browser runs, and nothing of it after a sign-out', async () => {
  provider.signsInByItself = false;
  await noBrowserRuns();
  browser.cookies.keep(LOGIN, [provider.signIn()]);
  expect(await look('plain')).toMatchObject({ ok: true });
  await noBrowserRuns();
  expect(await look('plain')).toMatchObject({ ok: true });

  const underWay = look('plain', 10_000);
  const { cookies } = browser;
  await browser.clear();
  expect(existsSync(profile)).toBe(false);
  expect(await underWay).toMatchObject({ reason: 'load_failed' });
  const since = provider.requests.length;
  cookies.keep(LOGIN, ['sso=late; Path=/']);
  expect(cookies.headerFor(LOGIN)).toBe('');
  expect(await look('plain', 10_000)).toMatchObject({ reason: 'needs_sign_in' });
  expect(provider.requests.slice(since).filter(({ cookie }) => cookie !== '')).toEqual([]);
});
