/** Keeps the backend's list of subtitle files in line with those that lie beside the videos. */
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join, parse } from 'node:path';
import { getApiClient } from '../../../session/api.js';
import { failedStatus, failureMessage } from '../../../session/http.js';
import type { LibraryFolder } from '../../core/libraryFolders.js';
import { assertPathUnderFolders } from '../../core/libraryFolders.js';
import { checkVolumePresence } from '../../core/volumes.js';
import { createLimit } from '../../util/limit.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { fetchItem } from '../libraryItems.js';
import { forgetLocalSubtitle, registerLocalSubtitle } from '../libraryMaps.js';
import type { SubMatch } from '../subtitleDetector.js';
import { isSubtitleName, matchSubtitle } from '../subtitleDetector.js';
import type { DiscoveredFile } from '../videoProbe.js';
import { deleteRow } from './deletion.js';
import { sendCounted, sendWithBackoff } from './requests.js';
import { createProgress, isScanStopped, setScanState } from './state.js';

export interface SubtitleCounts {
  added: number;
  removed: number;
}

/** One subtitle file as the backend is told of it. */
interface SubtitlePayload extends SubMatch {
  source_path: string;
  source_filename: string;
  default_track: false;
  size_bytes: number;
}

/**
 * By folder, its files with a subtitle's extension, grouped by the first part of their names in small letters. Null for
 * a folder that cannot be listed.
 */
type Listings = Map<string, Promise<Map<string, string[]> | null>>;

const SUBTITLE_CONCURRENCY = 4;
const PROGRESS_INTERVAL_MS = 250;

/** Covers every video whose item has an id in `pathToId`. */
export async function runSubtitlePass(
  discovered: readonly DiscoveredFile[],
  pathToId: ReadonlyMap<string, string>,
  enabledFolders: readonly LibraryFolder[],
): Promise<SubtitleCounts> {
  const targets = discovered.flatMap(({ source_path: path }) => {
    const id = pathToId.get(path);
    return id === undefined ? [] : [{ id, path }];
  });
  const total = targets.length;
  setScanState({ phase: 'subtitling', processed: 0, total });
  const limit = createLimit(SUBTITLE_CONCURRENCY);
  const showProgress = createProgress(PROGRESS_INTERVAL_MS);
  const listings: Listings = new Map(); // thousands of films can lie in one folder
  const totals: SubtitleCounts = { added: 0, removed: 0 };
  let processed = 0;
  const process = async ({ id, path }: { id: string; path: string }) => {
    if (isScanStopped()) return;
    const { added, removed } = await processItemSubtitles(id, path, enabledFolders, listings);
    totals.added += added;
    totals.removed += removed;
    processed += 1;
    showProgress({ phase: 'subtitling', processed, total });
  };
  await Promise.all(targets.map((target) => limit(() => process(target))));
  return totals;
}

/** Never rejects. Nothing changes for an item whose folder or video is out of reach. */
export async function processItemSubtitles(
  itemId: string,
  sourcePath: string,
  enabledFolders: readonly LibraryFolder[],
  listings: Listings = new Map(),
): Promise<SubtitleCounts> {
  const counts: SubtitleCounts = { added: 0, removed: 0 };
  const rows = await fetchRows(itemId);
  let found = rows && (await findSidecars(sourcePath, enabledFolders, listings));
  // A subtitle that came since the folder was listed has a row and must keep it.
  if (found && rows?.some(({ path }) => !found?.has(path)))
    found = await findSidecars(sourcePath, enabledFolders, new Map());
  if (!rows || !found) return counts;

  const gone = rows.filter(({ path }) => !found.has(path) && checkVolumePresence(path).present);
  const isVideoThere = gone.length === 0 || (await stat(sourcePath).catch(() => null)) !== null;
  if (!isVideoThere) return counts;
  for (const { id, path } of rows) if (found.has(path)) registerLocalSubtitle(id, path);
  for (const { id } of gone) {
    const row = `${encodeURIComponent(itemId)}/subtitles/${encodeURIComponent(id)}`;
    if (!(await deleteRow(`/library/items/${row}`))) continue;
    forgetLocalSubtitle(id);
    counts.removed += 1;
  }
  const known = new Set(rows.map(({ path }) => path));
  for (const subtitle of found.values())
    if (!known.has(subtitle.source_path) && (await postSubtitleWithBackoff(itemId, subtitle)))
      counts.added += 1;
  return counts;
}

/**
 * Tells the backend of a subtitle file that was written beside a video outside a scan. Returns the id of its row, or null
 * when its name does not belong to the video or the backend does not take it.
 */
export async function registerSidecar(
  itemId: string,
  videoPath: string,
  subPath: string,
): Promise<string | null> {
  const subtitle = await describeSidecar(videoPath, subPath);
  return subtitle && postSubtitleWithBackoff(itemId, subtitle, () => false);
}

async function fetchRows(itemId: string): Promise<{ id: string; path: string }[] | null> {
  if (isScanStopped()) return null;
  try {
    const { subtitles } = await sendCounted(() => fetchItem(itemId));
    return (Array.isArray(subtitles) ? subtitles : []).flatMap((row) => {
      const [id, path] = [textOrNull(asRecord(row).id), textOrNull(asRecord(row).source_path)];
      return id === null || path === null ? [] : [{ id, path }];
    });
  } catch (error) {
    const status = failedStatus(error);
    if (status !== 404) {
      const said = status ?? 'unknown';
      console.warn(`[libraryScanner] subtitle GET /library/items/${itemId} failed (${said}); skipping`);
    }
    return null;
  }
}

/** Returns the subtitles of a video by their paths; null when its folder cannot be listed or the scan was stopped. */
async function findSidecars(
  videoPath: string,
  enabledFolders: readonly LibraryFolder[],
  listings: Listings,
): Promise<Map<string, SubtitlePayload> | null> {
  const folder = dirname(videoPath);
  const listing = listings.get(folder) ?? listSubtitles(folder);
  listings.set(folder, listing);
  const names = (await listing)?.get(groupOf(basename(videoPath)));
  const found = new Map<string, SubtitlePayload>();
  for (const name of names ?? []) {
    if (isScanStopped()) return null;
    const path = join(folder, name);
    const subtitle = await describeSidecar(videoPath, path);
    if (subtitle && (await assertPathUnderFolders(path, enabledFolders))) found.set(path, subtitle);
  }
  return (await listing) && found;
}

async function describeSidecar(videoPath: string, subPath: string): Promise<SubtitlePayload | null> {
  const name = basename(subPath);
  const match = matchSubtitle(parse(videoPath).name, name);
  const stats = match && (await stat(subPath).catch(() => null));
  if (!stats) return null;
  const { format, language, language_name, forced } = match;
  return {
    source_path: subPath,
    source_filename: name,
    ...{ format, language, language_name, forced },
    default_track: false,
    size_bytes: stats.size,
  };
}

/** Returns the id of the subtitle's row, or null when the backend did not take it. */
async function postSubtitleWithBackoff(
  itemId: string,
  subtitle: SubtitlePayload,
  isStopped?: () => boolean,
): Promise<string | null> {
  const path = `/library/items/${encodeURIComponent(itemId)}/subtitles`;
  try {
    const reply = await sendWithBackoff(() => getApiClient().post(`/api${path}`, subtitle), isStopped);
    const id = textOrNull(asRecord(asRecord(reply?.data).subtitle).id);
    if (id !== null) registerLocalSubtitle(id, subtitle.source_path);
    return id;
  } catch (error) {
    if (failedStatus(error) === 429)
      console.warn('[libraryScanner] subtitle POST throttled past 5 retries; skipping');
    else console.error(`[libraryScanner] POST ${path} failed`, failureMessage(error));
    return null;
  }
}

async function listSubtitles(folder: string): Promise<Map<string, string[]> | null> {
  try {
    const groups = new Map<string, string[]>();
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (!isSubtitleName(entry.name) || !(entry.isFile() || entry.isSymbolicLink())) continue;
      const group = groups.get(groupOf(entry.name)) ?? [];
      group.push(entry.name);
      groups.set(groupOf(entry.name), group);
    }
    return groups;
  } catch {
    return null;
  }
}

/** A subtitle's name begins like its video's, and the first dot of both is the same one. */
function groupOf(name: string): string {
  return name.split('.', 1)[0]?.toLowerCase() ?? '';
}
