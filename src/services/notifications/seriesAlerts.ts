/** Notifies the user of series that are no longer recorded, and how to solve it. The backend reports the cause. */
import type { NotificationPayload } from './banner.js';
import { enabled, enqueue } from './notifier.js';
import { notifyState, saveNotifyState } from './notifyStore.js';
import { endsWithPunctuation, namedList, quoted } from './wording.js';

/** A series rule whose episodes are not recorded. */
export interface SeriesProblem {
  ruleId: string;
  title: string;
  /**
   * Selects the texts and is part of the latch key. A status that is not known here still gives a
   * general text.
   */
  status: string;
  /** The backend's sentence about the cause. */
  detail: string | null;
  /** When the rule last scheduled an episode. Null means never, and undefined that the backend does not say. */
  lastExpandedAt?: string | null;
  /**
   * Only `new_only` has an effect, and only on the advice for `no-upcoming-airings`.
   */
  seriesMode: string | null;
  channelNumber: string | null;
}

/**
 * Series latches share `state.latches` with other conditions, and this prefix tells them apart. It
 * is stored in the state file, so latches saved under another prefix would not be recognized.
 */
const KEY_PREFIX = 'series:';
const SERIES_REARM_MS = 7 * 24 * 3_600_000;
/**
 * Includes the first notification, so there is one reminder.
 */
const SERIES_MAX_NOTIFICATIONS = 2;

/** The shows with a problem, by latch key. Empty until the first heartbeat. */
let shows = new Map<string, Pick<SeriesProblem, 'title' | 'channelNumber'>>();

/**
 * Called on every heartbeat with all current problems. A rule that is not among them works again. The user is notified
 * of each problem at most twice, a week apart.
 */
export function syncSeriesProblems(problems: SeriesProblem[]): void {
  const state = notifyState();
  // Filled before the check of the category, so `seriesHoldLabel` can name the shows even when
  // these notifications are switched off.
  shows = new Map(problems.map((problem) => [latchKeyOf(problem), problem]));
  let recovered = false;
  // Removes the latch and the count of each problem that is gone. The status is part of the key,
  // so a rule that changes from `booking-failed` to `capture-failing` loses its old key and starts
  // again at zero. The prefix test protects the latches of other conditions.
  for (const record of [state.latches, state.seriesNotifyCount]) {
    for (const key of Object.keys(record).filter((key) => isSeriesLatch(key) && !shows.has(key))) {
      delete record[key];
      recovered = true;
    }
  }
  // Saved before the return below, so that a recovery is kept even if the category is switched
  // off.
  if (recovered) saveNotifyState();
  // No latch is set while the category is off. A problem that has none yet is therefore announced
  // after the user switches it on, if it still exists.
  if (!enabled('seriesProblem')) return;

  const now = Date.now();
  for (const problem of problems) {
    const key = latchKeyOf(problem);
    const announcedAt = state.latches[key];
    const count = state.seriesNotifyCount[key] ?? 0;
    // A problem without a latch is always announced. After a first notification on day 0, a
    // heartbeat on day 3 is skipped because a week has not passed. From day 7 the second one goes
    // out and the count becomes 2, which blocks all later ones until the problem disappears and
    // its key is removed.
    if (
      announcedAt !== undefined &&
      (count >= SERIES_MAX_NOTIFICATIONS || now - announcedAt < SERIES_REARM_MS)
    )
      continue;
    // Latch and count are stored before the notification is queued, so the next heartbeat finds
    // them and does not announce the problem again.
    state.latches[key] = now;
    state.seriesNotifyCount[key] = count + 1;
    saveNotifyState();
    const payload: NotificationPayload = {
      title: seriesProblemTitle(problem.status, problem.title),
      body: seriesProblemBody(problem),
      actions: ['dashboard', 'details'],
    };
    // `enqueue` gets no key, so the latch above is what prevents repeats.
    enqueue('seriesProblem', problem.title, payload, summarize);
  }
}

export function isSeriesLatch(key: string): boolean {
  return key.startsWith(KEY_PREFIX);
}

/** Returns the description of a series problem. */
export function seriesHoldLabel(key: string): string {
  // Finds nothing before the first heartbeat after a start, although the latch may have been
  // loaded from the file. The label then speaks of "A series" and "a channel".
  const show = shows.get(key);
  const series = show === undefined ? 'A series' : quoted(show.title);
  const channel = show?.channelNumber ? `channel ${show.channelNumber}` : 'a channel';
  // Takes the status from behind the last colon, so a rule id may contain colons:
  // `series:a:b:booking-failed` gives `booking-failed`. A status must not contain one.
  switch (key.slice(key.lastIndexOf(':') + 1)) {
    case 'channel-missing':
      return `${series} records ${channel}, which isn’t in your lineup — edit or delete the rule on the dashboard`;
    case 'all-conflicted':
      return `${series} keeps losing the tuner to another recording`;
    case 'no-upcoming-airings':
      return `${series} has nothing upcoming in the guide`;
    case 'booking-failed':
      return `${series} couldn’t be scheduled`;
    case 'capture-failing':
      return `${series} is scheduling episodes but nothing is saving`;
    default:
      return `${series} needs a look on the dashboard`;
  }
}

export function seriesProblemTitle(status: string, title: string): string {
  switch (status) {
    case 'all-conflicted':
      return `${quoted(title)} can’t get a tuner`;
    case 'channel-missing':
      return `KORVA can’t find the channel for ${quoted(title)}`;
    case 'no-upcoming-airings':
      return `Nothing is scheduled for ${quoted(title)}`;
    case 'booking-failed':
      return `KORVA couldn’t schedule ${quoted(title)}`;
    case 'capture-failing':
      return `Nothing is saving from ${quoted(title)}`;
    default:
      return `${quoted(title)} needs a look`;
  }
}

/** Returns the text with the advice first, because desktops cut off long texts. The cause and further advice follow. */
export function seriesProblemBody(problem: SeriesProblem): string {
  const since = sinceClause(problem.lastExpandedAt);
  const channel = problem.channelNumber;
  // Joins advice, cause and further advice. The backend's sentence replaces the built-in cause
  // unless it is null or empty. `since` brings its own leading space, so an empty one leaves no
  // gap.
  const advise = (lead: string, cause: string, rest: string) =>
    `${lead} ${problem.detail || cause}${since} ${rest}`;
  switch (problem.status) {
    case 'no-upcoming-airings':
      if (problem.seriesMode === 'new_only') {
        return advise(
          'Open the KORVA dashboard and switch this series from New episodes only to All episodes, to record repeats too.',
          'No new episodes of this series are in the current TV guide.',
          'Some channels never mark new episodes, and on those it is the only setting that records anything.',
        );
      }
      return advise(
        "Look for the show in the guide. If it isn't listed, leave this series alone — it records again by itself if it returns.",
        'Nothing in the current TV guide matches this series.',
        "If it moved channel or was renamed, delete this series and add it again from there. If it's listed where you expect, the fault is ours and re-creating it will not help.",
      );
    case 'all-conflicted':
      return advise(
        "If the clash is with a one-time recording, cancel it. If it's with another series, pause that series instead.",
        'Every upcoming episode clashes with another recording.',
        "Cancelling one episode of a series won't hold — the next check books it again within 15 minutes. One-time recordings are under One-Time & Series Recordings in the dashboard.",
      );
    case 'capture-failing':
      return advise(
        `Try watching ${channel ? `channel ${channel}` : 'its channel'} live in KORVA. If it doesn’t play, your antenna isn’t receiving it and nothing can record.`,
        'Recent episodes of this series all failed to record.',
        'Episodes are still being scheduled, so this is not a problem with the series itself. If the channel does play live, the fault is ours — please report it, and record the next episodes by hand meanwhile.',
      );
    case 'booking-failed':
      return advise(
        "This one's on us — nothing for you to fix. Open the KORVA dashboard and record the next episodes by hand.",
        "The guide has this series, but KORVA couldn't set it to record.",
        "Re-creating the series won't help. KORVA keeps retrying on its own, and won't double up on anything you record by hand.",
      );
    case 'channel-missing':
      // Does not use `advise`, so the backend's detail is left out here. The clause about the last
      // scheduled episode comes after the first advice, as in the other texts.
      return `${channel ? `Channel ${channel} wasn't` : "Its channel wasn't"} in the channel list your HDHomeRun last reported. Open the KORVA dashboard for what to do.${since} The guide lists every channel in your area, not just the ones you get, so most often this is a channel your antenna can't receive. Open the HDHomeRun app and check its channel list. If the channel is there, quit KORVA and open it again — KORVA only reads that list when it starts up. If the channel isn't there, your antenna isn't receiving it. Try moving the antenna, then scan for channels again in the HDHomeRun app and reopen KORVA. If you still can't get it, delete this series — episodes you have already recorded are kept. If the show also airs on a channel you do receive, set it up again from there.`;
    default:
      return `Open the KORVA dashboard, where this series will say what the problem is.${since}`;
  }
}

/**
 * Undefined gives no clause because nothing is known, while null states that no episode was ever
 * scheduled. Every text that is returned starts with a space, for joining to the sentence before
 * it.
 */
function sinceClause(lastExpandedAt: string | null | undefined): string {
  if (lastExpandedAt === undefined) return '';
  if (lastExpandedAt === null) return ' Nothing has ever been set to record from this series.';
  const date = new Date(lastExpandedAt);
  // A text that is not a date would otherwise appear as "Invalid Date" in the message.
  if (Number.isNaN(date.getTime())) return '';
  // Undefined selects the default locale of the runtime. The day is in local time and has no year.
  const day = date.toLocaleDateString(undefined, { month: 'short', day: 'numeric' });
  return ` Nothing has been added to your schedule since ${day}.`;
}

function summarize(titles: string[]): NotificationPayload {
  const named = namedList(titles);
  // A full stop is added only if the list does not already end with punctuation, for example from
  // a title that is a question.
  return {
    title: `${titles.length} series need attention`,
    body: `Open the KORVA dashboard to see what to do about each one. ${named}${endsWithPunctuation(named) ? '' : '.'}`,
    actions: ['dashboard', 'details'],
  };
}

/**
 * Rule `r1` with status `booking-failed` gives `series:r1:booking-failed`. `isSeriesLatch` depends
 * on the start of this format and `seriesHoldLabel` on its end.
 */
function latchKeyOf({ ruleId, status }: SeriesProblem): string {
  return `${KEY_PREFIX}${ruleId}:${status}`;
}
