/** Checks whether the recordings folder has enough free space. */
import { config } from '../../config.js';
import type { VolumeSpace } from './driveState.js';
import { readVolumeSpace } from './driveState.js';
import { getRecordingsDir } from './recordingsDir.js';

export interface DiskCheckResult {
  ok: boolean;
  freeGb: number;
  volumeAbsent?: true;
  unverified?: true;
  reason?: string;
}

let makeSpace = async (): Promise<void> => {};

/** Sets the function that frees space for a recording by deleting caches. */
export function setSpaceMaker(make: () => Promise<void>): void {
  makeSpace = make;
}

/** Returns the space of the recordings folder's drive. A drive that does not answer counts as absent. */
export async function readRecordingsSpace(): Promise<VolumeSpace> {
  return readVolumeSpace(await getRecordingsDir());
}

/** Returns whether there is space to start a recording. If there is not, tries to free some first. */
export async function checkSpaceToRecord(): Promise<DiskCheckResult> {
  const result = await hasSufficientDiskSpace(config.minDiskPreflightGb);
  if (result.ok || result.volumeAbsent) return result;
  await makeSpace();
  return hasSufficientDiskSpace(config.minDiskPreflightGb);
}

/** Returns `ok: false` when the drive is absent, but `ok: true` when only its free space cannot be read. */
export async function hasSufficientDiskSpace(minFreeGb: number): Promise<DiskCheckResult> {
  const space = await readRecordingsSpace();
  const { path: folder } = space;
  if (!space.volumePresent) {
    console.warn(`[diskCheck] recordings volume absent for ${folder}: ${space.reason} — refusing`);
    return { ok: false, freeGb: 0, volumeAbsent: true, reason: space.reason ?? 'drive not mounted' };
  }
  if (space.unverified) {
    console.warn(`[diskCheck] statfs(${folder}) failed — failing open`);
    return { ok: true, freeGb: 0, unverified: true };
  }
  return { ok: space.availGb >= minFreeGb, freeGb: space.availGb };
}
