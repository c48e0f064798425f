/** Finds the commercial breaks of all recordings, one recording at a time, and reports them to the backend. */
import { join } from 'node:path';
import { getApiClient } from '../../session/api.js';
import { failedStatus, failureMessage } from '../../session/http.js';
import { shell } from '../../shell/index.js';
import { asRecord, errorText } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { createStateFile } from '../../util/stateFile.js';
import { setSkipDetection } from '../library/libraryImporter.js';
import type { LibraryItemRow } from '../library/libraryItems.js';
import { isCommercialDetectionOff } from '../recording/recordingOptions.js';
import { recordChannelLoudness } from '../tuners/channelLoudness.js';
import { warmFrame } from './episodeFrames.js';
import { waitUntilIdle } from './houseBusy.js';
import { noteItemMarkers } from './itemFacts.js';
import { listAllItems, recordingFile } from './listedItems.js';
import { AnalysisPreempted, analyzeFile } from './recordingAnalysis.js';
import { nudgeSegmentDetection } from './segmentDetector.js';

interface SkipJob {
  itemId: string;
  filePath: string;
  durationSec: number | null;
  channel: string | null;
}

/** Increase it when the rule for breaks changes, so that all recordings are analysed again. */
export const MARKER_RULE_VERSION = 3;

const BACKFILL_FIRST_RUN_MS = 300_000;
const BACKFILL_INTERVAL_MS = 21_600_000;
/** How many recordings with a verdict of an older rule are analysed again after one sweep. */
const BACKFILL_RESTALE_CAP = 25;

/** The waiting jobs. The first one is running, or will run when the house is quiet. */
const queue: SkipJob[] = [];
/** Looks for recordings without a current verdict, soon after the start and then every six hours. */
const backfill = createRepeatedTask(backfillSkipDetection, {
  everyMs: BACKFILL_INTERVAL_MS,
  firstAfterMs: BACKFILL_FIRST_RUN_MS,
  failure: '[commercialDetector] backfill failed',
});

/** By item id, the version of the rule whose verdict the backend has stored. */
const journal = createStateFile({
  path: () => join(shell().lifecycle.userDataDir, 'skip-rule-journal.json'),
  parse: (content) => new Map(Object.entries(asRecord(asRecord(content).items))),
  toText: (items) => JSON.stringify({ items: Object.fromEntries(items) }),
  onWriteError: (error) =>
    console.warn(`[commercialDetector] could not persist rule journal: ${errorText(error)}`),
});

setSkipDetection(enqueueSkipDetection);

export function startSkipDetectionBackfill(): void {
  backfill.start();
}

export function stopSkipDetectionBackfill(): void {
  backfill.stop();
}

/** Returns false when the item is in the queue already. */
export function enqueueSkipDetection(
  itemId: string,
  filePath: string,
  durationSec: number | null,
  channel: string | null,
): boolean {
  if (queue.some((job) => job.itemId === itemId)) return false;
  queue.push({ itemId, filePath, durationSec, channel });
  if (queue.length === 1) void drain();
  return true;
}

/** Queues the recordings that need an analysis. Returns how many. */
export async function backfillSkipDetection(): Promise<number> {
  const counts = { queued: 0, renewed: 0, missing: 0, off: 0 };
  try {
    for await (const item of listAllItems())
      if (item.is_recording && item.recording_id) await queueIfNeeded(item);
  } catch (error) {
    const status = failedStatus(error);
    if (status !== 404)
      console.warn(`[commercialDetector] backfill list failed: ${status ?? ''} ${failureMessage(error)}`);
  }
  const { queued, renewed, missing, off } = counts;
  const skipped =
    (missing > 0 ? `, ${missing} skipped (file not present)` : '') +
    (off > 0 ? `, ${off} skipped ("Find commercials" off)` : '');
  console.log(
    `[commercialDetector] backfill: ${queued} queued (${renewed} re-analysed at rule v${MARKER_RULE_VERSION})${skipped}`,
  );
  return queued;

  async function queueIfNeeded(item: LibraryItemRow): Promise<void> {
    const file = await recordingFile(item);
    noteItemMarkers(item.id, item);
    if (file !== null) warmFrame(item.id, file, { onlyWithRoom: true });
    if (isCommercialDetectionOff(item.recording_id) || item.save_as?.commercial_detection === false) {
      counts.off += 1;
      return;
    }
    const isRenewal = Boolean(item.skip_markers);
    if (isRenewal && (!needsReanalysis(item.id) || counts.renewed === BACKFILL_RESTALE_CAP)) return;
    if (file === null) counts.missing += 1;
    else if (
      enqueueSkipDetection(item.id, file, item.duration_seconds ?? null, item.channel_number ?? null)
    ) {
      counts.queued += 1;
      if (isRenewal) counts.renewed += 1;
    }
  }
}

/** Returns true unless the backend has a verdict of the current rule. */
function needsReanalysis(itemId: string): boolean {
  return !(Number(journal.load().get(itemId)) >= MARKER_RULE_VERSION);
}

async function drain(): Promise<void> {
  for (let job = queue[0]; job !== undefined; job = queue[0]) {
    await waitUntilIdle();
    try {
      await analyzeAndReport(job);
    } catch (error) {
      const { itemId } = job;
      if (error instanceof AnalysisPreempted) {
        console.log(`[commercialDetector] item ${itemId}: ${error.message}`);
        continue; // the job stays the first one
      }
      console.error(`[commercialDetector] analysis failed for item ${itemId}: ${errorText(error)}`);
    }
    queue.shift();
  }
}

async function analyzeAndReport({ itemId, filePath, durationSec, channel }: SkipJob): Promise<void> {
  const startedAt = performance.now();
  const { markers, method, parts, frames, signals } = await analyzeFile(filePath, durationSec, channel);
  const { black, silence, scenes, integratedLufs } = signals;
  if (integratedLufs !== null) recordChannelLoudness(channel ?? '', integratedLufs);
  const took = Math.round((performance.now() - startedAt) / 1000);
  console.log(
    `[commercialDetector] item ${itemId}: ${frames} frames, ${parts} logo part(s), ${black.length} black / ${silence.length} silence / ${scenes.length} scene → ${markers.length} break(s) by ${method} in ${took}s`,
  );
  try {
    await getApiClient().post(`/api/library/items/${encodeURIComponent(itemId)}/skip-markers`, { markers });
  } catch (error) {
    const status = failedStatus(error);
    if (status !== 404) throw new Error(`POST skip-markers failed: ${status ?? ''} ${failureMessage(error)}`);
    console.log('[commercialDetector] skip-markers endpoint unavailable (404) — dropping');
    return;
  }
  journal.save(journal.load().set(itemId, MARKER_RULE_VERSION));
  noteItemMarkers(itemId, { skip_markers: markers, channel_number: channel ?? undefined });
  warmFrame(itemId, filePath);
  nudgeSegmentDetection();
}
