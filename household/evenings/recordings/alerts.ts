/** Compares what the household was told on an evening with what has happened. */
import { BEGIN_MS, MIN } from '../evening.js';
import type { Home, Obstacle } from '../home/home.js';
import type { Complain, Result } from './results.js';
import { timeOf } from './results.js';

/** A shorter loss need not be told. */
const SHORTEST_LOSS_MS = MIN;
/** How far the agent may be off with each of its numbers. It rounds them to minutes. */
const TOLERANCE_MS = 40_000;
/** An alert may be shown so late, because several of them are shown as one. */
const BURST_MS = 15_000;

/** The alerts about a loss. */
const LOSS = /^(KORVA missed|Recording failed|Recording cut short|Couldn’t record)/;
/** These are told although the rest may still be recorded, because the household can do something about them. So is a quit. */
const TOLD_AT_ONCE = /tuner was busy|drive/;
/** What must have happened when the household is told one of these reasons. */
const CAUSES: [RegExp, Obstacle['what'][]][] = [
  [/stopped broadcasting|no picture/, ['noSignal', 'refuse', 'webOff', 'restartStream']],
  [/couldn’t reach your HDHomeRun/, ['boxOff', 'mute']],
  [/out of space/, ['fillDrive', 'lowSpace']],
  [/drive wasn’t connected/, ['pullDrive', 'silentDrive']],
  [/was asleep/, ['asleep']],
  [/wasn’t running|was closed/, ['agent off']],
  [/was signed out/, ['signOut', 'backend']],
];

/** The household reads one true sentence about each loss, and none when there is no loss. */
export function checkAlerts(home: Home, result: Result, complain: Complain): void {
  const { programme, fromMs, files, savedMs, lostMs, ownLostMs, byAnother, unnoticedMs } = result;
  const { title, endMs, askedMs, heardMs, sentMs, cancelledMs, isChanged, unwantedMs, account } = programme;
  if (home.agent === null || account !== home.signedInAs) return; // nobody can read anything
  const isAboutLoss = (one: { title: string; atMs: number }) =>
    LOSS.test(one.title) && one.title.includes(`“${title}”`) && one.atMs >= askedMs;
  const alerts = home.agent.getInbox().filter(isAboutLoss);
  const banners = home.banners.filter(isAboutLoss);
  const isUnwanted = cancelledMs !== null || unwantedMs !== null;

  if (alerts.length > 1 && !isChanged) complain('two alerts', alerts.map((one) => one.title).join());
  for (const { title: head, body } of alerts) {
    const text = `${head}: ${body}`;
    const causes = CAUSES.find(([pattern]) => pattern.test(body))?.[1];
    if (causes && !home.obstacles.some((one) => causes.includes(one.what) && isNear(one, result)))
      complain('false reason', text);
    if (isUnwanted || isChanged) continue;
    if (lostMs < SHORTEST_LOSS_MS - TOLERANCE_MS) complain('false alarm', text);
    else if (!head.startsWith('Recording cut short')) {
      if (savedMs > MIN) complain('told that nothing is saved', `${text} ${savedMs / MIN} min are`);
    } else if (byAnother.length === 0) {
      const [, saved, all] = /^Saved (.*?)(?: of (.*?))?\. /.exec(body) ?? [];
      const slackMs = MIN / 2 + TOLERANCE_MS + unnoticedMs;
      const isWrong = (said: string | undefined, least: number, most: number) =>
        durationIn(said) < least - slackMs || durationIn(said) > most + slackMs;
      if (isWrong(saved, savedMs, savedMs) || isWrong(all, savedMs + ownLostMs, endMs - fromMs))
        complain('wrong numbers', `${text} In truth ${savedMs / MIN} of ${(endMs - fromMs) / MIN} min`);
    }
  }
  // A list without all that has begun does not say whether a programme was cancelled while the agent was off.
  const isDoubtful =
    home.backend.leavesOut === 'begun' &&
    home.obstacles.some((one) => one.what === 'agent off' && one.fromMs < endMs && one.toMs > endMs);
  const isKnown = heardMs !== null && sentMs !== null && heardMs < endMs - MIN && !isDoubtful;
  const isLost = ownLostMs > SHORTEST_LOSS_MS + TOLERANCE_MS + unnoticedMs;
  if (isLost && isKnown && !isUnwanted && alerts.length === 0 && byAnother.length === 0)
    complain('untold', `${ownLostMs / MIN} of ${(endMs - fromMs) / MIN} min, ${files.length} files`);

  for (const [index, { title: head, body, atMs }] of banners.entries()) {
    if (isChanged) break;
    const next = files.find((file) => file.fromMs > atMs - BURST_MS);
    const isRestSaved = next !== undefined && Math.min(next.toMs, endMs) - next.fromMs > MIN;
    const isQuit = home.obstacles.some(
      ({ what, fromMs }) => what === 'quit' && Math.abs(fromMs - atMs) < BURST_MS,
    );
    if (isRestSaved && !isQuit && !TOLD_AT_ONCE.test(body))
      complain('told too early', `${timeOf(atMs)} ${head}: ${body}`);
    const before = banners[index - 1];
    const isNews = before === undefined || files.some((one) => one.toMs > before.atMs && one.fromMs < atMs);
    if (!isNews || before?.title === head) complain('told twice', `${timeOf(atMs)} ${head}: ${body}`);
  }
}

/** Alerts about a condition, such as a sign-out, come and go with it. */
export function checkConditions(home: Home, complain: Complain): void {
  for (const { title, latchKey, readAtMs } of home.agent?.getInbox() ?? [])
    if (latchKey !== undefined && readAtMs === null) complain('told of what is over', title);
  const untold = home.obstacles.find(
    ({ what, fromMs, toMs }) =>
      what === 'signOut' &&
      fromMs > BEGIN_MS + MIN &&
      toMs - fromMs > 2 * MIN &&
      !home.banners.some(
        ({ title, atMs }) => title.startsWith('Sign in to KORVA') && fromMs <= atMs && atMs <= toMs,
      ),
  );
  if (untold !== undefined) complain('untold sign-out', timeOf(untold.fromMs));
}

/** Returns true when an obstacle can have cost a part of the programme. */
function isNear({ fromMs, toMs }: Obstacle, { programme }: Result): boolean {
  return fromMs < programme.latestMs && toMs > programme.earliestMs - 10 * MIN;
}

/** Reads a duration such as "1 hr 31 min" or "45 sec". */
function durationIn(text = ''): number {
  const part = (unit: string) => Number(new RegExp(`(\\d+) ${unit}`).exec(text)?.[1] ?? 0);
  return part('hr') * 60 * MIN + part('min') * MIN + part('sec') * 1000;
}
