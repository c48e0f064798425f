/** Tests how the browser's messages about a page's traffic are combined. */
import { expect, test } from 'vitest';
import type { Browser, BrowserEvent } from '../../src/shell/linux/browser.js';
import { watchTraffic } from '../../src/shell/linux/pageTraffic.js';
import type { WatchedResponse } from '../../src/shell/types.js';

test('reports a response whose headers arrive after the request has ended', async () => {
  // A placeholder until `watchTraffic` calls `listen`; from then on, `report` hands events
  // straight to the code under test.
  let report = (_event: BrowserEvent) => {};
  const browser: Pick<Browser, 'send' | 'listen' | 'ended'> = {
    send: async () => ({}),
    listen(listener) {
      report = listener;
      return () => {};
    },
    ended: new Promise(() => {}),
  };
  const seen: WatchedResponse[] = [];
  await watchTraffic(browser as Browser, 'target', 'session', {
    onResponse: (response) => seen.push(response),
  });
  // All events share one request id and session, which is what ties them to a single response.
  const event = (method: string, params: object) =>
    report({ method, params: { requestId: '1', ...params }, sessionId: 'session' });

  const url = 'https://login.provider.example/authorize';
  event('Network.requestWillBeSent', { request: { url, method: 'GET', headers: {} } });
  // `hasExtraInfo` announces a separate event with further headers. That event comes after
  // `loadingFinished` here, so a watcher that forgot the request at its end would lose the cookie.
  // The exact list also rules out a second report without it.
  event('Network.responseReceived', { response: { url, status: 403, headers: {} }, hasExtraInfo: true });
  event('Network.loadingFinished', {});
  event('Network.responseReceivedExtraInfo', { headers: { 'set-cookie': 'datadome=1' } });
  expect(seen).toEqual([{ url, status: 403, headers: { 'set-cookie': 'datadome=1' }, isMainFrame: false }]);
});
