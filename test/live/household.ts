/** A channel as its viewers see it: real encoders fed by a simulated tuner box. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { readLineup } from '../../src/services/tuners/devicePages.js';

export type Streamer = typeof import('../../src/services/live/streamer.js');

const { setTimeout: later } = globalThis; // tests may fake the clock later

export const ip = `127.1.${process.env.VITEST_POOL_ID}.1`;
const folder = mkdtempSync(join(tmpdir(), 'live-'));
process.env.TREVIK_LIVE_BUFFER_DIR = join(folder, 'LiveBuffer');

let streamer: Streamer | null = null;
let box: TunerBox | null = null;
afterAll(async () => {
  streamer?.stopAllStreams();
  if (box !== null) await vi.waitFor(() => streamsClosed(box), 10_000);
  await box?.close();
  rmSync(folder, { recursive: true, force: true });
});

function streamsClosed(of: TunerBox | null): void {
  if (of !== null && of.openStreams() > 0) throw new Error('the encoders still run');
}

/** A box with two tuners, known to the agent. */
export async function startHousehold(): Promise<{ box: TunerBox; streamer: Streamer }> {
  box = await startTunerBox({ ip });
  streamer = await import('../../src/services/live/streamer.js');
  const { setCachedDevices, setCachedLineup } = await import('../../src/services/tuners/deviceCache.js');
  setCachedDevices([{ ip, DeviceID: box.deviceId, TunerCount: 2, ModelNumber: 'HOME-2T' }]);
  setCachedLineup(await readLineup(ip));
  return { box, streamer };
}

/** Waits until a player could begin, as the local server does. */
export async function playable(channel: string): Promise<string> {
  const { getStreamOutputDir, isStartRetryArmed, isStreamActive, resolveReadyPlaylist, streamRungCount } =
    streamer as Streamer;
  for (;;) {
    const playlist = resolveReadyPlaylist(getStreamOutputDir(channel), streamRungCount(channel));
    if (playlist !== null) return playlist;
    if (!isStreamActive(channel) && !isStartRetryArmed(channel)) {
      throw new Error(`the stream ended: ${JSON.stringify(streamer?.getStartupStatus(channel))}`);
    }
    await new Promise((resolve) => later(resolve, 50));
  }
}
