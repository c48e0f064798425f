/** Tests how the sign-in window moves through the networks. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isSignInWindowOpen, openSignInWindow } from '../../src/services/tve/signInWindow.js';
import type { FakeShell, FakeWalk } from '../../src/shell/fake.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';

// Replaces the check of a playlist's content. An address with "advert" is judged finished and must
// not count as live video, while "missing" still lets the network count as working.
vi.mock('../../src/services/tve/harvester.js', () => ({
  judgeCandidate: async (url: string) => (url.includes('advert') ? 'finished' : 'missing'),
}));

/**
 * The ids become lake, harb and hill. The angle brackets in the second name show that the bar
 * escapes names for HTML.
 */
const NETWORKS = ['Lake', 'Harbour <1>', 'Hill'].map((name) => {
  const id = name.slice(0, 4).toLowerCase();
  return { id, name, liveUrl: `https://${id}.example/` };
});

let fake: FakeShell;
let seen: string[];
let closedWith: string[][];

beforeEach(() => {
  vi.useFakeTimers();
  fake = createFakeShell();
  setShell(fake);
  seen = [];
  closedWith = [];
});
afterEach(async () => {
  await fake.walk?.close();
  vi.useRealTimers();
});

const open = (networks = NETWORKS) =>
  openSignInWindow(networks, {
    onStreamSeen: (id) => seen.push(id),
    onClosed: (played) => closedWith.push(played),
  });
const walk = (): FakeWalk => {
  if (fake.walk === null) throw new Error('no walk is open');
  return fake.walk;
};
/**
 * Returns the bold title, the first 12 characters of the message and the position, or undefined if
 * the bar has another form.
 */
const shown = () => /<b>(.*)<\/b><p>(.{12}).*<span>(.*)<\/span>/s.exec(walk().bar)?.slice(1);
/** Resolves when the window has read the playlist at the address. */
const request = async (url: string, method = 'GET') => {
  walk().options.watcher.onRequest?.({ url, method, headers: {} });
  // Advancing by 0 ms lets pending promises settle without using up any of the 4 s before the next
  // network.
  await vi.advanceTimersByTimeAsync(0);
};
const pageAnswers = (status = 200) =>
  walk().options.watcher.onResponse?.({ url: walk().url, status, headers: {}, isMainFrame: true });

test('moves to the next network 4 s after its live video has started, once for each network', async () => {
  expect(await open()).toBe(true);
  expect(shown()).toEqual(['Lake', 'Choose your ', '1 of 3']);
  pageAnswers();
  // Neither of these two counts: the first is not a GET request, and the second has m3u8 only in
  // its query, not at the end of its path.
  await request('https://edge.example/live.m3u8?token=1', 'POST');
  await request('https://edge.example/live?format=m3u8');
  await request('https://edge.example/advert.m3u8'); // many pages play one while the viewer still has to sign in
  expect(seen).toEqual([]);
  await request('https://edge.example/live.m3u8?token=1');
  await request('https://edge.example/live.m3u8?token=1');
  expect(shown()).toEqual(['Lake is working', 'Moving to th', '1 of 3']);
  vi.advanceTimersByTime(4000);
  expect([walk().url, ...(shown() ?? [])]).toEqual([
    'https://harb.example/',
    'Harbour &lt;1&gt;',
    'Choose your ',
    '2 of 3',
  ]);

  await request('https://edge.example/live.m3u8?token=1'); // the previous page is still playing
  // A redirect is not yet the page itself, so playlists stay ignored until the answer with status
  // 200 below.
  pageAnswers(302);
  await request('https://edge.example/live.m3u8?token=1');
  expect(seen).toEqual(['lake']);
  pageAnswers();
  await request('https://harb.example/cdn-cgi/challenge-platform/x');
  expect(shown()?.[1]).toBe('This network');
  vi.advanceTimersByTime(60_000);
  await request('https://edge.example/other.m3u8');
  // The skip falls within the 4 s that the playlist has just started. That timer must end here, or
  // it would leave the third network during the next minute.
  walk().options.onBarLink('skip');
  expect(shown()?.[2]).toBe('3 of 3');
  vi.advanceTimersByTime(60_000);
  expect(shown()?.[2]).toBe('3 of 3');
  walk().options.onBarLink('skip');
  expect(closedWith).toEqual([['lake', 'harb']]);
  expect(isSignInWindowOpen()).toBe(false);
});

test('opens at most one window, and none without a network or a display', async () => {
  expect(await open([])).toBe(false);
  expect(await Promise.all([open(), open()])).toEqual([true, true]);
  // The second call finds the window of the first, brings it to the front and also resolves to
  // true.
  expect(walk().focused).toBe(1);
  walk().options.onBarLink('done');
  expect(closedWith).toEqual([[]]);
  fake.providerBrowser.openWalk = () => Promise.reject(new Error('no display'));
  expect(await open()).toBe(false);
  expect(isSignInWindowOpen()).toBe(false);
});
