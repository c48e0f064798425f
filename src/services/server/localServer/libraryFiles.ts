/**
 * Finds the file of a library id, and checks whether the agent may serve it. Callers answer every refusal with the same
 * 404, to reveal nothing about other files on this computer. Only the log names the reason.
 */
import { relative, sep } from 'node:path';
import { isInside } from '../../../util/isInside.js';
import { exists, readdir, realpath } from '../../core/drives.js';
import { resolveRecordingsDir } from '../../core/paths.js';
import { sharedRecordings } from '../../core/recordingsOnDisk.js';
import { assertOwnRecording, findRecording } from '../../library/importedRecordings.js';
import {
  assertPathUnderEnabledFolder,
  describeFolderCache,
  getCachedLibraryFolders,
} from '../../library/libraryFolders.js';
import {
  resolveItemRecordingId,
  resolveItemSourcePath,
  resolveSubtitleSourcePath,
} from '../../library/libraryMaps.js';

export type DenialReason =
  'unknown_item' | 'unknown_subtitle' | 'outside_enabled_folders' | 'missing_file' | 'unreadable_file';

/** Each request for a segment would add a line, and the log in memory keeps only the last lines. */
const DENY_LOG_THROTTLE_MS = 10_000;
const MAX_DENY_LOG_KEYS = 500;

const lastDenyLogAtMs = new Map<string, number>();

/** Returns the real path of an item's file, or null when there is no file that may be served. Open the returned path. */
export async function resolveLibraryItemPath(itemId: string): Promise<string | null> {
  const source = await resolveItemSourcePath(itemId);
  if (source !== null)
    return (
      (await findAllowed(source)) ?? (await findKeptRecording(itemId, source)) ?? deny(itemId, source, '')
    );
  logLibraryDeny(itemId, 'unknown_item', 'source=<unresolved>');
  return null;
}

/**
 * Returns true if the item's file is no longer in its folder, which is still enabled. Then those who are watching it may continue
 * with what has been converted: the household may have renamed it, or replaced it by a better copy.
 */
export async function isGoneFromLibrary(itemId: string): Promise<boolean> {
  const source = await resolveItemSourcePath(itemId);
  const folders = getCachedLibraryFolders().filter(({ enabled }) => enabled);
  if (source === null || !folders.some(({ path }) => isInside(path, source))) return false;
  return !(await exists(source).catch(() => true));
}

/** Does the same for the file of a subtitle. */
export async function resolveLibrarySubtitlePath(itemId: string, subtitleId: string): Promise<string | null> {
  const detail = `subtitle=${subtitleId}`;
  const isItemKnown = (await resolveItemSourcePath(itemId)) !== null;
  const source = isItemKnown ? resolveSubtitleSourcePath(subtitleId) : null;
  if (source !== null) return (await findAllowed(source)) ?? deny(itemId, source, `${detail} `);
  logLibraryDeny(itemId, isItemKnown ? 'unknown_subtitle' : 'unknown_item', detail);
  return null;
}

/** Logs a refusal, at most once in ten seconds for the same item and reason. */
export function logLibraryDeny(itemId: string, reason: DenialReason, detail: string): void {
  const key = `${itemId}:${reason}`;
  const now = Date.now();
  if (now - (lastDenyLogAtMs.get(key) ?? 0) < DENY_LOG_THROTTLE_MS) return;
  lastDenyLogAtMs.set(key, now);
  if (lastDenyLogAtMs.size > MAX_DENY_LOG_KEYS) lastDenyLogAtMs.clear();
  const folders = describeFolderCache();
  console.warn(`[localServer] library 404 item=${itemId} reason=${reason} ${detail} ${folders}`);
}

async function findAllowed(source: string): Promise<string | null> {
  return (await assertPathUnderEnabledFolder(source)) ?? (await assertOwnRecording(source));
}

/**
 * Finds a recording of an earlier computer whose drive is used here now. This agent has not imported it, but the recordings folder
 * names it by its id, and every player may request it by that.
 */
async function findKeptRecording(itemId: string, oldPath: string): Promise<string | null> {
  const recordingId = await resolveItemRecordingId(itemId);
  const file =
    recordingId === null ? null : ((await findRecording(recordingId)) ?? (await findUnnamed(oldPath)));
  return file === null ? null : realpath(file).catch(() => null);
}

/** Finds a recording by the end of its old path if the drive holds no links, like most USB disks, and so no names with ids. */
async function findUnnamed(oldPath: string): Promise<string | null> {
  const folder = resolveRecordingsDir();
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => null);
  if (entries === null || entries.some((entry) => entry.isSymbolicLink())) return null;
  const recordings = await sharedRecordings(folder);
  return recordings.find(({ path }) => oldPath.endsWith(sep + relative(folder, path)))?.path ?? null;
}

async function deny(itemId: string, source: string, detail: string): Promise<null> {
  const isThere = await exists(source).catch(() => null);
  let reason: DenialReason = isThere ? 'outside_enabled_folders' : 'missing_file';
  if (isThere === null) reason = 'unreadable_file';
  logLibraryDeny(itemId, reason, `${detail}source=${source}`);
  return null;
}
