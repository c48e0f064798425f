/**
 * Warns the user when the drive is almost full. Before it is full, ends the live streams that buffer on it, and then
 * the recordings.
 */
import { constants } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { config } from '../../../config.js';
import { errorCode } from '../../../util/records.js';
import { readRecordingsSpace } from '../../core/diskCheck.js';
import { areOnSameDrive } from '../../core/driveState.js';
import { access } from '../../core/drives.js';
import { isSpaceBeingFreed } from '../../core/folderDeletion.js';
import { getRecordingsDir } from '../../core/recordingsDir.js';
import { GB_PER_RECORDED_HOUR } from '../../core/units.js';
import { cachesBesideRecordingsGb } from '../../library/cacheSpace.js';
import { getActiveStreamsInfo, getStreamOutputDir, stopStream } from '../../live/streamer.js';
import { notifyDiskCritical, notifyRecordingsPathProblem } from '../../notifications/raisers.js';
import { standbyLabel } from '../../recording/deviceClaim.js';
import { abortForDiskSpace, getActiveRecordings } from '../../recording/recorder.js';
import { getUpcomingSchedules } from '../../recording/scheduler.js';
import type { DiskInfo } from './diskInfo.js';

const HOUR_MS = 3_600_000;
const SHORTEST_HOURS = 0.5;
/** How long it takes at most until the encoder of a stopped stream has ended and its segments are being deleted. */
const ENCODER_END_MS = 3000;

export async function guardDisk({ volumePresent, volumeReason, diskFreeGb }: DiskInfo): Promise<void> {
  if (standbyLabel() !== null && getActiveRecordings().length === 0) return; // the other computer needs the space
  const problem = volumePresent
    ? await findWriteProblem()
    : (volumeReason ?? 'The recordings drive is not mounted');
  if (problem !== null) {
    notifyRecordingsPathProblem(
      `${problem}. Recordings are paused until the drive is reconnected or another folder is chosen from the tray.`,
    );
    return;
  }
  if (diskFreeGb === null) return;
  const next = spaceNeededForNext();
  const isEnough =
    diskFreeGb >= next.neededGb || diskFreeGb + (await cachesBesideRecordingsGb()) >= next.neededGb;
  notifyDiskCritical(!isEnough, { freeGb: diskFreeGb, ...next });

  const floorGb = config.minDiskRuntimeGb;
  if (diskFreeGb >= floorGb || getActiveRecordings().length === 0) return;
  const recordingsDir = await getRecordingsDir();
  await endLiveBuffers(recordingsDir);
  if (await isSpaceBeingFreed(recordingsDir)) return; // the next heartbeat checks the drive again
  const freeGb = await readFreeGb();
  if (freeGb === null || freeGb >= floorGb) return;
  const active = getActiveRecordings();
  console.warn(
    `[heartbeat] disk below runtime floor (${freeGb} GB < ${floorGb} GB), aborting ${active.length} active recording(s)`,
  );
  // Stop all at the same time: each call also waits for the backend, and the drive would fill up meanwhile.
  await Promise.all(active.map(({ recordingId }) => abort(recordingId, freeGb)));
}

/**
 * Returns what the user reads when nothing can be written to the recordings folder, else null. The system makes a drive read-only
 * after an error on it, and a network drive can get other access rights.
 */
async function findWriteProblem(): Promise<string | null> {
  const folder = await getRecordingsDir();
  const code = await access(folder, constants.W_OK).then(() => null, errorCode);
  return code === 'EROFS' || code === 'EACCES' ? `${folder} is not writable` : null;
}

/** Returns the space for the next scheduled recording, or the minimum for any recording when none is scheduled. */
export function spaceNeededForNext(): { neededGb: number; forTitle?: string } {
  const [next] = getUpcomingSchedules(1);
  if (next === undefined) return { neededGb: config.minDiskPreflightGb };
  const hours = Math.max(SHORTEST_HOURS, (next.effEndMs - next.effStartMs) / HOUR_MS);
  const neededGb = Math.max(config.minDiskPreflightGb, Math.round(hours * GB_PER_RECORDED_HOUR));
  return { neededGb, forTitle: next.title };
}

/** Ends the live streams that buffer on the recordings drive. Resolves when their segments are being deleted. */
async function endLiveBuffers(recordingsDir: string): Promise<void> {
  let hasEnded = false;
  for (const { channel } of getActiveStreamsInfo()) {
    if (!(await areOnSameDrive(getStreamOutputDir(channel), recordingsDir))) continue;
    console.warn(`[heartbeat] ending the live stream of channel ${channel}: the recordings need its space`);
    stopStream(channel);
    hasEnded = true;
  }
  if (hasEnded) await delay(ENCODER_END_MS, undefined, { ref: false });
}

/** Returns null when the free space cannot be measured. */
async function readFreeGb(): Promise<number | null> {
  const { volumePresent, unverified, availGb } = await readRecordingsSpace();
  return volumePresent && !unverified ? availGb : null;
}

async function abort(recordingId: string, freeGb: number): Promise<void> {
  try {
    await abortForDiskSpace(recordingId, freeGb);
  } catch (error) {
    console.error(`[heartbeat] abortForDiskSpace(${recordingId}) threw`, error);
  }
}
