/** Measures the processor time of a multiview with four channels. The agent runs this file in a separate process. */
import type { ChildProcess } from 'node:child_process';
import { fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { progressParser } from '../../src/services/multiview/speedMeter.js';
import { startTunerBox } from '../tuner/box.js';
import { FLASHING_CHANNELS } from '../tuner/channels.js';
import { processorSec } from './live.js';
import { loadMultiview } from './tiles.js';

const IP = '127.1.0.1';
const MEASURED_SEC = 30; // long enough for the agent to measure its encoding speed
const WARM_UP_MS = 10_000;
const CHANNELS = FLASHING_CHANNELS.map(({ number }) => number);
/** The inputs are opened one after another. */
const BRIEF_PROBE = '-analyzeduration 500000 -probesize 2000000 -i'.split(' ');
const THIS_FILE = fileURLToPath(import.meta.url);

/** Prints the agent's processor time, compared with one ffmpeg that composes the same channels at the same time. */
export async function benchMultiview(): Promise<void> {
  const box = await startTunerBox({ ip: IP, tunerCount: 8, channels: FLASHING_CHANNELS });
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const agent = fork(THIS_FILE, ['agent-process'], { execArgv: ['--import', 'tsx'] });
  const alone = composeAlone(folder);
  let composedSec = 0;
  const readProgress = progressParser((us) => {
    composedSec = us / 1e6;
  });
  alone.stdout?.on('data', readProgress);
  await sleep(WARM_UP_MS);
  const read = () => [familySec(agent), familySec(alone), composedSec] as const;
  const before = read();
  await sleep(MEASURED_SEC * 1000);
  const after = read();
  const ours = (after[0] - before[0]) / MEASURED_SEC;
  const single = (after[1] - before[1]) / (after[2] - before[2]); // on a busy computer it composes less than real time
  agent.send('stop');
  const [{ speed, delayMs }] = await once(agent, 'message');
  console.log(
    `four tiles: ${ours.toFixed(2)} processors, ${(ours / single).toFixed(2)} of one ffmpeg (1.4 allowed) at ${speed}x speed, event loop delay p99 ${delayMs} ms (10 allowed)`,
  );
  alone.kill('SIGKILL');
  await Promise.all([once(agent, 'exit'), once(alone, 'exit')]);
  await box.close();
  rmSync(folder, { recursive: true });
}

/**
 * Starts an ffmpeg that receives, draws and encodes everything itself. It draws with `overlay`, the usual filter for this,
 * where the agent uses the faster `xstack`.
 */
function composeAlone(folder: string): ChildProcess {
  const tiles = CHANNELS.map((_, i) => `[${i}:v]bwdif=0:-1:0,scale=960:540,setsar=1,fps=30000/1001[s${i}]`);
  const places = ['0:0', '960:0', '0:540', '960:540'];
  const draw = places.map((place, i) => `[o${i}][s${i}]overlay=${place}[o${i + 1}]`);
  const graph = ['color=black:s=1920x1080:r=30000/1001[o0]', ...tiles, ...draw].join(';');
  return spawn(
    'ffmpeg',
    [
      ...'-nostdin -v fatal -progress pipe:1'.split(' '),
      ...CHANNELS.flatMap((channel) => [...BRIEF_PROBE, `http://${IP}:5004/auto/v${channel}`]),
      ...['-filter_complex', graph, '-map', '[o4]', ...CHANNELS.flatMap((_, i) => ['-map', `${i}:a`])],
      ...'-c:v libx264 -preset ultrafast -tune zerolatency -crf 26 -g 60 -c:a aac -b:a 128k -ac 2'.split(' '),
      ...['-f', 'hls', '-hls_flags', 'delete_segments', join(folder, 'alone.m3u8')],
    ],
    { stdio: ['ignore', 'pipe', 'ignore'] },
  );
}

/** Returns the processor time of a process and its children. */
function familySec({ pid }: ChildProcess): number {
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ').filter(Boolean);
  return [pid, ...children.map(Number)].reduce<number>((sum, one) => sum + processorSec(one), 0);
}

async function showTiles(): Promise<void> {
  console.log = () => {};
  const { multiview, currentSession } = await loadMultiview(IP, CHANNELS.length);
  multiview.startComposite('4sym', CHANNELS);
  const touch = setInterval(multiview.touchComposite, 1000);
  await sleep(WARM_UP_MS);
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await once(process, 'message');
  clearInterval(touch);
  const { speed } = currentSession()?.speed.read(Date.now()) ?? {};
  process.send?.({ speed: speed?.toFixed(2), delayMs: (delay.percentile(99) / 1e6).toFixed(1) });
  multiview.stopComposite('measured');
  process.disconnect();
}

if (process.argv[2] === 'agent-process') await showTiles();
