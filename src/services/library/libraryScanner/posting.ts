/** Probes the videos that a scan found and sends them to the backend. */
import { getApiClient } from '../../../session/api.js';
import { failedStatus, failureMessage } from '../../../session/http.js';
import { isInside } from '../../../util/isInside.js';
import { forEachLimited } from '../../../util/limit.js';
import { asRecord, textOrNull } from '../../../util/records.js';
import { getCachedLibraryFolders, refreshLibraryFolders } from '../libraryFolders.js';
import { registerLocalItem } from '../libraryMaps.js';
import type { ReadCache } from '../nfoReader.js';
import { nfoTmdbRef } from '../nfoReader.js';
import type { DiscoveredFile, LibraryItemPayload, ProbedVideo } from '../videoProbe.js';
import { itemPayload, probeVideoFile } from '../videoProbe.js';
import { isDeleted } from './mountPoints.js';
import { notify } from './notify.js';
import { sendWithBackoff } from './requests.js';
import { createProgress, isScanStopped, scanSignal, setScanState } from './state.js';

export interface ProbedItem extends ProbedVideo {
  source_path: string;
}

export interface PostCounts {
  created: number;
  updated: number;
  skippedBatches: number;
}

const PROBE_CONCURRENCY = 4;
const READ_CONCURRENCY = 4;
const PROGRESS_INTERVAL_MS = 500;
const BATCH_SIZE = 500;

/** Returns the probed items in the order of the files. */
export async function probeAll(files: readonly DiscoveredFile[]): Promise<ProbedItem[]> {
  const total = files.length;
  setScanState({ phase: 'probing', scanned: 0, total });
  const showProgress = createProgress(PROGRESS_INTERVAL_MS);
  const items: ProbedItem[] = [];
  let scanned = 0;
  await forEachLimited(files.entries(), PROBE_CONCURRENCY, async ([index, file]) => {
    if (isScanStopped()) return;
    items[index] = { ...(await probeVideoFile(file, scanSignal())), source_path: file.source_path };
    scanned += 1;
    showProgress({ phase: 'probing', scanned, total });
  });
  return items;
}

/** Sends the items to the backend, and adds the ids of the accepted ones to `pathToId`. */
export async function postInBatches(
  agentId: string,
  items: readonly ProbedItem[],
  pathToId: Map<string, string>,
): Promise<PostCounts> {
  const counts: PostCounts = { created: 0, updated: 0, skippedBatches: 0 };
  let skippedFiles = 0;
  const totalBatches = Math.ceil(items.length / BATCH_SIZE);
  if (totalBatches > 0) setScanState({ phase: 'posting', sentBatches: 0, totalBatches });
  for (let sentBatches = 0; sentBatches < totalBatches && !isScanStopped(); ) {
    const batch = items.slice(sentBatches * BATCH_SIZE, (sentBatches + 1) * BATCH_SIZE);
    const results = await postBatch(agentId, batch);
    if (results === null) {
      counts.skippedBatches += 1;
      skippedFiles += batch.length;
    }
    for (const result of results ?? []) {
      const { id, source_path, created } = asRecord(result);
      counts[created === true ? 'created' : 'updated'] += 1;
      const [itemId, path] = [textOrNull(id), textOrNull(source_path)];
      if (itemId === null || path === null) continue;
      registerLocalItem(itemId, path);
      pathToId.set(path, itemId);
    }
    sentBatches += 1;
    setScanState({ phase: 'posting', sentBatches, totalBatches });
  }
  const files = `${skippedFiles} file${skippedFiles === 1 ? '' : 's'}`;
  if (skippedFiles > 0) notify(`Scan throttled. ${files} skipped. Re-run scan to retry.`);
  return counts;
}

/** Returns the backend's `results`. The list is empty when the scan was stopped, and null when the batch failed. */
async function postBatch(agentId: string, batch: ProbedItem[]): Promise<unknown[] | null> {
  const cache: ReadCache = new Map(); // so that a series' file is read once for all its episodes
  const payloads: LibraryItemPayload[] = [];
  await forEachLimited(batch.entries(), READ_CONCURRENCY, async ([index, { source_path, ...probed }]) => {
    if (isScanStopped()) return;
    const reference = await nfoTmdbRef(source_path, cache);
    // If the video was moved during the scan or its drive does not answer, the next scan adds it.
    if (await isDeleted(source_path).catch(() => true)) return;
    payloads[index] = {
      ...(reference && { nfo_tmdb_ref: reference }),
      ...itemPayload(source_path, probed),
    };
  });
  await refreshLibraryFolders();
  // The user may have removed a folder since the scan began. No later scan would remove its films.
  const folders = getCachedLibraryFolders().filter(({ enabled }) => enabled);
  const items = payloads
    .flat() // without the gaps
    .filter(({ source_path }) => folders.some(({ path }) => isInside(path, source_path)));
  if (items.length === 0) return [];
  try {
    const body = { agent_id: agentId, items };
    const reply = await sendWithBackoff(() => getApiClient().post('/api/library/items', body));
    const { results } = asRecord(reply?.data);
    return Array.isArray(results) ? results : [];
  } catch (error) {
    if (failedStatus(error) === 429)
      console.warn('[libraryScanner] batch throttled past 5 retries; skipping');
    else console.error('[libraryScanner] batch POST failed', failureMessage(error));
    return null;
  }
}
