/*
 * Builds films of which certain minutes are saved, and checks what newsOf reports as lost and for
 * which reason. A case of the table passes through three steps: film makes the programme,
 * obstaclesUntilNow works out what stood in its way up to the given minute, and newsOf judges the
 * programme with those obstacles stored in it. The minutes count from the start of the film, so 60
 * is its end and 62 the end of its padding. The last two tests look at how the obstacles
 * themselves add up.
 */
import { expect, test } from 'vitest';
import type { Facts } from '../../src/services/recording/losses.js';
import { alertFor, newsOf, obstaclesUntilNow } from '../../src/services/recording/losses.js';
import type { Attempt, Programme } from '../../src/services/recording/nextStep.js';
import { programmeOf } from '../../src/services/recording/programmes.js';
import { normalizeSchedule } from '../../src/services/recording/schedule.js';

const MIN = 60_000;
const eight = Date.parse('2026-03-14T20:00:00Z');
const at = (min: number) => eight + min * MIN;

type Part = [fromMin: number, toMin: number, change?: Partial<Attempt>];

/**
 * Gives each film an id of its own, because programmeOf can return the programme it already has
 * for an id, and one case would then change the programme of another.
 */
let count = 0;
/** Returns a film from 20:00 to 21:00 with two minutes of padding, of which these parts are saved. */
function film(parts: Part[], change: Partial<Programme> = {}): Programme {
  count += 1;
  const [start_time, end_time] = [at(0), at(60)].map((ms) => new Date(ms).toISOString());
  const padding = { start_padding_min: 2, end_padding_min: 2 };
  const programme = programmeOf(normalizeSchedule({ id: `film-${count}`, start_time, end_time, ...padding }));
  // Without a change, a part is a closed attempt that was cut off and is kept up to the minute at
  // which it ended. The change is spread last, so a case can turn it into a crashed one, with an
  // open row and no end.
  const attempts = parts.map(([fromMin, toMin, attempt]): Attempt => {
    const times = { begunAtMs: at(fromMin), endedAtMs: at(toMin), keptUntilMs: at(toMin), endMs: at(60) };
    const row = { recordingId: `r${fromMin}`, firstId: `r${fromMin}`, row: 'closed', failure: null } as const;
    return { ...row, ...times, hardCapAt: at(200), file: '/tv/film.ts', end: 'cutOff', ...attempt };
  });
  return Object.assign(programme, { wish: 'listed', knownSinceMs: at(-600), attempts }, change);
}

/**
 * By default the clock stands at minute 63, one minute after the end padding, and nothing explains
 * an absence. A case overrides just the facts it is about.
 */
const idle: Facts = {
  ...{
    nowMs: at(63),
    isActive: false,
    receivedUntilMs: null,
    isQuitting: false,
    signedOutSinceMs: null,
    isMoved: false,
    awakeMs: 60 * MIN,
    whyAway: () => null,
  },
};
const quit = { isQuitting: true };
const wasQuit = { problem: 'AGENT_SHUTDOWN' };
const noDrive = { problem: 'RECORDINGS_VOLUME_ABSENT' };
const noTuner = { problem: 'NO_TUNER_AVAILABLE', waiting: { sinceMs: 0, isTold: true } };
const crashed: Partial<Attempt> = { end: null, endedAtMs: null, keptUntilMs: null, row: 'open' };
const isTold = { toldLoss: { kind: 'noTuner', id: 'film' } } as const;
const leftToAnother = { byAnother: [{ fromMs: at(-2), toMs: null }] };
const off = { whyAway: () => 'AGENT_NOT_RUNNING' };

test.each<[string, Programme, number, Partial<Facts>, string]>([
  ['was cut off, and can go on', film([[-2, 20]], { problem: 'FFMPEG_EXIT' }), 21, {}, 'asBefore'],
  [
    'is whole in two files',
    film([
      [-2, 20],
      [20.1, 62],
    ]),
    63,
    {},
    'nothing',
  ],
  ['lacks only padding', film([[0.5, 59.7]]), 63, {}, 'nothing'],
  [
    'lacks the time of a sleep',
    film([
      [-2, 20],
      [35, 62],
    ]),
    63,
    { whyAway: () => 'MACHINE_ASLEEP' },
    'cutShort 45/60 MACHINE_ASLEEP',
  ],
  ['broke off in its padding', film([[-2, 60.5]], wasQuit), 60.5, quit, 'nothing'],
  ['will begin after a quit', film([[-2, -1]], wasQuit), -1, quit, 'asBefore'],
  ['was cut off by a quit', film([[-2, 20]], wasQuit), 20, quit, 'cutShort 20/60 AGENT_SHUTDOWN'],
  ['has just lost its drive', film([[-2, 20]], noDrive), 20.5, {}, 'asBefore'],
  ['has no drive', film([[-2, 20]], noDrive), 21, {}, 'cutShort 20/60 RECORDINGS_VOLUME_ABSENT'],
  ['has had no drive so far', film([], noDrive), 1, {}, 'failed 0/60 RECORDINGS_VOLUME_ABSENT'],
  ['had no drive before a restart', film([], noDrive), 1, { awakeMs: 5000 }, 'asBefore'],
  ['seems to be over, but the clock may be ahead', film([]), 63, { awakeMs: 5000 }, 'asBefore'],
  ['has no tuner', film([], noTuner), 1, {}, 'noTuner 0/60 NO_TUNER_AVAILABLE'],
  ['is over, and lacks a tuner for its padding', film([], noTuner), 61, {}, 'asBefore'],
  [
    'found no free tuner, and whose channel the device lacks',
    film([], { problem: 'NO_TUNER_AVAILABLE', warning: 'CHANNEL_UNAVAILABLE' }),
    63,
    {},
    'missed 0/60 CHANNEL_UNAVAILABLE',
  ],
  [
    'has a tuner after all',
    film([[9, 10, crashed]], isTold),
    10,
    { isActive: true, receivedUntilMs: at(10) },
    'nothing',
  ],
  ['was recorded by a file that a crash left', film([[-2, 20, crashed]]), 63, {}, 'asBefore'],
  [
    'was stopped by the user',
    film([[-2, 20]], { wish: 'stopped', problem: 'STOPPED_EARLY' }),
    20,
    {},
    'cutShort 20/60 STOPPED_EARLY',
  ],
  [
    'received nothing more until its end',
    film([[-2, 20]], { problem: 'STOPPED_EARLY' }),
    63,
    {},
    'cutShort 20/60 undefined',
  ],
  [
    'received nothing more because the TV provider wanted a new sign-in',
    film([[-2, 20]], { problem: 'STOPPED_EARLY', warning: 'TVE_SIGN_IN_REQUIRED' }),
    63,
    {},
    'cutShort 20/60 TVE_SIGN_IN_REQUIRED',
  ],
  [
    'was stopped before it began',
    film([[-2, -1]], { wish: 'stopped', problem: 'STOPPED_EARLY' }),
    -1,
    {},
    'nothing',
  ],
  ['was cancelled', film([], { wish: 'unlisted' }), 63, {}, 'asBefore'],
  ['was recorded by another agent', film([], leftToAnother), 63, {}, 'nothing'],
  ['was on while the computer was off', film([]), 63, off, 'missed 0/60 AGENT_NOT_RUNNING'],
  ['was asked for while it was on', film([[30, 62]], { knownSinceMs: at(30) }), 63, {}, 'nothing'],
  [
    'began while the computer was off',
    film([[25, 62]], { knownSinceMs: at(25), unheardSinceMs: at(-30) }),
    63,
    off,
    'cutShort 35/60 AGENT_NOT_RUNNING',
  ],
])('what the household reads about a film that %s', (_, programme, min, facts, expected) => {
  const now = { ...idle, nowMs: at(min), ...facts };
  // The obstacles must be stored before newsOf runs, since it takes the reason for a loss from
  // them and not only from the current problem.
  programme.obstacles = obstaclesUntilNow(programme, now);
  const news = newsOf(programme, now);
  // A loss is written as its alert, the saved and expected minutes and the code. Padding does not
  // count: a part from -2 to 20 gives 20/60, and parts from -2 to 20 and from 35 to 62 give 20 +
  // 25 = 45/60.
  const read =
    typeof news === 'string'
      ? news
      : `${alertFor(news, programme)} ${news.savedSec / 60}/${news.expectedSec / 60} ${news.code}`;
  expect(read).toBe(expected);
});

test('names the reason that has cost the most', () => {
  const programme = film([[15, 50]], { problem: 'NO_TUNER_AVAILABLE' });
  // Each look replaces the obstacles with a list that builds on the look before, so the looks have
  // to run in the order of time.
  const look = (min: number, problem: string | null) => {
    programme.problem = problem;
    programme.obstacles = obstaclesUntilNow(programme, { ...idle, nowMs: at(min) });
  };
  for (const min of [1, 2, 14]) look(min, 'DEVICE_UNREACHABLE');
  look(51, 'FFMPEG_EXIT');
  look(63, 'NO_SIGNAL');
  // The device was the problem at the looks up to minute 14, which makes about 14 lost minutes,
  // against 1 for the ffmpeg exit (50 to 51) and 9 for the missing signal (51 to 60). So the
  // latest problem does not win.
  expect(newsOf(programme, idle)).toMatchObject({ savedSec: 35 * 60, code: 'DEVICE_UNREACHABLE' });
  expect(programme.obstacles).toHaveLength(3);
});

test('leaves lost time unexplained while a recording is being ended, because its outcome brings the reason', () => {
  // The attempt has an end but no keptUntilMs yet, so it is still open how much of it will be
  // kept.
  const ending: Partial<Attempt> = { keptUntilMs: null, row: 'open', end: 'finished' };
  const programme = film([[-2, 20, ending]]);
  // The result is not stored in the programme, so the second look starts from the same obstacles
  // as the first.
  const look = (min: number) => obstaclesUntilNow(programme, { ...idle, nowMs: at(min) });
  expect(look(62)).toEqual([]);
  programme.problem = 'RECORDINGS_VOLUME_ABSENT';
  expect(look(62.2)).toEqual([{ code: 'RECORDINGS_VOLUME_ABSENT', untilMs: at(62.2) }]);
});
