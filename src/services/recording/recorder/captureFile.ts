/** The file of a capture: a path that is its alone, its size in the end, and its second name by recording id. */
import { existsSync, linkSync, realpathSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { checkVolumePresence } from '../../core/volumes.js';
import { isSafeMediaId } from '../../util/mediaId.js';
import { errorCode, errorText } from '../../util/records.js';
import type { CaptureNameParts } from '../recordingName.js';
import { captureFileName } from '../recordingName.js';

const DRIVE_CHECK_MS = 10_000;

/** Paths of captures that have not been reported yet: ffmpeg makes its file only when the first bytes have come. */
const claimed = new Set<string>();

/** A path in the folder that no file and no other capture has; it is kept free until `releaseCapturePath`. */
export function claimCapturePath(folder: string, parts: CaptureNameParts): string {
  const dir = realpathSync(folder); // two names of one folder must not lead to one file
  for (let copy = 1; ; copy += 1) {
    const path = join(dir, captureFileName({ ...parts, copy }));
    if (existsSync(path) || claimed.has(claimOf(path))) continue;
    claimed.add(claimOf(path));
    return path;
  }
}

export function releaseCapturePath(path: string): void {
  claimed.delete(claimOf(path));
}

/** Most disks outside Linux take capitals and small letters for the same. */
function claimOf(path: string): string {
  return path.toLowerCase();
}

/**
 * The size of a file, or null when there is none. While its drive is away nobody can say what the file holds:
 * the answer comes when the drive is back.
 */
export async function sizeOnDisk(path: string): Promise<number | null> {
  for (;;) {
    const stats = statSync(path, { throwIfNoEntry: false });
    if (stats !== undefined) return stats.size;
    const { present, reason } = checkVolumePresence(path);
    if (present) return null;
    console.warn(`[recorder] ${basename(path)} is out of reach, its report waits — ${reason}`);
    while (!checkVolumePresence(path).present) await delay(DRIVE_CHECK_MS, undefined, { ref: false });
  }
}

/** Where a capture is played by its id; null for an id that cannot name a file: the backend chooses it. */
export function flatLinkPathOf(recordingsDir: string, recordingId: string): string | null {
  return isSafeMediaId(recordingId) ? join(recordingsDir, `${recordingId}.ts`) : null;
}

/** Makes the second name of a capture. Whatever had that name is replaced. */
export function ensureFlatSymlink(target: string, link: string | null): void {
  if (link === null) return;
  removeFlatSymlink(link);
  if (process.platform === 'win32') {
    linkOnWindows(target, link);
    return;
  }
  try {
    symlinkSync(target, link);
  } catch (error) {
    console.warn(`[recorder] Failed to create flat symlink ${link} → ${target}`, error);
  }
}

export function removeFlatSymlink(link: string | null): void {
  if (link === null) return;
  try {
    rmSync(link, { force: true });
  } catch {
    // what cannot be removed stays: the capture has its own name as well
  }
}

/** Links need a privilege there that hard links do without. */
function linkOnWindows(target: string, link: string): void {
  let hardLinkFailure: string;
  try {
    linkSync(target, link);
    return;
  } catch (error) {
    const code = errorCode(error) ?? errorText(error);
    hardLinkFailure = code === 'EXDEV' ? 'different volume' : code;
  }
  try {
    symlinkSync(target, link, 'file');
    console.log(`[recorder] flat link via symlink (hardlink unavailable: ${hardLinkFailure})`);
  } catch (error) {
    console.warn(
      `[recorder] Failed to create flat link ${link} → ${target}: hardlink ${hardLinkFailure}, symlink ${errorCode(error) ?? errorText(error)}. Playback by recording ID will not resolve for this recording.`,
    );
  }
}
