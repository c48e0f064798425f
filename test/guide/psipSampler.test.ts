/** Tests the nightly sampling of the stations' schedules on a simulated tuner device. */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { airings } from '../../household/airings.js';
import type { PsipCaptureOutcome } from '../../src/services/guide/psipSampler/capture.js';
import { buildPayloads } from '../../src/services/guide/psipSampler/payloads.js';
import {
  initialRunAt,
  nextQuietRunAt,
  retryAfterRefusalAt,
} from '../../src/services/guide/psipSampler/times.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

const ROUTE = 'POST /api/epg/agent-psip';
const MINUTE_MS = 60_000;
/** Slightly longer than the 15 s without a new table after which a capture ends. */
const QUIET_MS = 16_000;

let home: Household;
let sampler: typeof import('../../src/services/guide/psipSampler.js');
let background: typeof import('../../src/services/tuners/backgroundTuners.js');

/**
 * Called again after a restart of the household, so that both variables refer to the modules as
 * loaded then.
 */
async function loadSampler(): Promise<void> {
  sampler = await import('../../src/services/guide/psipSampler.js');
  background = await import('../../src/services/tuners/backgroundTuners.js');
}

beforeAll(async () => {
  home = await startHousehold({ tuners: 2 });
  await loadSampler();
});
beforeEach(() => {
  // Timers stay real and just the date is simulated. A test can thus end a capture by moving the
  // date instead of waiting 16 s.
  vi.useFakeTimers({ toFake: ['Date'] });
});
afterEach(() => {
  sampler.stopPsipSampler();
  vi.useRealTimers();
});
afterAll(() => home.close());

/** Returns the frequencies that the device was asked to tune, oldest first. */
const captures = () =>
  home.box.log.flatMap(({ kind, path }) =>
    kind === 'connect' && path.includes('/ch') ? Number(path.split('/ch')[1]) : [],
  );
const uploads = () => home.backend.received(ROUTE).map(({ body }) => body);

/** While the work runs, calls the action one second after each new frequency was tuned. */
async function duringCaptures<T>(work: Promise<T>, action: (count: number) => void): Promise<T> {
  const before = captures().length;
  let seen = before;
  const watch = setInterval(() => {
    if (captures().length === seen) return;
    seen = captures().length;
    // The second of real time lets the capture receive tables before the action ends or interrupts
    // it.
    setTimeout(() => action(seen - before), 1000);
  }, 20);
  // Stops the polling also when the work fails.
  return work.finally(() => clearInterval(watch));
}

const passQuietTime = () => void vi.setSystemTime(Date.now() + QUIET_MS);

test('finds, captures and posts each frequency, and starts the next run with the one whose last sample is the oldest', async () => {
  // Taken before the run, because the expected programme below is computed from this time.
  const startedAt = Date.now() / 1000;
  const first = await duringCaptures(sampler.runSampleOnce(), passQuietTime);
  expect(first).toMatchObject({ outcome: 'complete', reason: null, skippedAtsc3: ['105.1'] });
  const frequencies = [473_000_000, 509_000_000, 533_000_000];
  // Channels 2.1 and 2.2 share the first frequency, so it is captured once and posted with both.
  expect(captures()).toEqual(frequencies);
  expect(uploads().map(({ frequencyHz, status }) => [frequencyHz, status])).toEqual(
    frequencies.map((frequencyHz) => [frequencyHz, 'ok']),
  );
  const [news] = airings('2.1', startedAt, 1);
  expect(uploads()[0]).toMatchObject({
    channels: [
      { channel: '2.1', name: 'HOME-HD' },
      { channel: '2.2', name: 'HOME-SD' },
    ],
    events: expect.arrayContaining([
      {
        channel: '2.1',
        start: new Date((news?.startUnix ?? 0) * 1000).toISOString(),
        durationSec: 1800,
        title: news?.title,
        description: news?.description,
      },
    ]),
  });

  // A viewer ends the second capture, so nothing of it is posted or stored.
  const second = await duringCaptures(sampler.runSampleOnce(), (count) =>
    count === 2 ? void background.yieldBackgroundTuners('live tune of 5.1') : passQuietTime(),
  );
  expect(second).toMatchObject({ outcome: 'aborted', reason: 'live tune of 5.1' });
  // The second run posted its first frequency again, and nothing of the interrupted capture was
  // added.
  expect(uploads().map(({ frequencyHz }) => frequencyHz)).toEqual([...frequencies, 473_000_000]);

  await home.restart();
  await loadSampler();
  sampler.startPsipSampler();
  const third = await duringCaptures(sampler.runSampleOnce(), sampler.stopPsipSampler);
  expect(third.reason).toBe('PSIP sampler stopped');
  // 473 MHz was sampled twice and 533 MHz once in the first run, after 509 MHz. The interrupted
  // capture did not count, so 509 MHz is the oldest and comes first, even after the restart.
  expect(captures().at(-1)).toBe(509_000_000);
});

test('retries after half an hour when a busy tuner prevents a run at night', async () => {
  // One busy tuner of two is enough to refuse a run.
  const release = home.box.occupy(0, '5.1');
  // The status page may lag behind the device. Starting earlier could let the sampler see two idle
  // tuners.
  await vi.waitFor(async () => {
    const status = await fetch(`http://${home.box.ip}/status.json`);
    expect(await status.text()).toContain('TargetIP');
  });
  // Two in the morning, more than a day after the samples of the previous test. The run is
  // therefore overdue at the start and falls into the quiet hours.
  const now = new Date(Date.now() + 48 * 60 * MINUTE_MS).setHours(2, 0);
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now });
  const refusedAt: number[] = [];
  // The log line is the sign of a refusal, and its time is taken from the simulated clock.
  vi.spyOn(console, 'log').mockImplementation((line) => {
    if (String(line).startsWith('[psipSampler] not now: ')) refusedAt.push(Date.now());
  });
  sampler.startPsipSampler();
  // Between runs the timers are fired in steps of 10 s. During a run just the date moves, by 20 ms
  // per check, and no simulated timeout fires.
  await until(() => {
    // A run waits up to 8 s for the tuners to become idle.
    if (sampler.getPsipSamplerState().inFlight) vi.setSystemTime(Date.now() + 20);
    else vi.advanceTimersByTime(10_000);
    return refusedAt.length === 2;
  });
  release();
  const [first = 0, second = 0] = refusedAt;
  // Rounded down to tens of minutes: 1 means 10 to 20 minutes after the start, and 3 below means
  // 30 to 40 minutes after the first refusal.
  expect(Math.floor((first - now) / MINUTE_MS / 10)).toBe(1);
  expect(Math.floor((second - first) / MINUTE_MS / 10)).toBe(3);
});

/**
 * Gives all the functions the same parameters, so that the table can select one by its
 * description. The last run lies 120 or 1500 minutes back, or 1500 minutes ahead, or does not
 * exist.
 */
const AT = {
  'the next run': nextQuietRunAt,
  'the run after a refused one': retryAfterRefusalAt,
  'the first run, 2 h after the last one': (now: number, random: () => number) =>
    initialRunAt(now, now - 120 * MINUTE_MS, random),
  'the first run, 25 h after the last one': (now: number, random: () => number) =>
    initialRunAt(now, now - 1500 * MINUTE_MS, random),
  'the first run, after a clock was set back': (now: number, random: () => number) =>
    initialRunAt(now, now + 1500 * MINUTE_MS, random),
  'the first run ever': (now: number, random: () => number) => initialRunAt(now, null, random),
};

// The quiet hours last from 02:00 to 05:00. A retry comes 30 minutes after the refusal if that is
// still inside them: 04:20 gives 04:50, but 04:40 would give 05:10 and moves to the next night. A
// refusal at 01:00 waits for 02:00. A regular run computed at 03:00 goes to the next night, so
// that one night does not get two.
test.each<[keyof typeof AT, string, string]>([
  ['the next run', '2026-06-10 15:00', '2026-06-11 02:00'],
  ['the next run', '2026-06-10 03:00', '2026-06-11 02:00'],
  ['the next run', '2026-06-10 01:00', '2026-06-10 02:00'],
  ['the next run', '2026-03-07 15:00', '2026-03-08 03:00'], // the clock goes from 02:00 to 03:00 in this night
  ['the next run', '2026-10-31 15:00', '2026-11-01 02:00'], // the clock goes back from 02:00 to 01:00 in this night
  ['the run after a refused one', '2026-06-10 02:10', '2026-06-10 02:40'],
  ['the run after a refused one', '2026-06-10 04:40', '2026-06-11 02:00'],
  ['the run after a refused one', '2026-06-10 01:00', '2026-06-10 02:00'],
  ['the run after a refused one', '2026-06-10 22:00', '2026-06-11 02:00'],
  ['the run after a refused one', '2026-11-01 04:20', '2026-11-01 04:50'],
  ['the first run, 2 h after the last one', '2026-06-10 15:00', '2026-06-11 02:00'],
  ['the first run, 2 h after the last one', '2026-06-10 03:00', '2026-06-11 02:00'],
  ['the first run, 25 h after the last one', '2026-06-10 15:00', '2026-06-10 15:10'],
  ['the first run, after a clock was set back', '2026-06-10 15:00', '2026-06-10 15:10'],
  ['the first run ever', '2026-06-10 15:00', '2026-06-10 15:10'],
])('schedules %s, computed at %s, for %s or up to three hours later', (kind, now, expected) => {
  const { TZ } = process.env;
  // The dates without a zone are read as local time, and the two nights with a clock change exist
  // in this zone.
  process.env.TZ = 'America/New_York';
  try {
    const earliest = AT[kind](Date.parse(now), () => 0);
    expect(new Date(earliest).toString()).toBe(new Date(expected).toString());
    const latest = AT[kind](Date.parse(now), () => 0.999_999_999);
    // A time is either fixed or spread over three hours. The largest random value then ends 1 ms
    // short of 180 minutes.
    expect([0, 180 * MINUTE_MS - 1]).toContain(latest - earliest);
  } finally {
    // Assigning undefined would store the text "undefined" in the environment, so the variable has
    // to be deleted.
    if (TZ === undefined) delete process.env.TZ;
    else process.env.TZ = TZ;
  }
});

test('splits large uploads between channels, never within one, so that each stays below the size limit', () => {
  const event = { sourceId: 1, eventId: 1, durationSec: 1800, title: 'News', eitTable: 0 };
  // The number 5.1 occurs twice. The payload lists it once, with the name of its first entry, and
  // keeps the events of both entries together.
  const channels = ['5.1', '5.2', '5.1', '5.3'].map((channel, index) => ({
    ...{ sourceId: index, channel, name: `N${index}`, program: 1, hidden: false, serviceType: 2, tsid: 1 },
  }));
  // Five times 600 events make 3000. The 600 without a channel are left out, and the others form
  // two bodies of 1200: the doubled 5.1, then 5.2 with 5.3. The start times run backwards, to show
  // that the events are sorted.
  const outcome: PsipCaptureOutcome = {
    status: 'ok',
    reason: null,
    seconds: 16.04,
    result: {
      channels,
      events: [...channels, { channel: null }].flatMap(({ channel }) =>
        Array.from({ length: 600 }, (_, index) => ({
          ...{ ...event, channel },
          startUnix: 1_800_000_000 - index,
          description: 'é'.repeat(500),
        })),
      ),
      ...{ gpsUtcOffset: 18, sttUnix: null, eitTables: 4, compressedStrings: 2, ettCount: 9, crcFailures: 0 },
    },
  };
  const bodies = buildPayloads(0, 473_000_000, outcome);
  expect(bodies.map(({ channels }) => channels)).toEqual([
    [{ channel: '5.1', name: 'N0' }],
    [
      { channel: '5.2', name: 'N1' },
      { channel: '5.3', name: 'N3' },
    ],
  ]);
  expect(bodies.map(({ events }) => events.length)).toEqual([1200, 1200]);
  expect(bodies[1]).toMatchObject({
    capturedAt: '1970-01-01T00:00:00.000Z',
    stats: { seconds: 16, eitTables: 4, compressedStrings: 2 },
  });
  // The earliest start is 1,800,000,000 - 599 s, which is 07:50:01. The description is cut from
  // 500 to 300 characters.
  expect(bodies[0]?.events[0]).toMatchObject({
    start: '2027-01-15T07:50:01.000Z',
    description: 'é'.repeat(300),
  });
  // A capture without a result still gives one body, so the backend learns that the frequency had
  // no signal.
  expect(buildPayloads(0, 1, { status: 'no_signal', reason: null, seconds: 1, result: null })).toMatchObject([
    { status: 'no_signal', channels: [], events: [] },
  ]);
});
