/** Compares what the household was told on an evening with what has happened. */
import { BEGIN_MS, MIN } from '../evening.js';
import type { Home } from '../home/home.js';
import type { Complain, Result, Span } from './results.js';
import { busyTuners, covered, isChangedLate, RECOVERY_MS, timeOf } from './results.js';

/** An entry of the inbox, or what was shown on the screen. */
interface Alert {
  title: string;
  body: string;
  atMs: number;
}

/** The agent need not tell the household about a shorter loss. */
const SHORTEST_LOSS_MS = MIN;
/** How far the agent may be off with each of its numbers. It rounds them to minutes. */
const TOLERANCE_MS = 40_000;
/** An alert may be shown so late, because several of them are shown as one. */
const BURST_MS = 15_000;

/** How often the agent notes that it is running. After a power cut, it doesn't know the time more exactly. */
const JOURNAL_MS = 30_000;
/** What may get lost unheard when the tuner box passes from one agent of the household to the other. */
const HAND_OVER_MS = 6 * MIN;

/** The alerts about a loss. */
const LOSS = /^(KORVA missed|Recording failed|Recording cut short|Couldn’t record)/;
/**
 * These are told although the rest may still be recorded, like a lack of tuners. The household can do something about them, or
 * nobody knows when the agent runs again. After a stop, nobody knows that the household will ask for the recording again.
 */
const TOLD_AT_ONCE = ['pullDrive', 'silentDrive', 'fillDrive', 'lowSpace', 'quit', 'cancel'];
/** What must have happened when the household is told one of these reasons. */
const CAUSES: [RegExp, string[]][] = [
  [/stopped broadcasting|no picture/, ['noSignal', 'refuse', 'webOff', 'restartStream']],
  [/couldn’t reach your HDHomeRun/, ['boxOff', 'mute']],
  [/out of space/, ['fillDrive', 'lowSpace']],
  [/drive wasn’t connected/, ['pullDrive', 'silentDrive']],
  [/was asleep/, ['asleep']],
  [/wasn’t running|was closed/, ['agent off']],
  [/was signed out/, ['signOut', 'backend']],
  [/was stopped before/, ['cancel']],
];
/** What can interrupt a recording. All other reasons are false when none of it has happened. */
const INTERRUPTIONS = [...CAUSES.flatMap(([, causes]) => causes), 'crash', 'anotherRecorder', 'wrongClock'];

/** What must have happened when the household is warned before a programme. Tuners can also be busy. */
const WARNINGS: Record<string, string[]> = {
  NO_TUNER_AVAILABLE: ['boxOff', 'mute'],
  DEVICE_UNREACHABLE: ['boxOff', 'mute'],
  RECORDINGS_VOLUME_ABSENT: ['pullDrive', 'silentDrive'],
  INSUFFICIENT_DISK_SPACE: ['fillDrive', 'lowSpace'],
};

/** What must have happened when the household is told of a condition, such as a lost connection. */
const CONDITIONS: [RegExp, string[]][] = [
  [/^KORVA can’t find your HDHomeRun/, ['boxOff', 'mute']],
  [/^KORVA lost its connection/, ['backend']],
  [/^KORVA’s recording folder/, ['pullDrive', 'silentDrive']],
  [/^Almost out of space/, ['fillDrive', 'lowSpace']],
  [/^Sign in to KORVA/, ['signOut', 'backend']], // the backend may refuse the session
];

/** The household reads one true sentence about each loss, and none when there is no loss. */
export function checkAlerts(home: Home, result: Result, complain: Complain): void {
  const { programme, fromMs, files, ownLostMs, unnoticedMs } = result;
  const { title, startMs, endMs, askedMs, heardMs, sentMs, cancelledMs, unwantedMs, account } = programme;
  if (home.agent === null || account !== home.signedInAs) return; // nobody can read anything
  const isLate = isChangedLate(programme);
  const isAboutLoss = (one: Alert) =>
    LOSS.test(one.title) && one.title.includes(`“${title}”`) && one.atMs >= askedMs;
  const alerts = home.agent.getInbox().filter(isAboutLoss);
  for (const alert of alerts) checkReason(home, result, alert, complain);
  if (!isLate) checkBanners(home, result, home.banners.filter(isAboutLoss), complain);
  if (!isLate && alerts.length > 1) complain('two alerts', alerts.map((one) => one.title).join());

  const isCancelled = cancelledMs !== null && unwantedMs !== null && unwantedMs < startMs && !isLate;
  if (isCancelled && home.banners.some((one) => isAboutLoss(one) && one.atMs > unwantedMs + BURST_MS))
    complain('told of a cancelled programme', timeOf(unwantedMs));
  if (cancelledMs !== null || unwantedMs !== null) return;
  if (!isLate) for (const alert of alerts) checkNumbers(result, alert, complain);
  // If the agent was off until the end, and its programme has left the list, it may have been cancelled or recorded elsewhere. In the
  // first minute after a start, the agent tells of nothing.
  const wasAway =
    home.had(endMs, endMs + 1.5 * MIN, 'agent off') ||
    (home.had(endMs, endMs, 'asleep') && home.had(endMs, programme.latestMs + 2 * MIN, 'agent off'));
  const isDoubtful = files.length === 0 && wasAway && !home.backend.lists(programme);
  const isKnown = heardMs !== null && sentMs !== null && heardMs < endMs - MIN && !isDoubtful;
  const handOverMs = home.had(startMs, endMs, 'anotherRecorder') ? HAND_OVER_MS : 0;
  const isLost = ownLostMs > 2 * SHORTEST_LOSS_MS + unnoticedMs + handOverMs;
  if (isLost && isKnown && alerts.length === 0)
    complain('untold', `${ownLostMs / MIN} of ${(endMs - fromMs) / MIN} min, ${files.length} files`);
}

/** The reason that the household reads has cost a part of what is missing. */
function checkReason(home: Home, result: Result, alert: Alert, complain: Complain): void {
  const { programme, supposedFromMs, files } = result;
  const isLate = isChangedLate(programme);
  const causes = CAUSES.find(([pattern]) => pattern.test(alert.body))?.[1] ?? INTERRUPTIONS;
  if (causes === INTERRUPTIONS && isLate) return; // the guide may have moved it to a time that had begun
  const fromMs = isLate ? programme.earliestMs : supposedFromMs;
  const toMs = isLate ? programme.latestMs : programme.endMs;
  const troubles = /every tuner was/i.test(alert.body)
    ? timesWithoutTuner(home, fromMs, toMs)
    : home.obstacles.filter(({ what }) => causes.includes(what));
  // After a stop, which the agent may hear late, nothing more is recorded.
  const lastsMs = causes.includes('cancel') ? Number.POSITIVE_INFINITY : RECOVERY_MS;
  const explained = troubles.map((one) => ({ fromMs: one.fromMs - JOURNAL_MS, toMs: one.toMs + lastsMs }));
  if (covered([...files, ...explained], fromMs, toMs) === covered(files, fromMs, toMs))
    complain('false reason', textOf(alert));
}

function timesWithoutTuner(home: Home, fromMs: number, toMs: number): Span[] {
  const looks = Array.from(
    { length: Math.ceil((toMs - fromMs) / BURST_MS) },
    (_, at) => fromMs + at * BURST_MS,
  );
  return looks.filter((ms) => !hadFreeTuner(home, ms)).map((ms) => ({ fromMs: ms, toMs: ms + BURST_MS }));
}

function checkNumbers(result: Result, alert: Alert, complain: Complain): void {
  const { programme, fromMs, supposedFromMs, savedMs, lostMs, ownLostMs, byAnother, unnoticedMs } = result;
  const { endMs } = programme;
  const truth = `${textOf(alert)} In truth ${savedMs / MIN} of ${(endMs - fromMs) / MIN} min`;
  const isLoss = lostMs + fromMs - supposedFromMs > SHORTEST_LOSS_MS - TOLERANCE_MS;
  const isPart = alert.title.startsWith('Recording cut short');
  if (!isLoss) complain('false alarm', truth);
  else if (!isPart && savedMs > MIN) complain('told that nothing is saved', truth);
  if (!isLoss || !isPart || byAnother.length > 0) return;
  const [, saved, all] = /^Saved (.*?)(?: of (.*?))?\. /.exec(alert.body) ?? [];
  const slackMs = MIN / 2 + TOLERANCE_MS + unnoticedMs;
  const isWrong = (said: string | undefined, least: number, most: number) =>
    durationIn(said) < least - slackMs || durationIn(said) > most + slackMs;
  const isAllWrong = isWrong(all, savedMs + ownLostMs, endMs - supposedFromMs);
  if (isWrong(saved, savedMs, savedMs) || isAllWrong) complain('wrong numbers', truth);
}

/** What was shown was true at that time, and was not shown again without news. */
function checkBanners(home: Home, result: Result, banners: Alert[], complain: Complain): void {
  const { programme, files } = result;
  for (const [index, banner] of banners.entries()) {
    const { title, atMs } = banner;
    const next = files.find(({ fromMs }) => fromMs > atMs - BURST_MS);
    const isRestSaved = next !== undefined && Math.min(next.toMs, programme.endMs) - next.fromMs > MIN;
    // The alert may have waited while the computer slept.
    const sleep = home.obstacles.find(
      ({ what, toMs }) => what === 'asleep' && toMs <= atMs && toMs > atMs - BURST_MS,
    );
    const decidedMs = sleep?.fromMs ?? atMs;
    if (
      isRestSaved &&
      hadFreeTuner(home, decidedMs) &&
      !home.had(decidedMs - RECOVERY_MS, atMs, ...TOLD_AT_ONCE)
    )
      complain('told too early', `${timeOf(atMs)} ${textOf(banner)}`);
    const before = banners[index - 1];
    // A drive that was silent can turn out to have nothing of what was said to be saved.
    const isWorse =
      before?.title.startsWith('Recording cut short') && !title.startsWith('Recording cut short');
    const isNews =
      before === undefined || isWorse || files.some((one) => one.toMs > before.atMs && one.fromMs < atMs);
    // A correction of the numbers shows no second banner. But a recording can fail again.
    const isCorrection = before?.title === title && title.startsWith('Recording cut short');
    if (!isNews || isCorrection) complain('told twice', `${timeOf(atMs)} ${textOf(banner)}`);
  }
}

/** Before a programme, the household is only warned of a lack of tuners when that is so. */
export function checkWarnings(home: Home, complain: Complain): void {
  for (const { title, code, atMs } of home.backend.warnings) {
    const causes = WARNINGS[String(code)];
    const isTrue = causes === undefined || home.had(atMs - 2 * MIN, atMs, ...causes);
    if (!isTrue && !(code === 'NO_TUNER_AVAILABLE' && !hadFreeTuner(home, atMs)))
      complain('warned for nothing', `${title} at ${timeOf(atMs)}: ${code}`);
  }
}

/** Alerts about a condition, such as a sign-out, come and go with it. */
export function checkConditions(home: Home, complain: Complain): void {
  const inbox = home.agent?.getInbox() ?? [];
  for (const { title, latchKey, readAtMs } of inbox)
    if (latchKey !== undefined && readAtMs === null) complain('told of what is over', title);
  for (const { title, atMs } of home.banners) {
    const causes = CONDITIONS.find(([pattern]) => pattern.test(title))?.[1];
    if (causes && !home.had(atMs - 2 * MIN, atMs, ...causes))
      complain('false condition', `${timeOf(atMs)} ${title}`);
  }
  // After many alerts in an hour, the next ones only go to the inbox.
  const told = [...home.banners, ...inbox.filter(({ delivery }) => delivery === 'rateLimited')];
  const untold = home.obstacles.find(
    ({ what, fromMs, toMs }) =>
      what === 'signOut' &&
      fromMs > BEGIN_MS + MIN &&
      toMs - fromMs > 2 * MIN &&
      !told.some(({ title, atMs }) => title.startsWith('Sign in to KORVA') && fromMs <= atMs && atMs <= toMs),
  );
  if (untold !== undefined) complain('untold sign-out', timeOf(untold.fromMs));
}

/**
 * Returns true when a recording could have got a tuner at this time and for 45 s before. A tuner that has just become free may
 * belong to another recording, which first waits for a silent backend.
 */
function hadFreeTuner(home: Home, ms: number): boolean {
  return [0, 1, 2, 3].every((bursts) => busyTuners(home, ms - bursts * BURST_MS) < home.tuners);
}

const textOf = ({ title, body }: Alert) => `${title}: ${body}`;

/** Reads a duration such as "1 hr 31 min" or "45 sec". */
function durationIn(text = ''): number {
  const part = (unit: string) => Number(new RegExp(`(\\d+) ${unit}`).exec(text)?.[1] ?? 0);
  return part('hr') * 60 * MIN + part('min') * MIN + part('sec') * 1000;
}
