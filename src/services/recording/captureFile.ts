/** Manages a capture's file: its unique path, its final size, and its second name by recording id. */
import { existsSync, linkSync, realpathSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { config } from '../../config.js';
import { isSafeMediaId } from '../../util/mediaId.js';
import { errorCode, errorText } from '../../util/records.js';
import { checkVolumePresence, driveAnswers } from '../core/volumes.js';
import type { CaptureNameParts } from './recordingName.js';
import { captureFileName } from './recordingName.js';

const DRIVE_CHECK_MS = 10_000;

/**
 * The paths of captures that have not been reported yet. ffmpeg creates its file only when the first data has
 * arrived.
 */
const claimed = new Set<string>();

/**
 * Returns a path in the folder that no file and no other capture uses, and reserves it until
 * `releaseCapturePath`.
 */
export function claimCapturePath(folder: string, parts: CaptureNameParts): string {
  const dir = realpathSync(folder); // two paths may lead to the same folder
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

/**
 * Returns the key under which a path is reserved. Most file systems outside Linux ignore the difference
 * between upper and lower case.
 */
function claimOf(path: string): string {
  return path.toLowerCase();
}

/**
 * Returns false while the drive of a capture does not answer. Await this before reading the file, which would otherwise block
 * the agent. The recordings folder may be on another drive by now, because the user has changed it.
 */
export function captureDriveAnswers(path: string): Promise<boolean> {
  return driveAnswers(dirname(path));
}

/** Returns true when the file is large enough to be kept as a recording. */
export function isWorthKeeping(path: string): boolean {
  try {
    return statSync(path).size >= config.minRecordingSizeBytes;
  } catch {
    return false; // there is no file, or its drive is disconnected
  }
}

/**
 * Returns the size of a file; null when it does not exist. While its drive is disconnected, waits until the
 * drive is back; `onDriveAbsent` is called when that wait begins.
 */
export async function sizeOnDisk(
  path: string,
  onDriveAbsent: (reason: string) => void,
): Promise<number | null> {
  for (let isWaiting = false; ; isWaiting = true) {
    let reason: string;
    try {
      if (!(await captureDriveAnswers(path))) throw new Error(`${dirname(path)} does not answer`);
      const stats = statSync(path, { throwIfNoEntry: false });
      if (stats !== undefined) return stats.size;
      const volume = checkVolumePresence(path);
      if (volume.present) return null;
      reason = volume.reason ?? 'drive not mounted';
    } catch (error) {
      reason = errorText(error); // the system has not noticed yet that the drive is gone
    }
    if (!isWaiting) {
      console.warn(`[recorder] ${basename(path)} is out of reach, its report waits — ${reason}`);
      onDriveAbsent(reason);
    }
    await delay(DRIVE_CHECK_MS, undefined, { ref: false });
  }
}

/**
 * Returns the path under which a capture is played by its id; null when the id, which the backend chooses,
 * cannot be a file name.
 */
export function flatLinkPathOf(recordingsDir: string, recordingId: string): string | null {
  return isSafeMediaId(recordingId) ? join(recordingsDir, `${recordingId}.ts`) : null;
}

/** Creates the second name of a capture, replacing anything with that name. */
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
    // The name cannot be removed; the capture also has its normal name.
  }
}

/** Creates a hard link on Windows, because symbolic links need a special privilege there. */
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
