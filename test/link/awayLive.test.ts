/** A live channel as an away viewer gets it, from the heartbeat that arms the relay to the picture. */
import { posix } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { FarEnd } from '../../household/backend/farEnd.js';
import type { Relay } from '../../household/relay/relay.js';
import { startRelay } from '../../household/relay/relay.js';
import { ask } from '../server/client.js';
import type { Household } from '../server/household.js';
import { startHousehold } from '../server/household.js';
import { until } from './household.js';

let home: Household;
let relay: Relay;
let stopLinks: () => void;

beforeAll(async () => {
  [home, relay] = await Promise.all([startHousehold(), startRelay()]);
  // The relay is set before the heartbeat starts, so that the first reply can already lead the
  // agent to it.
  home.backend.heartbeat.relay = relay;
  const { startTunnel, stopTunnel } = await import('../../src/services/link/tunnel.js');
  const { startRelayLink, stopRelayLink } = await import('../../src/services/link/relayLink.js');
  const { startHeartbeat, stopHeartbeat } = await import('../../src/services/link/heartbeat.js');
  for (const start of [startTunnel, startRelayLink, startHeartbeat]) start();
  stopLinks = () => [stopTunnel, stopRelayLink, stopHeartbeat].forEach((stop) => void stop());
});

afterAll(async () => {
  stopLinks();
  await Promise.all([home.close(), relay.close()]);
});

/** The addresses that a playlist names, as paths of the local server. */
const entriesOf = (playlist: Buffer, path: string) =>
  playlist
    .toString()
    .split('\n')
    .filter((line) => line !== '' && !line.startsWith('#'))
    .map((entry) => posix.join(posix.dirname(path), entry));

// The table is built before beforeAll has run, while home and relay are still undefined. It
// therefore holds functions, which read the sockets only when the test runs.
test.each([
  ['tunnel', () => home.backend.tunnel.sockets],
  ['relay', () => relay.sockets],
])('through the %s, every segment is the one that plays at home', async (_, sockets) => {
  const farEnd: FarEnd = await until(() => sockets().at(-1));
  await until(() => farEnd.messages[0]?.type === 'hello');
  let path = '/stream/5.1/playlist.m3u8';
  let playlist = await farEnd.request(path).answer;
  // A master playlist lists playlists instead of segments, so its first entry is followed. An
  // entry a/b.m3u8 in /stream/5.1/playlist.m3u8 becomes /stream/5.1/a/b.m3u8, and the segments are
  // then resolved against that folder.
  if (playlist.body.includes('#EXT-X-STREAM-INF')) {
    path = entriesOf(playlist.body, path)[0] ?? '';
    playlist = await farEnd.request(path).answer;
  }
  const segments = entriesOf(playlist.body, path);
  // Without this, a playlist that names no segments would pass, because the loop would compare
  // nothing.
  expect(segments.length).toBeGreaterThan(2);
  for (const segment of segments) {
    const [away, atHome] = [await farEnd.request(segment).answer, await ask(segment)];
    expect([away.status, away.body.equals(atHome.body)]).toEqual([200, true]);
    // Two empty bodies are equal too, so equality alone would not show that anything was streamed.
    expect(away.body.length).toBeGreaterThan(10_000);
  }
});
