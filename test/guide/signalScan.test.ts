/** Tests the signal scan through its HTTP route on a simulated tuner device. */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { CHANNELS } from '../../household/tuner/channels.js';
import { isSteady, summarize } from '../../src/services/guide/signalScan/reading.js';
import { chooseScanTuner } from '../../src/services/guide/signalScan/scanTuner.js';
import type { SignalScanStatus } from '../../src/services/guide/signalScan.js';
import { asRecord } from '../../src/util/records.js';
import type { Household } from '../household.js';
import { startHousehold } from '../household.js';
import { read } from '../server/client.js';

let home: Household;
let hangingBox: TunerBox;

beforeAll(async () => {
  home = await startHousehold({ tuners: 2, localServer: true });
  // Each Vitest worker gets its own loopback address, so that test files running in parallel do
  // not collide.
  hangingBox = await startTunerBox({ ip: `127.2.${process.env.VITEST_POOL_ID}.2` });
  // The added channel has no reception and supplies the `no_signal` result.
  home.box.channels = [
    ...CHANNELS,
    { number: '11.1', name: 'NOWHERE', programme: 'sd', frequencyHz: 599_000_000, reception: 'none' },
  ];
  const { runDiscovery } = await import('../../src/services/tuners/discovery.js');
  await runDiscovery();
  const { getCachedDevices, setCachedDevices } = await import('../../src/services/tuners/deviceCache.js');
  // Adds a second device to the cache that takes a minute for each answer. A scan that waited for
  // it would outlast the tests.
  setCachedDevices([...getCachedDevices(), { ip: hangingBox.ip, DeviceID: hangingBox.deviceId }]);
  hangingBox.faults.answerDelayMs = 60_000;
});
afterEach(() => {
  vi.useRealTimers();
});
afterAll(async () => {
  await Promise.all([home.close(), hangingBox.close()]);
});

const ask = async (method: string) => {
  const { status, body } = await read('/signal/scan', { method });
  return { status, body: asRecord(body) };
};
const status = async () => (await read('/signal/scan')).body as SignalScanStatus;

async function finished(): Promise<SignalScanStatus> {
  // The expectation throws while the scan is running, which makes `vi.waitFor` ask again.
  return vi.waitFor(async () => {
    const now = await status();
    expect(now.state).not.toBe('running');
    return now;
  });
}

/** Runs a complete scan. Returns its status and the channels that it tuned. */
async function scan(): Promise<{ status: SignalScanStatus; tuned: string[] }> {
  const before = home.box.log.length;
  // Repeats the request until it is accepted, because the tuner of an earlier test may still be
  // shown as busy.
  await vi.waitFor(async () => expect((await ask('POST')).status).toBe(202));
  const status = await finished();
  const tunes = home.box.log.slice(before).filter(({ kind }) => kind === 'connect');
  // Removes the tuner from the path: `/tuner1/v5.1` becomes `5.1`.
  return { status, tuned: tunes.map(({ path }) => path.replace(/^\/tuner\d\/v/, '')) };
}

test('returns a result for every channel, and from the second scan on tunes each frequency only once', async () => {
  const measured = { signalStrengthPct: 92, signalQualityPct: 88, symbolQualityPct: 100, ok: true };
  const missing = { signalStrengthPct: null, signalQualityPct: null, symbolQualityPct: null, ok: false };
  const first = await scan();
  expect(first.status).toMatchObject({
    state: 'done',
    reason: null,
    current: null,
    tuner: { device: home.box.deviceId, index: 1 },
    done: 7,
  });
  expect(first.status.results).toEqual([
    { channel: '2.1', channelName: 'HOME-HD', frequencyHz: 473_000_000, ...measured },
    { channel: '2.2', channelName: 'HOME-SD', frequencyHz: 473_000_000, ...measured },
    { channel: '5.1', channelName: 'LAKE', frequencyHz: 509_000_000, ...measured },
    { channel: '7.1', channelName: 'HILL', frequencyHz: 533_000_000, ...measured },
    { channel: '9.1', channelName: 'VAULT', frequencyHz: null, ...missing, error: 'http_403' },
    { channel: '105.1', channelName: 'LAKE-NEXT', frequencyHz: null, ...missing, error: 'needs_atsc3_tuner' },
    { channel: '11.1', channelName: 'NOWHERE', frequencyHz: null, ...missing, error: 'no_signal' },
  ]);
  // The first scan does not know yet that 2.1 and 2.2 share a frequency, so it tunes both. The
  // second one gives 2.2 the values of 2.1. The three channels with errors open no stream.
  expect(first.tuned).toEqual(['2.1', '2.2', '5.1', '7.1']);
  const second = await scan();
  expect(second.status.results).toEqual(first.status.results);
  expect(second.tuned).toEqual(['2.1', '5.1', '7.1']);
  // The result of a finished scan is kept for ten minutes; 601 s later the status is that of a
  // scan that has not run.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 601_000 });
  expect(await status()).toMatchObject({ state: 'idle', total: 0, results: [] });
});

test('measures the other channels of a frequency when the device refuses the first', async () => {
  const { channels } = home.box;
  // Protects 2.1 in addition to the channels that already are. The refusal must not be passed on
  // to 2.2, which has the same frequency.
  home.box.channels = channels.map((channel) => ({
    ...channel,
    drm: channel.drm || channel.number === '2.1',
  }));
  const [refused, neighbour] = (await scan()).status.results;
  // Restored ahead of the expectation, so that a failure here does not change the channels for
  // later tests.
  home.box.channels = channels;
  expect([refused?.error, neighbour?.ok]).toEqual(['http_403', true]);
});

test('reports the progress of a running scan, refuses a second scan with 409, and cancels on DELETE', async () => {
  await vi.waitFor(async () => expect((await ask('POST')).status).toBe(202));
  expect(await ask('POST')).toMatchObject({
    status: 409,
    body: { error: 'scan_running', reason: 'a scan is already running', status: { state: 'running' } },
  });
  // Both channels of the first frequency are done, so 5.1 is the third of the list. It is not
  // counted while it is being measured, and `done` therefore stays at 2 after the cancellation.
  await vi.waitFor(async () =>
    expect(await status()).toMatchObject({ done: 2, current: { channel: '5.1', frequencyHz: 509_000_000 } }),
  );
  expect(await ask('DELETE')).toMatchObject({
    status: 200,
    body: { state: 'cancelled', reason: 'cancelled by request', current: null, done: 2 },
  });
  // The answer to DELETE may arrive before the device has freed the tuner, so this waits for it.
  await vi.waitFor(() => expect(home.box.busyTuners()).toEqual([]));
  expect(await ask('PUT')).toMatchObject({ status: 405 });
});

// The pattern describes how the device log ends at the moment when the time runs out. `connect`
// means an open measurement; `connect close refuse` means that the next channel was turned away.
// The last column is how long the device keeps refusing after a close.
test.each([
  ['a channel is measured', /connect$/, 300],
  ['the device still refuses the tuner after the previous channel', /connect close refuse$/, 3000],
])(
  'marks the remaining channels as scan_time_limit when 3 minutes are over while %s',
  async (_, events, releaseMs) => {
    const before = home.box.log.length;
    home.box.faults.releaseMs = releaseMs;
    await vi.waitFor(async () => expect((await ask('POST')).status).toBe(202));
    const kinds = () => home.box.log.slice(before).flatMap(({ kind }) => (kind === 'page' ? [] : kind));
    // The short interval catches the log in this state before another entry follows.
    await vi.waitFor(() => expect(kinds().join(' ')).toMatch(events), { interval: 10 });
    // Just the date jumps past the limit of 180 s; the timers of the scan stay real.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 181_000 });
    const { state, results } = await finished();
    expect(state).toBe('done');
    // The first two channels share the frequency that was tuned first, so their results may differ
    // between the cases. The other five must all carry the limit.
    expect(results.map(({ error }) => error).slice(2)).toEqual(Array(5).fill('scan_time_limit'));
    home.box.faults.releaseMs = 300;
    await vi.waitFor(() => expect(home.box.busyTuners()).toEqual([]));
  },
);

test('cancels the scan when another client takes its tuner, and refuses to start without a free tuner', async () => {
  await vi.waitFor(async () => expect((await ask('POST')).status).toBe(202));
  await vi.waitFor(() => expect(home.box.openStreams()).toBe(1));
  // Occupies both tuners, so that the scan loses its own whichever one it chose.
  const release = [home.box.occupy(0, '7.1'), home.box.occupy(1, '7.1')];
  expect(await finished()).toMatchObject({
    state: 'cancelled',
    reason: 'the tuner was refused (HTTP 503 804 Tuner In Use)',
  });
  // Asks again until the device's status shows both tuners as busy; before that the answer could
  // be different.
  await vi.waitFor(async () =>
    expect(await ask('POST')).toMatchObject({
      status: 409,
      body: { error: 'no_free_tuner', reason: 'every tuner is in use' },
    }),
  );
  for (const free of release) free();
});

test('scans on the second tuner while a live stream uses the first one by the choice of the device', async () => {
  const { TunerUse } = await import('../../src/services/tuners/tunerUse.js');
  const use = new TunerUse({ purpose: 'live', channel: '7.1', label: 'live 7.1' });
  // Claims a tuner of the device without naming its number, since the device chooses it.
  const release = use.hold(home.box.ip, null);
  const free = home.box.occupy(0, '7.1');
  // The claim and the busy first tuner are the same use. Counted separately they would take up
  // both tuners, and the scan would be refused.
  await vi.waitFor(async () => expect((await ask('POST')).status).toBe(202));
  await ask('DELETE');
  use.leave();
  release();
  free();
});

/**
 * A device with four free tuners and no claims. Each case below overrides just the values that it
 * is about.
 */
const FOUR = {
  tunerCount: 4,
  atsc3Capable: [],
  deviceBusy: new Set<number>(),
  agentHeld: new Set<number>(),
  unseenClaims: 0,
  dueSoon: 0,
  wantAtsc3: false,
};
const taken = (...tuners: number[]) => new Set(tuners);

// Higher numbers are preferred: with 0 and 1 busy the choice is 3. Capable tuners are spared for
// ATSC 3.0, so with 2 and 3 capable an ordinary scan takes 1. When a single tuner is free, one
// recording due soon or one claim that the device does not show yet is enough to refuse it.
test.each([
  ['the highest free tuner', { deviceBusy: taken(0, 1) }, 3],
  ['a capable tuner for ATSC 3.0', { atsc3Capable: [0, 1], wantAtsc3: true }, 1],
  ['an ordinary tuner otherwise', { atsc3Capable: [2, 3] }, 1],
  ['a capable tuner when nothing else is free', { atsc3Capable: [0, 1], deviceBusy: taken(2, 3) }, 1],
  ['a tuner beside one that is claimed', { deviceBusy: taken(0), agentHeld: taken(1), unseenClaims: 1 }, 3],
  [
    'no tuner that a recording needs',
    { deviceBusy: taken(0, 1, 2), dueSoon: 1 },
    'a recording is about to start',
  ],
  ['no claimed tuner', { agentHeld: taken(0, 1, 2), unseenClaims: 1 }, 'every free tuner is already claimed'],
  ['no tuner of an unknown number', { tunerCount: 0 }, 'tuner count unknown'],
])('a scan takes %s', (_, input, expected) => {
  const choice = chooseScanTuner({ ...FOUR, ...input });
  // The last column of the table holds either the index of the chosen tuner or the reason for a
  // refusal.
  expect(choice.kind === 'tuner' ? choice.index : choice.reason).toBe(expected);
});

// Three values with a lock are needed for a steady reading. In the first case the leading 0 is
// ignored, and 80, 82 and 81 have the median 81. Of two values the higher one is taken. A value of
// 0 is no lock, and without any value the quality is null.
test.each([
  ['three values with a lock', [0, 80, 82, 81], true, { signalQualityPct: 81, ok: true }],
  ['two values with a lock', [80, 81], false, { signalQualityPct: 81, ok: true }],
  ['no lock', [null, 0], false, { signalQualityPct: 0, ok: false, error: 'no_lock' }],
  ['no value', [], false, { signalQualityPct: null, ok: false, error: 'no_lock' }],
])('summarizes a measurement with %s as the median of its last values', (_, values, steady, expected) => {
  const samples = values.map((signalQualityPct) => ({
    signalStrengthPct: 50,
    signalQualityPct,
    symbolQualityPct: 100,
  }));
  expect(isSteady(samples)).toBe(steady);
  expect(summarize(samples, 'no_lock')).toMatchObject(expected);
});
