/** A live channel as somebody away from home gets it, by way of the backend and of a relay. */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { FarEnd } from '../../household/backend/farEnd.js';
import { ask } from '../server/client.js';
import type { Household } from '../server/household.js';
import { startHousehold } from '../server/household.js';
import { attachRelay, connected } from './household.js';

let home: Household;
let tunnel: typeof import('../../src/services/link/tunnel.js');

beforeEach(async () => {
  home = await startHousehold();
  tunnel = await import('../../src/services/link/tunnel.js');
});

afterEach(async () => {
  tunnel.stopTunnel();
  await home.close();
});

test('it plays, and every segment is the one that players at home get', async () => {
  const read = async (farEnd: FarEnd, path: string) => {
    const { status, body } = await farEnd.request(path).answer;
    expect([path, status]).toEqual([path, 200]);
    return body;
  };
  const entries = (playlist: Buffer) => playlist.toString().match(/^[^#\n].*$/gm) ?? [];

  for (const farEnd of [await connected({ ...home, tunnel }), await attachRelay({ tunnel })]) {
    const [variant] = entries(await read(farEnd, '/stream/5.1/playlist.m3u8'));
    const segments = entries(await read(farEnd, `/stream/5.1/${variant}`));
    expect(segments.length).toBeGreaterThan(2);
    for (const segment of segments.slice(-3)) {
      const away = await read(farEnd, `/stream/5.1/${segment}`);
      expect(away.length).toBeGreaterThan(10_000);
      expect(away.equals((await ask(`/stream/5.1/${segment}`)).body)).toBe(true);
    }
    expect((await farEnd.request('//evil.example/x').answer).status).toBe(404);
  }
});
