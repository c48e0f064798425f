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

/** A fault that a process has found, with the shortest evening that shows it. */
interface Found {
  what: string;
  evening: Evening;
}

/** Each process finds the shortest form of only so many faults with the same name, because that takes long. */
const SHORTENED = 5;
/** These lines of the agent only repeat what others say. */
const NOISE = new RegExp(
  [
    ...[
      'Poll: ',
      'Poll failed',
      'heartbeat\\] (OK|Failed|Started|no recorder)',
      'no stuck',
      'Using rec',
      'OK status',
    ],
    ...[
      '→ POST',
      'hdhomerun\\]',
      'main\\]',
      'wake\\]',
      'build\\]',
      'userConfig\\]',
      'paths\\]',
      'ffmpegCaps\\]',
    ],
    ...['hello_ack', 'Live buffer', 'Tuner count', 'Ready \\(', 'Listening', 'Started \\(polling', '  $'],
  ].join('|'),
);

process.stdout.on('error', () => process.exit()); // the program that reads the story has seen enough
const [first = '1000', kind, processes = String(availableParallelism())] = process.argv.slice(2);
if (process.send !== undefined)
  await search(kind as Evening['kind'], ...(JSON.parse(first) as [number, number]));
else if (Number.isNaN(Number(first))) await tell(JSON.parse(readFileSync(first, 'utf8')));
else
  for (const one of ['recordings', 'viewers'] as const)
    if (kind === undefined || kind === one) await playMany(one, Number(first), Number(processes));

async function playMany(kind: Evening['kind'], count: number, processes: number): Promise<void> {
  const from = Date.now() % 1e9; // new evenings each time
  const found: Found[] = [];
  const each = Math.ceil(count / processes);
  const ends = Array.from({ length: processes }, async (_, index) => {
    const child = fork(fileURLToPath(import.meta.url), [JSON.stringify([from + index * each, each]), kind]);
    child.on('message', (one: Found) => found.push(one));
    const [code] = await once(child, 'exit');
    if (code !== 0) throw new Error('a process has failed');
  });
  await Promise.all(ends);
  console.log(`${each * processes} evenings with ${kind}: ${found.length} faults`);
  // Evenings with the same events most likely show the same fault.
  const different = new Map(found.map((one) => [signature(one), one]));
  for (const { what, evening } of different.values()) {
    console.log(`\n${'='.repeat(100)}\n${what}\n`);
    await tell(evening);
    process.exitCode = 1;
  }
}

function signature({ what, evening }: Found): string {
  return [what, ...evening.events.map(({ does }) => does).sort()].join();
}

async function search(kind: Evening['kind'], from: number, count: number): Promise<void> {
  const counts = new Map<string, number>();
  for (let seed = from; seed < from + count; seed += 1) {
    const evening = draw[kind](seed);
    for (const { what } of await play(evening)) {
      const number = (counts.get(what) ?? 0) + 1;
      counts.set(what, number);
      if (number <= SHORTENED) process.send?.({ what, evening: await shorten(evening, what) });
    }
  }
  process.disconnect();
}

async function tell(evening: Evening): Promise<void> {
  const faults = await play(evening, (line) => NOISE.test(line) || console.log(line.slice(0, 250)));
  console.log(`\n${writeEvening(evening)}`);
  for (const { what, detail } of faults) console.log(`FAULT ${what}: ${detail}`);
  if (faults.length === 0) console.log('The household has nothing to complain about.');
}
