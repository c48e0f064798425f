/*
 * Checks the decisions about a programme at a given moment: nextStep names what to do now, and
 * smaller predicates say whether a recording resumes at once, asks the backend first or may take a
 * tuner from a viewer. The tests make programmes with add, change their fields or pass lists of
 * the backend through noteList, and then ask for the decision. The clock stands at noon, and
 * programmes are placed by minutes before or after it. The store of programmes lasts from one test
 * to the next, so add uses a new id each time.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Attempt, Facts, Programme } from '../../src/services/recording/nextStep.js';
import {
  asksFirst,
  isInEndPadding,
  mayInterruptViewer,
  nextStep,
  resumesAtOnce,
} from '../../src/services/recording/nextStep.js';
import {
  beginAttempt,
  findProgramme,
  noteList,
  programmeOf,
} from '../../src/services/recording/programmes.js';
import { normalizeSchedule } from '../../src/services/recording/schedule.js';

const MIN = 60_000;
const DAY = 24 * 60 * MIN;
const noon = Date.parse('2026-03-14T12:00:00Z');
const idle: Facts = { nowMs: noon, isActive: false, isArmed: false };
// Only Date is faked. noteList is given no time, so it has to read the same noon from the clock
// that the tests pass to nextStep.
beforeEach(() => void vi.useFakeTimers({ now: noon, toFake: ['Date'] }));

const scheduleOf = (id: string, fromMin: number, toMin: number) => {
  const [start_time, end_time] = [fromMin, toMin].map((min) => new Date(noon + min * MIN).toISOString());
  return normalizeSchedule({ id, start_time, end_time, end_padding_min: 0 });
};

let count = 0;
/** Adds a listed programme, and an attempt to record it if one is given. */
function add(fromMin: number, toMin: number, attempt?: Partial<Attempt>): Programme {
  count += 1;
  const programme = programmeOf(scheduleOf(`s-${count}`, fromMin, toMin));
  programme.wish = 'listed';
  // An empty attempt is begun too, because only undefined skips this line. With {} the row is open
  // and nothing has ended, which is a running recording if isActive is set, and otherwise what a
  // crash leaves.
  if (attempt) Object.assign(beginAttempt(programme), { row: 'open', file: '/tv/a.ts', ...attempt });
  return programme;
}

const saved = { row: 'closed', end: 'cutOff', keptUntilMs: noon } as const;
/**
 * This attempt reached noon, the end it knew of. A programme that now ends at 0.8 is left, as less
 * than a minute is missing, but one that ends at 9 is recorded further.
 */
const finished = { ...saved, end: 'finished', endMs: noon, endedAtMs: noon } as const;
/**
 * The cases sit close to the limits of the decision. A timer in Node can wait at most 2^31 - 1 ms,
 * about 24.8 days, so a start that is 24 days and 1 minute away is not armed yet. At minute 0 a
 * programme that starts there has begun, and one that ends there is over.
 */
const steps: [
  string,
  fromMin: number,
  toMin: number,
  Partial<Attempt> | undefined,
  Partial<Facts>,
  string,
][] = [
  ['ahead', 1, 9, undefined, {}, 'arm'],
  ['ahead and armed', 1, 9, undefined, { isArmed: true }, 'leave'],
  ['ahead by more than a timer can wait', (24 * DAY) / MIN + 1, (25 * DAY) / MIN, undefined, {}, 'leave'],
  ['begun', 0, 9, undefined, {}, 'record'],
  ['begun, its timer late', 0, 9, undefined, { isArmed: true }, 'record'],
  ['begun and recording', 0, 9, {}, { isActive: true }, 'extend'],
  ['begun, recorded and ended', -9, 0.8, finished, {}, 'leave'],
  [
    'begun, and ended by a clock that was ahead',
    -9,
    9,
    { ...finished, endedAtMs: noon + 9 * MIN },
    {},
    'record',
  ],
  ['begun and cut off', -9, 9, saved, {}, 'record'],
  ['begun and cut off by a crash', -9, 9, {}, {}, 'record'],
  ['almost over and cut off', -9, 0.4, saved, {}, 'leave'],
  ['longer than its recording', -9, 9, finished, {}, 'record'],
  ['over, its timer late', -9, 0, undefined, { isArmed: true }, 'leave'],
  ['over and recorded in part', -9, 0, { ...saved, begunAtMs: noon - 5 * MIN }, {}, 'leave'],
  ['over and was waiting for a tuner', -9, 0, { file: null }, {}, 'giveUp'],
];
test.each(steps)(
  'decides the next step for a programme that is %s',
  (_, fromMin, toMin, attempt, facts, step) => {
    const programme = add(fromMin, toMin, attempt);
    programme.knownSinceMs = noon - DAY;
    expect(nextStep(programme, { ...idle, ...facts })).toBe(step);
  },
);

test.each<[string, number, Partial<Attempt>?]>([
  ['recordPadding', 10, saved],
  ['recordPadding', 10, finished],
  ['leave', 9, saved],
  ['leave', 10],
])('decides on %s when %i minutes of padding are left', (step, minutes, attempt) => {
  const programme = add(-9, 0, attempt);
  // The programme ended at noon, so its whole padding is still ahead. Ten minutes are enough to be
  // recorded on their own and nine are not, and without an earlier attempt even ten are left.
  programme.schedule.endPaddingSec = minutes * 60;
  expect(nextStep(programme, idle)).toBe(step);
});

test.each<[string, Partial<Programme>, string]>([
  ['another agent has recorded', { byAnother: [{ fromMs: 0, toMs: null }] }, 'record'],
  ['the user has stopped', { wish: 'stopped' }, 'leave'],
  ['has left the list before it was recorded', { wish: 'unlisted' }, 'leave'],
  ['the user has started, and the backend does not list', { wish: 'instant' }, 'record'],
  ['was missed before the guide moved its end', { isMissed: true }, 'record'],
])('decides the next step for a programme that %s', (_, change, step) => {
  expect(nextStep(Object.assign(add(0, 9), change), idle)).toBe(step);
});

test('records the rest of an unlisted programme, until the backend has not found it twice', () => {
  const programme = add(-9, 9, saved);
  noteList([]);
  // notFoundCount decides whether to go on, and isActive how: a programme that is given up is left
  // if nothing records it, and stopped if something does.
  const next = (notFoundCount: number, isActive: boolean) => {
    programme.notFoundCount = notFoundCount;
    return nextStep(programme, { ...idle, isActive });
  };
  expect([next(1, false), next(1, true), next(2, false), next(2, true)]).toEqual([
    'record',
    'extend',
    'leave',
    'stop',
  ]);
});

test('a programme that leaves the list more than an hour before it begins is forgotten', () => {
  const { schedule } = add(61, 69);
  noteList([]);
  expect(findProgramme(schedule.id)).toBeUndefined();
});

test.each<[string, number, Partial<Attempt>?]>([
  ['after it has begun', -1],
  ['after a start that saved nothing', -1, { row: 'closed', failure: 'no signal' }],
  ['before the answer to its start has arrived', 0, { row: 'asked', file: null }],
])('a programme that leaves the list %s is recorded if the backend agrees', (_, fromMin, attempt) => {
  const programme = add(fromMin, 9, attempt);
  noteList([]);
  expect([nextStep(programme, idle), asksFirst(programme)]).toEqual(['record', true]);
});

test.each([
  ['within the reach of its recording', 20, 40, true],
  ['beyond the reach of its recording', 20, 80, false],
  ['to an earlier time', -5, 80, true],
])('a programme that is being recorded and moves %s has one record: %s', (_, fromMin, toMin, isSame) => {
  const programme = add(-9, 9, { hardCapAt: noon + 60 * MIN });
  const { id } = programme.schedule;
  // The recording can reach up to minute 60. From a start at 20, an end at 40 fits and an end at
  // 80 makes a second programme. With a start at -5, which has already passed at noon, it stays
  // the same one even with an end at 80.
  expect(programmeOf(scheduleOf(id, fromMin, toMin)) === programme).toBe(isSame);
});

test.each([
  ['on', false, 1, 5],
  ['over', true, 0, 5],
  ['over, but has long padding', false, 0, 10],
])(
  'when a programme is %s, its recording gives its tuner to the next one: %s',
  (_, expected, toMin, endPaddingMin) => {
    const programme = add(-9, toMin, { endMs: noon + toMin * MIN });
    programme.schedule.endPaddingSec = endPaddingMin * 60;
    expect(isInEndPadding(programme, noon)).toBe(expected);
  },
);

test('the next airing of a recorded, stopped or missed schedule is a programme of its own', () => {
  const over = [add(-9, 0, { ...saved, end: 'finished', endMs: noon }), add(-9, 0), add(-9, 0)];
  Object.assign(over[1] ?? {}, { wish: 'stopped' });
  Object.assign(over[2] ?? {}, { isMissed: true });
  const again = over.map(({ schedule }) => programmeOf(scheduleOf(schedule.id, 60, 90)));
  // The new programme has neither the attempts nor the wish of the old one. It is 'instant'
  // because it came from programmeOf and not from a list.
  expect(again.map(({ attempts, wish, isMissed }) => [attempts.length, wish, isMissed])).toEqual(
    Array(3).fill([0, 'instant', false]),
  );
});

test.each([
  ['recorded', 'the backend did not know yet of its first recording', 'open'],
  ['forgotten', 'the backend already knew of its first recording', 'closed'],
] as const)('a later airing that leaves the list is %s if %s', (what, _, row) => {
  const { schedule, attempts } = add(-9, 0, { ...saved, row, end: 'finished', endMs: noon });
  // The airing begins 61 minutes after noon, more than an hour ahead, so leaving the list would
  // normally make it forgotten. It is kept if the row of the first recording was still open when
  // this list came.
  noteList([scheduleOf(schedule.id, 61, 69)]);
  // Closing the rows before the second list shows that their state at the first one counts.
  for (const attempt of attempts) attempt.row = 'closed';
  noteList([]);
  const airing = findProgramme(schedule.id);
  const isKept = airing !== undefined && nextStep(airing, { ...idle, nowMs: noon + 61 * MIN }) === 'record';
  expect(isKept).toBe(what === 'recorded');
});

test('a programme without reception resumes at the next poll, and interrupts a viewer every ten minutes, or once if the device lacks its channel', () => {
  const programme = add(-20, 20, { ...saved, endedAtMs: noon - 60_000 });
  expect(resumesAtOnce(programme)).toBe(true);
  Object.assign(beginAttempt(programme), { row: 'closed', file: null, end: 'cutOff', endedAtMs: noon });
  expect(resumesAtOnce(programme)).toBe(false);
  expect(mayInterruptViewer(programme, noon)).toBe(true);
  programme.interruptedAtMs = noon;
  expect([9, 10].map((min) => mayInterruptViewer(programme, noon + min * MIN))).toEqual([false, true]);
  programme.warning = 'CHANNEL_UNAVAILABLE';
  // Ten minutes have passed, but with this warning the one interruption at noon was enough.
  expect(mayInterruptViewer(programme, noon + 10 * MIN)).toBe(false);
});
