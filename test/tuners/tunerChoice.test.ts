/*
 * Tests how a tuner is chosen for a stream, how the choice avoids tuners that the device reports
 * busy or that the agent holds itself, and how a tuner address is written. The first tests use
 * invented layouts and readings, and the last one runs ffmpeg against a simulated tuner box. A
 * request reads the occupancy, plans a tuner and then holds it until its stream ends. Layouts,
 * readings and holds are state of the modules, which are therefore loaded afresh before each test.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { beforeEach, expect, test, vi } from 'vitest';
import { startTunerBox } from '../../household/tuner/box.js';
import type { ChooseTunerInput } from '../../src/services/tuners/tunerChoice.js';
import { tunerIndexOf, withTuner } from '../../src/services/tuners/tunerUrl.js';

/**
 * Assigned anew before each test. Code in the tests must go through these variables, because a
 * reference kept from an earlier test would point to modules with old state.
 */
let choice: typeof import('../../src/services/tuners/tunerChoice.js');
let account: typeof import('../../src/services/tuners/tunerUse.js');

/**
 * Returns the function that releases the tuner again. `account` is read at the time of the call,
 * so the hold lands in the modules of the current test.
 */
const hold = (ip: string, index: number) =>
  new account.TunerUse({ purpose: 'live', channel: '7.1', label: 'live 7.1' }).hold(ip, index);

beforeEach(async () => {
  // Both modules are imported after the same reset, so the choice sees the holds that are made
  // through `account`. A reset between the two imports would separate them.
  vi.resetModules();
  choice = await import('../../src/services/tuners/tunerChoice.js');
  account = await import('../../src/services/tuners/tunerUse.js');
});

/**
 * Tuners 0 and 1 receive ATSC 3.0, tuners 2 and 3 do not, and all four are free. A row changes
 * only what it names.
 */
const four = { tunerCount: 4, atsc3Capable: [0, 1], deviceBusy: [] as number[] | null, held: [] as number[] };
const kept = 'first free non-3.0 tuner (3.0 tuners kept for 3.0)';

// A number is the index of the chosen tuner; 'auto' and 'none' are results without an index. In
// the fourth row, 5, -1 and 1.5 are not indexes of a box with four tuners, so no tuner counts as
// 3.0-capable and tuner 0 is simply the first free one.
test.each([
  [{ tunerCount: 0 }, 'auto', 'tuner count unknown'],
  [{ deviceBusy: null }, 'auto', 'device tuner status unreadable'],
  [{ atsc3Capable: [], deviceBusy: [0], held: [1] }, 2, 'first free tuner'],
  [{ atsc3Capable: [5, -1, 1.5] }, 0, 'first free tuner'],
  [{ atsc3Capable: [], prefer: 'highest' }, 3, 'first free tuner'],
  [{}, 2, kept],
  [{ prefer: 'highest' }, 3, kept],
  [{ deviceBusy: [2, 3] }, 0, 'every non-3.0 tuner busy → a 3.0-capable tuner'],
  [{ deviceBusy: [2, 3], held: [0, 1] }, 'none', 'the device reports every tuner busy'],
  [{ needsAtsc3: true, held: [0] }, 1, 'ATSC 3.0 channel → first free 3.0-capable tuner'],
  [{ needsAtsc3: true, deviceBusy: [0, 1] }, 'none', 'no ATSC 3.0-capable tuner is free'],
  [{ needsAtsc3: true, atsc3Capable: [] }, 'auto', 'no known ATSC 3.0-capable tuner'],
] as const)('with %j, chooses the tuner %j: %s', (facts, expected, reason) => {
  const { held, deviceBusy, ...rest } = { ...four, needsAtsc3: false, ...facts };
  // `deviceBusy` stays null when the reading failed. An empty set would instead say that the
  // device reports every tuner free.
  const input: ChooseTunerInput = {
    ...rest,
    deviceBusy: deviceBusy && new Set(deviceBusy),
    agentHeld: new Set(held),
  };
  expect(choice.chooseTuner(input)).toEqual(
    typeof expected === 'number' ? { kind: 'tuner', index: expected, reason } : { kind: expected, reason },
  );
});

test('concurrent requests get different tuners, and releasing one twice has no effect', async () => {
  choice.setTunerLayoutProvider((ip) => (ip === 'box' ? { tunerCount: 4, atsc3Capable: [0] } : null));
  choice.setTunerOccupancyReader(async () => new Set());
  const releases: (() => void)[] = [];
  // There is no `await` between planning and holding. With one, another request could plan in
  // between, find the same tuner free and choose it too.
  const tune = async () => {
    const deviceBusy = await choice.readTunerOccupancy('box');
    const plan = choice.planTune({ ip: 'box', needsAtsc3: false, deviceBusy });
    if (plan.kind !== 'tuner') return plan.kind;
    releases.push(hold('box', plan.index));
    return plan.index;
  };
  // The reader reports nothing busy, so only the holds keep the requests apart. Tuner 0 is the
  // 3.0-capable one and goes out last, and the fifth request finds none left.
  expect(await Promise.all([tune(), tune(), tune(), tune(), tune()])).toEqual([1, 2, 3, 0, 'none']);

  // Tuner 1 now has two holds. Calling the first release twice must end just the first of them, so
  // the tuner stays held until the second is released as well.
  const releaseSecond = hold('box', 1);
  releases[0]?.();
  releases[0]?.();
  expect(account.heldTuners('box')).toEqual(new Set([0, 1, 2, 3]));
  releaseSecond();
  expect(account.heldTuners('box')).toEqual(new Set([0, 2, 3]));
  expect(account.heldTuners('other')).toEqual(new Set());
  // No layout is known for this box, so the choice is left to the device.
  expect(choice.planTune({ ip: 'other', needsAtsc3: false, deviceBusy: new Set() }).kind).toBe('auto');
  expect([choice.tunerIsAtsc3Capable('box', 0), choice.tunerIsAtsc3Capable('other', 0)]).toEqual([
    true,
    false,
  ]);
});

test('a recording of an ATSC 3.0 channel takes a tuner that receives it, also where the device chose the tuner', () => {
  choice.setTunerLayoutProvider(() => ({ tunerCount: 4, atsc3Capable: [0, 1] }));
  // The position in the list is the tuner: tuner 0 receives 7.1, tuner 1 receives 5.1, tuner 2
  // receives 2.1, and nothing is known of tuner 3.
  choice.noteReceivedChannels('box', ['7.1', '5.1', '2.1', null]);
  const tuners = { '2.1': null, '9.1': null, '4.1': 3, '5.1': 1, '7.1': null };
  // The position in the object becomes `since`, so 2.1 has been watched longest and 7.1 shortest.
  // A null tuner means that the device chose it, and only the reported channels can tell which one
  // it is.
  for (const [since, [channel, tuner]] of Object.entries(tuners).entries()) {
    const demand = () => ({ by: 'viewer' as const, since });
    new account.TunerUse({ purpose: 'live', channel, label: channel, demand }).hold('box', tuner);
  }
  const free = (needsAtsc3: boolean) =>
    choice.freeTunerFor({ ip: 'box', needsAtsc3 }, { purpose: 'recording', channel: '105.1' });
  // 5.1 and 7.1 are known to occupy the 3.0-capable tuners 1 and 0. 9.1 follows although it has
  // been watched longer, because its tuner is unknown. 2.1 and 4.1 occupy tuners 2 and 3, which
  // would not help, so the fourth attempt gives null.
  expect(Array.from({ length: 4 }, () => free(true))).toEqual(['5.1', '7.1', '9.1', null]);
  // Without the need for ATSC 3.0 every tuner will do, and of the remaining 2.1 and 4.1 the one
  // watched longer gives way.
  expect(free(false)).toBe('2.1');
});

test.each([
  ['is late', () => new Promise<null>(() => {})],
  ['fails', () => Promise.reject(new Error('no route'))],
])('the busy tuners are unknown when the device %s', async (_, reader) => {
  choice.setTunerOccupancyReader(reader);
  // The limit of 20 ms ends the wait for a reader whose promise never settles. A rejected reading
  // gives null as well, so callers need not catch it.
  expect(await choice.readTunerOccupancy('box', 20)).toBeNull();
});

test('returns a status reading up to its maximum age', () => {
  const busy = new Set([1]);
  choice.noteTunerOccupancy('box', busy, 1000);
  // At 1500 the reading from 1000 is exactly 500 old and still counts; one millisecond later it
  // does not.
  expect(choice.recentTunerOccupancy('box', 500, 1500)).toBe(busy);
  expect(choice.recentTunerOccupancy('box', 500, 1501)).toBeNull();
  expect(choice.recentTunerOccupancy('other', 500, 1000)).toBeNull();
});

test('names a tuner only in addresses that leave the choice to the device', () => {
  expect(withTuner('http://10.0.0.9:5004/auto/v7.1', 2)).toBe('http://10.0.0.9:5004/tuner2/v7.1');
  expect(withTuner('http://10.0.0.9:5004/auto/ch551000000', 0)).toBe(
    'http://10.0.0.9:5004/tuner0/ch551000000',
  );
  // Each address misses the expected form in one point: a tuner is already named, the port is not
  // 5004, there is a query, the scheme is https, or the channel starts with neither v nor ch.
  for (const url of [
    'http://10.0.0.9:5004/tuner1/v7.1',
    'http://10.0.0.9:80/auto/v7.1',
    'http://10.0.0.9:5004/auto/v7.1?duration=5',
    'https://10.0.0.9:5004/auto/v7.1',
    'http://10.0.0.9:5004/auto/x7.1',
  ]) {
    expect(withTuner(url, 2)).toBeNull();
  }
  expect(withTuner('http://10.0.0.9:5004/auto/v7.1', -1)).toBeNull();
  expect(tunerIndexOf('http://10.0.0.9:5004/tuner12/v7.1')).toBe(12);
  expect(tunerIndexOf('http://10.0.0.9:5004/auto/v7.1')).toBeNull();
});

test('concurrent requests all get their stream, and the one too many is refused', async () => {
  // The worker's number is part of the address, so test files that run in parallel do not start
  // boxes at the same one.
  const ip = `127.1.${process.env.VITEST_POOL_ID}.20`;
  const box = await startTunerBox({ ip, tunerCount: 3 });
  const record = async (url: string) => {
    const args = `-analyzeduration 500000 -i ${url} -t 0.1 -c copy -f null -`.split(' ');
    // ffmpeg's messages are the result in either case. When it fails, the promise rejects with an
    // error that carries the same `stderr`, and the catch turns that back into a value.
    const { stderr } = await promisify(execFile)('ffmpeg', args).catch((error: { stderr: string }) => error);
    return stderr;
  };
  const tune = async () => {
    const deviceBusy = await choice.readTunerOccupancy(ip);
    const plan = choice.planTune({ ip, needsAtsc3: false, deviceBusy });
    if (plan.kind !== 'tuner') return plan.kind;
    const release = hold(ip, plan.index);
    // The tuner is released only when ffmpeg has ended, whether or not it succeeded. An earlier
    // release would let the fourth request have a tuner that is still streaming.
    return record(withTuner(`http://${ip}:5004/auto/v7.1`, plan.index) ?? '').finally(release);
  };
  try {
    choice.setTunerLayoutProvider(() => ({ tunerCount: 3, atsc3Capable: [] }));
    choice.setTunerOccupancyReader(async () => new Set());
    const outcomes = await Promise.all([tune(), tune(), tune(), tune()]);
    expect(outcomes).toEqual([...Array(3).fill(expect.stringContaining('Video: mpeg2video')), 'none']);
    expect(account.heldTuners(ip)).toEqual(new Set());

    // The box can notice the end of a connection later than ffmpeg exits, so tuner 1 has to be
    // free again before the test occupies it.
    await vi.waitUntil(() => box.busyTuners().length === 0);
    const release = box.occupy(1, '7.1');
    expect(await record(`http://${ip}:5004/tuner1/v7.1`)).toMatch(choice.TUNER_BUSY_STDERR);
    release();
    // The pattern must match a refusal for a busy tuner and no other failure, such as an address
    // that the box does not know.
    expect(await record(`http://${ip}:5004/nothing`)).not.toMatch(choice.TUNER_BUSY_STDERR);
  } finally {
    await box.close();
  }
});
