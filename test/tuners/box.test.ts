/** Tests the simulated tuner box, because every other test relies on what it sends. */
import { execFile } from 'node:child_process';
import type { IncomingMessage } from 'node:http';
import { get } from 'node:http';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { loadProgramme } from '../../household/tuner/programmes.js';

/**
 * Every Vitest worker gets a loopback address of its own, so test files that run in parallel can
 * use the same fixed ports.
 */
const ip = `127.1.${process.env.VITEST_POOL_ID}.1`;
let box: TunerBox;

beforeAll(async () => {
  box = await startTunerBox({ ip, tunerCount: 3 });
});
afterAll(() => box.close());

/**
 * Resolves when the headers arrive, with the body still unread. Without a shared agent each
 * request has its own connection, so destroying one response ends just that viewer.
 */
const open = (path: string) =>
  new Promise<IncomingMessage>((resolve, reject) => {
    get(`http://${ip}:5004${path}`, { agent: false }, resolve).on('error', reject);
  });

/**
 * Returns the distinct gaps between neighbouring packets, so a result with one element proves even
 * spacing: stamps 0, 3003, 6006 give [3003].
 */
async function packetSteps(ts: Buffer, stream: string): Promise<number[]> {
  const args = [
    '-v',
    'error',
    '-select_streams',
    stream,
    '-show_entries',
    'packet=dts',
    '-of',
    'csv=p=0',
    '-',
  ];
  const probe = promisify(execFile)('ffprobe', args, { maxBuffer: 1e8 });
  probe.child.stdin?.end(ts);
  const stamps = ((await probe).stdout.match(/^\d+/gm) ?? []).map(Number);
  // After slice(1), index points at the predecessor in the full list, so stamps[1] is compared
  // with stamps[0].
  return [...new Set(stamps.slice(1).map((stamp, index) => stamp - (stamps[index] ?? 0)))];
}

test('repeats a programme without a jump in its time stamps or counters', async () => {
  const broadcast = await loadProgramme('sd');
  // Both cuts share the edge 31.9, so a packet lost or doubled at the join would show up as an odd
  // step.
  const ts = Buffer.concat([broadcast.between(30.5, 31.9), broadcast.between(31.9, 65)]);
  expect(await packetSteps(ts, 'v')).toEqual([3003]);
  expect(await packetSteps(ts, 'a')).toEqual([2880]);
  const counters = new Map<number, number>();
  for (let offset = 0; offset < ts.length; offset += 188) {
    const pid = ts.readUInt16BE(offset + 1) & 0x1fff;
    const flags = ts.readUInt8(offset + 3);
    const before = counters.get(pid);
    // The continuity counter has four bits and grows just for packets that carry a payload, which
    // bit 4 of the flags tells. After 15 comes 0, and a packet without payload repeats the last
    // value.
    if (before !== undefined) expect(flags & 15).toBe((before + ((flags >> 4) & 1)) & 15);
    counters.set(pid, flags & 15);
  }
});

test('a full box refuses requests, frees a tuner after its viewer has left, and reports that a second later', async () => {
  const other = box.occupy(1, '2.1');
  // With tuner 1 taken, the automatic request gets tuner 2, which leaves tuner 0 free for the
  // request that names it.
  const [first, second] = [await open('/auto/v7.1'), await open('/tuner0/v2.2')];
  for (const stream of [first, second]) stream.resume();
  expect(box.busyTuners()).toEqual([0, 1, 2]);
  const refused = await open('/auto/v7.1');
  expect([refused.statusCode, refused.headers['x-hdhomerun-error']]).toEqual([503, '805 All Tuners In Use']);
  other();
  first.destroy();
  await vi.waitFor(() => expect(box.busyTuners()).toEqual([0]));
  const status = async () => (await fetch(`http://${ip}/status.json`)).json();
  const idle = { Resource: 'tuner1' };
  await vi.waitFor(async () => expect(await status()).toMatchObject([{ VctNumber: '2.2' }, idle, {}]));
  second.destroy();
  await vi.waitFor(() => expect(box.busyTuners()).toEqual([]));
  expect(box.openStreams()).toBe(0);
});

test('can simulate a stream that never sends, one that starts late and one that works', async () => {
  const arrivals: string[] = [];
  const watch = async (name: string) => {
    const stream = await open('/auto/v7.1');
    expect(stream.statusCode).toBe(200);
    stream.once('data', () => arrivals.push(name));
    return stream;
  };
  const streams = [];
  for (const [name, fault] of [
    ['never', { silent: true }],
    ['late', { silent: false, startDelayMs: 800 }],
    ['at once', { startDelayMs: 0 }],
  ] as const) {
    // Faults accumulate, since each entry overwrites just the fields it names: the last one still
    // needs the silent: false of the entry before it.
    Object.assign(box.faults, fault);
    streams.push(await watch(name));
  }
  // The late stream was opened before the one that works, yet its first data must come second.
  await vi.waitFor(() => expect(arrivals).toEqual(['at once', 'late']));
  for (const stream of streams) stream.destroy();
});
