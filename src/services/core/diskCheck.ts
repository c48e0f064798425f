/** The free-space gate of the recordings folder. */
import { config } from '../../config.js';
import { getRecordingsDir } from './paths.js';
import { readVolumeSpace } from './volumes.js';

export interface DiskCheckResult {
  ok: boolean;
  freeGb: number;
  volumeAbsent?: true;
  unverified?: true;
  reason?: string;
}

let makeSpace = async (): Promise<void> => {};

/** `make` frees what it can of the space that a recording lacks. */
export function setSpaceMaker(make: () => Promise<void>): void {
  makeSpace = make;
}

/** Says whether a recording may begin. Before it is refused for lack of space, others give back theirs. */
export async function checkSpaceToRecord(): Promise<DiskCheckResult> {
  const result = await hasSufficientDiskSpace(config.minDiskPreflightGb);
  if (result.ok || result.volumeAbsent) return result;
  await makeSpace();
  return hasSufficientDiskSpace(config.minDiskPreflightGb);
}

/** Refuses when the drive is absent; allows when the space merely cannot be read. */
export async function hasSufficientDiskSpace(minFreeGb: number): Promise<DiskCheckResult> {
  const folder = getRecordingsDir();
  const space = await readVolumeSpace(folder);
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
