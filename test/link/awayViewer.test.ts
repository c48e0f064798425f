/** Plays a live channel through the backend and through a relay. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FarEnd } from '../../household/backend/farEnd.js';
import type { Relay } from '../../household/relay/relay.js';
import { startRelay } from '../../household/relay/relay.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';
import { ask } from '../server/client.js';

let home: Household;
let relay: Relay;
let relayLink: typeof import('../../src/services/link/relayLink.js');
let heartbeat: typeof import('../../src/services/link/heartbeat.js');

beforeEach(async () => {
  [home, relay] = await Promise.all([startHousehold({ tuners: 2, localServer: true }), startRelay()]);
  relayLink = await import('../../src/services/link/relayLink.js');
  heartbeat = await import('../../src/services/link/heartbeat.js');
});

afterEach(async () => {
  heartbeat.stopHeartbeat();
  relayLink.stopRelayLink();
  await Promise.all([home.close(), relay.close()]);
});

test('plays a live channel away from home, with the same segments as at home', async () => {
  const read = async (farEnd: FarEnd, path: string) => {
    const { status, body } = await farEnd.request(path).answer;
    // The path is compared along with the status only so that a failure shows which request it
    // was.
    expect([path, status]).toEqual([path, 200]);
    return body;
  };
  // Matches the lines that are neither empty nor start with #, so "#EXTM3U", "" and "a.ts" give
  // just a.ts. Without a match the result is an empty list instead of null.
  const entries = (playlist: Buffer) => playlist.toString().match(/^[^#\n].*$/gm) ?? [];

  home.backend.heartbeat.relay = relay;
  relayLink.startRelayLink();
  heartbeat.startHeartbeat(); // its reply contains the relay and the ticket
  // Both connections are open before the first round starts, so the second round plays the same
  // channel while the tunnel is still connected.
  for (const farEnd of [await home.connectTunnel(), await until(() => relay.sockets[0])]) {
    // Like a player, ask again if the channel needs more than the 30 s that a request may wait.
    const [variant] = entries(await vi.waitFor(() => read(farEnd, '/stream/5.1/playlist.m3u8')));
    const segments = entries(await read(farEnd, `/stream/5.1/${variant}`));
    expect(segments.length).toBeGreaterThan(2);
    // A live playlist drops its oldest entries first. The newest three, such as the fourth to
    // sixth of six, are the likeliest to still exist when they are requested a second time at
    // home.
    for (const segment of segments.slice(-3)) {
      const away = await read(farEnd, `/stream/5.1/${segment}`);
      expect(away.length).toBeGreaterThan(10_000);
      expect(away.equals((await ask(`/stream/5.1/${segment}`)).body)).toBe(true);
    }
    // URL parsers take what follows two leading slashes as a host name. The agent has to answer
    // such a path with 404 on either connection.
    expect((await farEnd.request('//evil.example/x').answer).status).toBe(404);
  }
});
