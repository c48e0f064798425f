/** A channel as its viewers see it: real encoders fed by a simulated tuner box. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, vi } from 'vitest';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import * as live from '../../src/services/live/streamer.js';
import { setCachedDevices, setCachedLineup } from '../../src/services/tuners/deviceCache.js';
import { readLineup } from '../../src/services/tuners/devicePages.js';

const { setTimeout: later } = globalThis; // tests may fake the clock

export const ip = `127.1.${process.env.VITEST_POOL_ID}.1`;

/** A box with two tuners, known to the agent, and a folder for its streams; gone after the last test. */
export async function startHousehold(): Promise<TunerBox> {
  const folder = mkdtempSync(join(tmpdir(), 'live-'));
  process.env.TREVIK_LIVE_BUFFER_DIR = join(folder, 'LiveBuffer');
  const box = await startTunerBox({ ip });
  setCachedDevices([{ ip, DeviceID: box.deviceId, TunerCount: 2, ModelNumber: 'HOME-2T' }]);
  setCachedLineup(await readLineup(ip));
  afterAll(async () => {
    live.stopAllStreams();
    await vi.waitFor(() => expect(box.openStreams()).toBe(0), 10_000);
    await box.close();
    rmSync(folder, { recursive: true, force: true });
  });
  return box;
}

/** Waits until a player could begin, as the local server does. */
export async function playable(channel: string): Promise<string> {
  for (;;) {
    const playlist = live.resolveReadyPlaylist(
      live.getStreamOutputDir(channel),
      live.streamRungCount(channel),
    );
    if (playlist !== null) return playlist;
    if (!live.isStreamActive(channel) && !live.isStartRetryPending(channel)) {
      throw new Error(`the stream ended: ${JSON.stringify(live.getStartupStatus(channel))}`);
    }
    await new Promise((resolve) => later(resolve, 50));
  }
}
