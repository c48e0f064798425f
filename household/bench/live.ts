/** Measures how soon a live channel can be watched, and the processor time of the stream, with a simulated tuner. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createFakeShell } from '../../src/shell/fake.js';
import { startTunerBox } from '../tuner/box.js';

const IP = '127.1.0.1';
const CHANNELS = { 'SD, MPEG-2': '2.2', '1080i, MPEG-2': '2.1' };
const JOINS = 200;
const COST_SEC = 10;
const TICKS_PER_SEC = 100; // in /proc/<pid>/stat
/** How often a decoder can start within the broadcast, in seconds. */
const PICTURE_EVERY_SEC = 0.5;

/**
 * Prints two cold starts of each channel, where the second one uses cached data, the slowest of many joins, and the
 * processor time.
 */
export async function benchLive(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  process.env.TREVIK_LIVE_BUFFER_DIR = folder;
  (await import('../../src/shell/index.js')).setShell(createFakeShell());
  const live = await import('../../src/services/live/streamer.js');
  const { activeStreams } = await import('../../src/services/live/streamer/state.js');
  const box = await startTunerBox({ ip: IP });
  const print = console.log;
  console.log = () => {}; // hides the log lines of the streamer
  const watch = async (channel: string) => {
    await live.startStream(channel, IP, 'auto', true, undefined, { segmentSec: live.HOME_SEGMENT_SEC });
    return live.resolveReadyPlaylist(live.getStreamOutputDir(channel), live.streamRungCount(channel));
  };
  try {
    for (const [name, channel] of Object.entries(CHANNELS)) {
      for (const start of ['first start', 'later start']) {
        const from = performance.now();
        while ((await watch(channel)) === null) await sleep(10);
        const took = (performance.now() - from) / 1000;
        const over = took - 3 * live.HOME_SEGMENT_SEC - PICTURE_EVERY_SEC;
        print(
          `${name}, ${start}: playable after ${took.toFixed(1)} s (${over.toFixed(1)} s over the broadcast, 2 s allowed)`,
        );
        if (start === 'later start') break;
        live.stopStream(channel);
        while (box.busyTuners().length > 0) await sleep(50);
      }

      const tunes = box.log.length;
      const joins: number[] = [];
      while (joins.length < JOINS) {
        const from = performance.now();
        await watch(channel);
        joins.push(performance.now() - from);
      }
      const asked = box.log.length - tunes;
      print(`${name}, join: at most ${Math.max(...joins).toFixed(1)} ms, ${asked} requests to the tuner`);

      const pid = activeStreams.get(channel)?.process.pid;
      const before = processorSec(pid);
      await sleep(COST_SEC * 1000);
      const cost = (processorSec(pid) - before) / COST_SEC;
      print(`${name}, cost: ${cost.toFixed(2)} processors a stream`);
      live.stopStream(channel);
      while (box.busyTuners().length > 0) await sleep(50);
    }
  } finally {
    live.stopAllStreams();
    await box.close();
    console.log = print;
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Returns the processor time that a process has used so far. */
export function processorSec(pid: number | undefined): number {
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8')
    .replace(/^.*\) /, '')
    .split(' ');
  return (Number(fields[11]) + Number(fields[12])) / TICKS_PER_SEC;
}
