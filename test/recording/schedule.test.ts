import { expect, test } from 'vitest';
import { effectiveWindow, normalizeSchedule } from '../../src/services/recording/schedule.js';
import type { ScheduleFacts } from '../../src/services/recording/scheduler/nextStep.js';
import { nextStep } from '../../src/services/recording/scheduler/nextStep.js';

const MIN = 60_000;
const DAY = 24 * 60 * MIN;

const bare = {
  title: 'Untitled',
  startPaddingSec: 0,
  endPaddingSec: 30,
  type: 'once',
  sourceType: 'ota',
  streamUrl: null,
  drm: false,
};

test.each([
  [{}, bare],
  [
    { program_title: 'News', title: '', channelNumber: 7, drm: 'true' },
    { title: 'News', channelNumber: '7', drm: false },
  ],
  [
    { start_padding_min: 2, end_padding_min: 0, paddingSeconds: 90 },
    { startPaddingSec: 120, endPaddingSec: 0 },
  ],
  [{ paddingSeconds: 90 }, { startPaddingSec: 0, endPaddingSec: 90 }],
  [
    { season: 3, episode_number: 'x' },
    { seasonNumber: 3, episodeNumber: undefined },
  ],
  [
    { season_number: null, seasonNumber: '4', episode: '' },
    { seasonNumber: 4, episodeNumber: 0 },
  ],
  [
    { source_type: 'tve', stream_url: 'tve:one' },
    { sourceType: 'tve', streamUrl: 'tve:one' },
  ],
])('reads the row %j as %j', (row, schedule) => {
  expect(normalizeSchedule(row)).toMatchObject(schedule);
});

test("padding extends the recorded time, but not the programme's times", () => {
  const row = {
    start_time: '2026-03-14T20:00:00Z',
    end_time: '2026-03-14T21:00:00+00:00',
    start_padding_min: 1,
    end_padding_min: 2,
  };
  const at = (time: string) => Date.parse(`2026-03-14T${time}Z`);
  expect(effectiveWindow(normalizeSchedule(row))).toEqual({
    startMs: at('20:00:00'),
    endMs: at('21:00:00'),
    effStartMs: at('19:59:00'),
    effEndMs: at('21:02:00'),
  });
});

const noon = Date.parse('2026-03-14T12:00:00Z');
const idle: ScheduleFacts = {
  isCompleted: false,
  isActive: false,
  hardCapAt: noon + 2 * MIN,
  isPartlyRecorded: false,
  isLeftToAnother: false,
  isArmed: false,
};
const steps: [string, startMs: number, endMs: number, Partial<ScheduleFacts>, string][] = [
  ['no valid time', Number.NaN, noon, {}, 'reject'],
  ['ahead', noon + 1, noon + MIN, {}, 'arm'],
  ['ahead and armed', noon + 1, noon + MIN, { isArmed: true }, 'leave'],
  ['ahead by more than a timer can wait', noon + 24 * DAY + 1, noon + 25 * DAY, {}, 'leave'],
  ['begun', noon, noon + 1, {}, 'catchUp'],
  ['begun, its timer late', noon, noon + 1, { isArmed: true }, 'catchUp'],
  ['begun and recording', noon, noon + 1, { isActive: true }, 'extend'],
  [
    'moved to a later time while it is being recorded',
    noon + MIN,
    noon + 3 * MIN,
    { isActive: true },
    'extend',
  ],
  ['moved past the cap of its recording', noon + 2 * MIN, noon + 3 * MIN, { isActive: true }, 'arm'],
  [
    'begun, taken by another agent, which may give it back',
    noon,
    noon + 1,
    { isLeftToAnother: true },
    'catchUp',
  ],
  ['begun, recorded and stopped', noon, noon + 1, { isCompleted: true }, 'leave'],
  ['over', noon - MIN, noon, {}, 'miss'],
  ['over, its timer late', noon - MIN, noon, { isArmed: true }, 'miss'],
  ['over and recorded', noon - MIN, noon, { isCompleted: true }, 'leave'],
  ['over and still recording', noon - MIN, noon, { isActive: true }, 'leave'],
  ['over, its report still to be heard', noon - MIN, noon, { isPartlyRecorded: true }, 'leave'],
  ['on, cut off by a crash that is still to be told', noon, noon + 1, { isPartlyRecorded: true }, 'catchUp'],
  ['over, recorded by another agent', noon - MIN, noon, { isLeftToAnother: true }, 'leave'],
];
test.each(steps)(
  'decides the next step for a programme that is %s',
  (_, effStartMs, effEndMs, facts, step) => {
    const window = { startMs: effStartMs, endMs: effEndMs, effStartMs, effEndMs };
    expect(nextStep(window, noon, { ...idle, ...facts })).toBe(step);
  },
);
