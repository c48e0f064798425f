/**
 * `npm run evenings` plays evenings of a household with the real code of the agent, and looks for what the household would
 * complain about:
 *
 *   npm run evenings -- 20000              plays so many new evenings of each kind, on all cores
 *   npm run evenings -- 20000 viewers 2    only those with viewers, in two processes
 *   npm run evenings -- FILE               tells what happens on an evening that is stored as JSON
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import type { Evening } from './evenings/evening.js';
import { draw, play } from './evenings/play.js';
import { shorten, writeEvening } from './evenings/shortest.js';

type Kind = Evening['kind'];

/** A fault that a process has found. */
interface Found {
  what: string;
  /** The shortest evening that shows it; null when the process has found many faults with this name. */
  evening: Evening | null;
}

/** Finding the shortest evening takes long, so each process does it only for so many faults with the same name. */
const MAX_SHORTENED = 5;
const MAX_LINE = 250;
/** Lines that contain one of these only repeat what others say, or are printed at every start. */
const NOISE = [
  ...['] Poll', '[heartbeat] OK', '[heartbeat] Failed', '[heartbeat] no recorder', 'no stuck', 'hello_ack'],
  ...['Using rec', 'OK status', '→ POST', 'Started (', 'Ready (', 'Listening', 'Live buffer', 'Tuner count'],
  ...['[main]', '[wake]', '[build]', '[userConfig]', '[paths]', '[ffmpegCaps]', '[hdhomerun]'],
];

process.stdout.on('error', () => process.exit()); // the program that reads the story has seen enough

const [what = '1000', kind, processes = String(availableParallelism()), from] = process.argv.slice(2);
if (from !== undefined) await search(kind as Kind, Number(from), Number(what));
else if (Number.isNaN(Number(what))) await tell(JSON.parse(readFileSync(what, 'utf8')));
else
  for (const one of ['recordings', 'viewers'] as const)
    if (kind === undefined || kind === one) await playMany(one, Number(what), Number(processes));

async function playMany(kind: Kind, count: number, processes: number): Promise<void> {
  console.log(`Playing ${count} evenings with ${kind} …`);
  const first = Date.now() % 1e9; // new evenings each time
  const each = Math.ceil(count / processes);
  const found: Found[] = [];
  const ends = Array.from({ length: processes }, async (_, index) => {
    const args = [String(each), kind, '1', String(first + index * each)];
    const child = fork(fileURLToPath(import.meta.url), args);
    child.on('message', (one: Found) => found.push(one));
    const [code] = await once(child, 'exit');
    if (code !== 0) throw new Error(`a process ended with ${code}`);
  });
  await Promise.all(ends);
  console.log(`${found.length} faults`);
  // Evenings with the same kinds of events most likely show the same fault.
  const different = new Map<string, Found & { evening: Evening }>();
  for (const { what, evening } of found)
    if (evening)
      different.set([what, ...evening.events.map(({ does }) => does).sort()].join(), { what, evening });
  for (const { what, evening } of different.values()) {
    console.log(`\n${'='.repeat(100)}\n${what}\n`);
    await tell(evening);
    process.exitCode = 1;
  }
}

/** Plays the evenings of one process, and sends its faults to the first one. */
async function search(kind: Kind, first: number, count: number): Promise<void> {
  process.on('disconnect', () => process.exit()); // the first process has been stopped
  const counts = new Map<string, number>();
  for (let seed = first; seed < first + count; seed += 1) {
    const evening = draw[kind](seed);
    for (const { what } of await play(evening)) {
      const number = (counts.get(what) ?? 0) + 1;
      counts.set(what, number);
      const shortest = number <= MAX_SHORTENED ? await shorten(evening, what) : null;
      process.send?.({ what, evening: shortest } satisfies Found);
    }
  }
  process.disconnect();
}

async function tell(evening: Evening): Promise<void> {
  const faults = await play(evening, (line) => {
    if (!NOISE.some((noise) => line.includes(noise))) console.log(line.slice(0, MAX_LINE));
  });
  console.log(`\n${writeEvening(evening)}`);
  for (const { what, detail } of faults) console.log(`FAULT ${what}: ${detail}`);
  if (faults.length === 0) console.log('The household has nothing to complain about.');
}
