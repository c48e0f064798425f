/** Measures what the search for commercials costs: in a finished recording, and beside a live stream. */
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { createFakeShell } from '../../src/shell/fake.js';
import { removeFolder } from '../removeFolder.js';
import { startTunerBox } from '../tuner/box.js';
import { stationFile } from '../tuner/programmes.js';
import { processorSec } from './live.js';

const IP = '127.1.0.1';
const CHANNEL = '2.1';
const ROUNDS = 3;
const COST_SEC = 30;

export async function benchAnalysis(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  process.env.TREVIK_LIVE_BUFFER_DIR = folder;
  (await import('../../src/shell/index.js')).setShell(createFakeShell(folder));
  const print = console.log;
  console.log = () => {}; // hides the log lines of the agent
  try {
    await benchRecording(print);
    await benchLiveBreaks(print);
  } finally {
    console.log = print;
    await removeFolder(folder); // the encoder may write files for a moment longer
  }
}

/** Runs the analysis and the same ffmpeg command without the agent at the same time, so that both have the same conditions. */
async function benchRecording(print: typeof console.log): Promise<void> {
  const { analysisArgs, analyzeFile } = await import('../../src/services/analysis/recordingAnalysis.js');
  const { runMediaProcess } = await import('../../src/services/media/mediaProcess.js');
  const recording = await stationFile();
  const alone = ['-y', ...analysisArgs(recording).with(-1, '/dev/null')];
  const loop = monitorEventLoopDelay({ resolution: 1 });
  loop.enable();
  const ratios: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const [ours, theirs] = await Promise.all([
      secondsOf(analyzeFile(recording, null, null)),
      secondsOf(runMediaProcess('ffmpeg', alone, { niceness: 15 })),
    ]);
    ratios.push(ours / theirs);
  }
  const ratio = ratios.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)]?.toFixed(2);
  const heldMs = (loop.max / 1e6).toFixed(0);
  loop.disable();
  print(
    `recording: ${ratio} times as long as ffmpeg alone (1.1 allowed), event loop held for at most ${heldMs} ms (100 ms allowed)`,
  );
}

async function secondsOf(work: Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work;
  return (performance.now() - startedAt) / 1000;
}

async function benchLiveBreaks(print: typeof console.log): Promise<void> {
  const live = await import('../../src/services/live/streamer.js');
  const { activeStreams } = await import('../../src/services/live/streamer/state.js');
  const { startLiveBreaks, stopLiveBreaks } = await import('../../src/services/analysis/liveBreaks.js');
  const box = await startTunerBox({ ip: IP });
  try {
    await live.startStream(CHANNEL, IP, 'auto', true);
    startLiveBreaks();
    while (analyserPid() === undefined) await sleep(100);
    const viewer = setInterval(() => live.touchStream(CHANNEL), 1000);
    await sleep(10_000); // the first segments are analysed faster than the others
    const pids = [analyserPid(), activeStreams.get(CHANNEL)?.process.pid];
    const before = pids.map(processorSec);
    await sleep(COST_SEC * 1000);
    clearInterval(viewer);
    const [analyser = 0, encoder = 0] = pids.map((pid, i) => processorSec(pid) - (before[i] ?? 0));
    print(
      `1080i, MPEG-2, live: ${(analyser / COST_SEC).toFixed(3)} processors, ${(analyser / encoder).toFixed(3)} of the encoder (0.167 allowed)`,
    );
  } finally {
    stopLiveBreaks();
    live.stopAllStreams();
    await box.close();
  }
}

/** Returns the process that looks for commercials in the live stream. */
function analyserPid(): number | undefined {
  return readdirSync('/proc')
    .map(Number)
    .find((pid) => {
      try {
        const isOurs =
          readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]?.split(' ')[1] === `${process.pid}`;
        return isOurs && readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('silencedetect');
      } catch {
        return false; // the process has just ended
      }
    });
}
