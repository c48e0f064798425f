/** Updates the backend's list of subtitles from the subtitle files beside the videos. */
import { basename, dirname, join, parse } from 'node:path';
import { getApiClient } from '../../../session/api.js';
import { failedStatus, failureMessage } from '../../../session/http.js';
import { forEachLimited } from '../../../util/limit.js';
import { asRecord, textOrNull } from '../../../util/records.js';
import { isDriveThere } from '../../core/driveState.js';
import { readdir, stat } from '../../core/drives.js';
import type { LibraryFolder } from '../libraryFolders.js';
import { assertPathUnderFolders } from '../libraryFolders.js';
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

/** One subtitle as the backend lists it. */
interface SubtitleRow {
  id: string;
  path: string;
}

/** One subtitle file as it is sent to the backend. */
interface SubtitlePayload extends SubMatch {
  source_path: string;
  source_filename: string;
  default_track: false;
  size_bytes: number;
}

/**
 * The names of the subtitle files of each folder, grouped by `groupOf`. Null for a folder that cannot be listed. A scan
 * keeps them, because thousands of films can be in one folder.
 */
type Listings = Map<string, Promise<Map<string, string[]> | null>>;

const SUBTITLE_CONCURRENCY = 4;
const PROGRESS_INTERVAL_MS = 250;

/** Updates the subtitles of every video that has an item id in `pathToId`. */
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
  const showProgress = createProgress(PROGRESS_INTERVAL_MS);
  const listings: Listings = new Map();
  const totals: SubtitleCounts = { added: 0, removed: 0 };
  let processed = 0;
  await forEachLimited(targets, SUBTITLE_CONCURRENCY, async ({ id, path }) => {
    if (isScanStopped()) return;
    const { added, removed } = await processItemSubtitles(id, path, enabledFolders, listings);
    totals.added += added;
    totals.removed += removed;
    processed += 1;
    showProgress({ phase: 'subtitling', processed, total });
  });
  return totals;
}

/** Updates the subtitles of one item. If its folder or video cannot be read, nothing changes. Never rejects. */
export async function processItemSubtitles(
  itemId: string,
  sourcePath: string,
  enabledFolders: readonly LibraryFolder[],
  listings: Listings = new Map(),
): Promise<SubtitleCounts> {
  const counts: SubtitleCounts = { added: 0, removed: 0 };
  const rows = await fetchRows(itemId);
  if (rows === null) return counts;
  let found = await findSidecars(sourcePath, enabledFolders, listings);
  const isMissing = ({ path }: SubtitleRow) => !found?.has(path);
  // A subtitle may have been saved since the folder was listed.
  if (rows.some(isMissing)) found = await findSidecars(sourcePath, enabledFolders, new Map());
  const isVideoThere = !rows.some(isMissing) || (await sizeOf(sourcePath)) !== null;
  if (found === null || !isVideoThere) return counts;

  for (const row of rows) {
    if (!isMissing(row)) registerLocalSubtitle(row.id, row.path);
    else if (await removeRow(itemId, row)) counts.removed += 1;
  }
  const known = new Set(rows.map(({ path }) => path));
  for (const subtitle of found.values()) {
    if (known.has(subtitle.source_path)) continue;
    if ((await postSubtitleWithBackoff(itemId, subtitle)) !== null) counts.added += 1;
  }
  return counts;
}

/** Deletes a subtitle's row, unless the subtitle is on an unplugged drive. Returns true if the row was deleted. */
async function removeRow(itemId: string, { id, path }: SubtitleRow): Promise<boolean> {
  if (!(await isDriveThere(path))) return false;
  const row = `${encodeURIComponent(itemId)}/subtitles/${encodeURIComponent(id)}`;
  const isGone = await deleteRow(`/library/items/${row}`);
  if (isGone) forgetLocalSubtitle(id);
  return isGone;
}

/**
 * Adds a new subtitle file to the library without a scan. Returns the id of its row, or null when its name does not
 * match the video's name or the backend does not accept it.
 */
export async function registerSidecar(
  itemId: string,
  videoPath: string,
  subPath: string,
): Promise<string | null> {
  const subtitle = await describeSidecar(videoPath, subPath);
  return subtitle && postSubtitleWithBackoff(itemId, subtitle, () => false);
}

async function fetchRows(itemId: string): Promise<SubtitleRow[] | null> {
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
  const groups = await listing;
  if (groups === null) return null;
  const found = new Map<string, SubtitlePayload>();
  for (const name of groups.get(groupOf(basename(videoPath))) ?? []) {
    if (isScanStopped()) return null;
    const path = join(folder, name);
    const subtitle = await describeSidecar(videoPath, path);
    if (subtitle && (await assertPathUnderFolders(path, enabledFolders))) found.set(path, subtitle);
  }
  return found;
}

async function describeSidecar(videoPath: string, subPath: string): Promise<SubtitlePayload | null> {
  const name = basename(subPath);
  const match = matchSubtitle(parse(videoPath).name, name);
  const size = match && (await sizeOf(subPath));
  if (!match || size === null) return null;
  const { format, language, language_name, forced } = match;
  return {
    source_path: subPath,
    source_filename: name,
    format,
    language,
    language_name,
    forced,
    default_track: false,
    size_bytes: size,
  };
}

/** Returns the size of a file in bytes, or null when it cannot be read. */
async function sizeOf(path: string): Promise<number | null> {
  const stats = await stat(path).catch(() => null);
  return stats?.size ?? null;
}

/** Returns the id of the subtitle's row, or null when the backend did not accept it. */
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
    const entries = await readdir(folder, { withFileTypes: true });
    // Beside an `.idx` file of the same name, a `.sub` file contains pictures instead of text.
    const indexes = entries.map(({ name }) => name.toLowerCase()).filter((name) => name.endsWith('.idx'));
    const pictures = new Set(indexes.map((name) => name.replace(/idx$/, 'sub')));
    for (const entry of entries) {
      if (!isSubtitleName(entry.name) || !(entry.isFile() || entry.isSymbolicLink())) continue;
      if (pictures.has(entry.name.toLowerCase())) continue;
      const group = groups.get(groupOf(entry.name)) ?? [];
      group.push(entry.name);
      groups.set(groupOf(entry.name), group);
    }
    return groups;
  } catch {
    return null;
  }
}

/** Returns the name up to its first dot, in lower case. It is the same for a video and its subtitles. */
function groupOf(name: string): string {
  return name.split('.', 1)[0]?.toLowerCase() ?? '';
}
