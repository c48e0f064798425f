/** Finds the intros and credits of all episodes in the library, and reports them to the backend. */
import { getApiClient } from '../../session/api.js';
import { failedStatus, failureMessage } from '../../session/http.js';
import { isSafeMediaId } from '../../util/mediaId.js';
import { errorText } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { assertPathUnderEnabledFolder } from '../library/libraryFolders.js';
import type { LibraryItemRow } from '../library/libraryItems.js';
import { resolveItemSourcePath } from '../library/libraryMaps.js';
import { waitUntilIdle } from './houseBusy.js';
import { listAllItems, recordingFile } from './listedItems.js';
import type { TimeSpan } from './markers.js';
import { toMarker } from './markers.js';
import type { EpisodeFingerprints, SegmentVerdict } from './segmentDecision.js';
import { decideSegments } from './segmentDecision.js';
import { fingerprintsFor } from './segmentDetector/fingerprints.js';
import { groupEpisodes, pickSiblings } from './segmentDetector/siblings.js';

/**
 * A null result excludes the item: as a target it gets no verdict, and as a sibling it is left out
 * of the comparison.
 */
type LoadEpisode = (item: LibraryItemRow) => Promise<EpisodeFingerprints | null>;

/** Increase it when the rule changes, so that all episodes are analysed again. */
const SEGMENT_RULE_VERSION = 1;
/**
 * The limit counts verdicts, also those whose report fails. An episode without a verdict does not
 * use it up.
 */
const SWEEP_ITEM_CAP = 40;
const FIRST_SWEEP_MS = 6 * 60_000;
const SWEEP_INTERVAL_MS = 6 * 3_600_000;
const NUDGE_DELAY_MS = 2 * 60_000;

const sweeps = createRepeatedTask(sweepSegments, {
  everyMs: SWEEP_INTERVAL_MS,
  firstAfterMs: FIRST_SWEEP_MS,
  failure: '[segmentDetector] sweep failed',
});
let nudge: NodeJS.Timeout | null = null;

export function startSegmentDetection(): void {
  sweeps.start();
}

export function stopSegmentDetection(): void {
  sweeps.stop();
  // A nudge that is still waiting would otherwise start a sweep after the stop.
  if (nudge) clearTimeout(nudge);
  nudge = null;
}

/** Starts a sweep soon: an episode that can be compared now has been added. */
export function nudgeSegmentDetection(): void {
  // Nudges that arrive while one is waiting are merged into it, so ten new episodes within two
  // minutes lead to one sweep. The wait is counted from the first of them.
  if (!sweeps.isStarted() || nudge !== null) return;
  nudge = setTimeout(() => {
    // Cleared before the sweep starts, so that an episode added during the sweep can schedule
    // another one.
    nudge = null;
    void sweeps.run();
  }, NUDGE_DELAY_MS).unref();
}

/** Analyses up to 40 episodes. */
export async function sweepSegments(): Promise<void> {
  const items = await listItems();
  if (items !== null) await analyseSeries(groupEpisodes(items));
}

/**
 * Gathers the whole list first, because the nearest siblings can only be picked from a complete
 * group. When the listing fails halfway, the items read so far are dropped and null ends the
 * sweep.
 */
async function listItems(): Promise<LibraryItemRow[] | null> {
  const items: LibraryItemRow[] = [];
  try {
    for await (const item of listAllItems()) items.push(item);
    return items;
  } catch (error) {
    if (failedStatus(error) !== 404) console.warn(`[segmentDetector] list failed: ${failureMessage(error)}`);
    return null;
  }
}

async function analyseSeries(groups: readonly LibraryItemRow[][]): Promise<void> {
  const load = createLoader();
  const counts = { analysed: 0, intros: 0, credits: 0 };
  // Only the targets are filtered. Each keeps its full group, so episodes that are already
  // analysed or still wait for their commercial breaks can serve as siblings.
  const due = groups.flatMap((group) => group.filter(isDue).map((target) => ({ target, group })));
  for (const { target, group } of due) {
    if (counts.analysed === SWEEP_ITEM_CAP) break;
    const verdict = await analyse(target, group, load);
    if (verdict === null) continue;
    counts.analysed += 1;
    const outcome = await report(target.id, verdict);
    // A 404 ends the whole sweep, without the summary, whereas after another failure the next
    // episode gets its turn.
    if (outcome === 'unavailable') return;
    if (outcome === 'failed') continue;
    if (verdict.intro) counts.intros += 1;
    if (verdict.credits) counts.credits += 1;
  }
  const { analysed, intros, credits } = counts;
  console.log(
    `[segmentDetector] sweep: ${analysed} analysed, ${intros} intro(s), ${credits} credits, rule v${SEGMENT_RULE_VERSION}`,
  );
}

/** An episode has to wait for its commercial breaks, because commercials are repeated in other episodes, too. */
function isDue({ segment_rule_version, skip_markers }: LibraryItemRow): boolean {
  // An empty list of markers is true as well, so an episode without commercials is due. Only a
  // missing or null list makes it wait.
  return segment_rule_version !== SEGMENT_RULE_VERSION && Boolean(skip_markers);
}

/** Returns null when there is nothing to compare the episode with. */
async function analyse(
  target: LibraryItemRow,
  group: readonly LibraryItemRow[],
  load: LoadEpisode,
): Promise<SegmentVerdict | null> {
  const episode = await load(target);
  if (episode === null) return null;
  const siblings: EpisodeFingerprints[] = [];
  // A sibling that cannot be loaded is not replaced by the next nearest one. If none is left,
  // `decideSegments` gets an empty list and returns null.
  for (const item of pickSiblings(target, group)) {
    const sibling = await load(item);
    if (sibling) siblings.push(sibling);
  }
  return decideSegments(episode, siblings);
}

async function report(id: string, verdict: SegmentVerdict): Promise<'stored' | 'failed' | 'unavailable'> {
  const { intro, credits, introSupport, compared } = verdict;
  // Stays empty when neither was found. It is posted even then, together with the rule version.
  const markers = [
    ...(intro ? [toMarker(intro, 'intro')] : []),
    ...(credits ? [toMarker(credits, 'credits')] : []),
  ];
  try {
    const body = { markers, rule_version: SEGMENT_RULE_VERSION };
    await getApiClient().post(`/api/library/items/${encodeURIComponent(id)}/segment-markers`, body);
  } catch (error) {
    const status = failedStatus(error);
    if (status === 404) return 'unavailable';
    console.warn(`[segmentDetector] POST failed for ${id}: ${status ?? ''} ${failureMessage(error)}`);
    return 'failed';
  }
  const text = (span: TimeSpan | null) => (span ? `${span.start}-${span.end}s` : 'none');
  console.log(
    `[segmentDetector] item ${id}: intro ${text(intro)} (${introSupport} sibling(s)), credits ${text(credits)} vs ${compared} sibling(s)`,
  );
  return 'stored';
}

/** Returns a function that loads each episode once. It returns null for an item whose sound cannot be read. */
function createLoader(): LoadEpisode {
  const loaded = new Map<string, Promise<EpisodeFingerprints | null>>();
  return (item) => {
    // The map holds promises, so an episode that is a target and also a sibling of others is read
    // once per sweep. The catch is part of the stored promise: a failure is logged once and stays
    // null until the next sweep.
    const episode =
      loaded.get(item.id) ??
      loadEpisode(item).catch((error: unknown) => {
        console.warn(`[segmentDetector] fingerprint failed for ${item.id}: ${errorText(error)}`);
        return null;
      });
    loaded.set(item.id, episode);
    return episode;
  };
}

async function loadEpisode(item: LibraryItemRow): Promise<EpisodeFingerprints | null> {
  const { id, duration_seconds, skip_markers } = item;
  // The id becomes part of a cache file name later, so it is checked first. Without a duration,
  // the windows cannot be placed.
  if (!isSafeMediaId(id) || !duration_seconds) return null;
  const file = (await recordingFile(item)) ?? (await libraryFile(id));
  if (file === null) return null;
  await waitUntilIdle();
  // A marker without a kind counts as a commercial. `isDue` tests targets only, so a sibling can
  // arrive here without markers and then gets an empty list.
  const commercials = (skip_markers ?? [])
    .filter(({ kind = 'commercial' }) => kind === 'commercial')
    .map(({ start_sec, end_sec }) => ({ start: start_sec, end: end_sec }));
  return {
    id,
    durationSec: duration_seconds,
    commercials,
    ...(await fingerprintsFor(id, file, duration_seconds)),
  };
}

async function libraryFile(id: string): Promise<string | null> {
  const path = await resolveItemSourcePath(id);
  return path === null ? null : assertPathUnderEnabledFolder(path);
}
