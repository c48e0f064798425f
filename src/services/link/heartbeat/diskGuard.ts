/** Warns the user when the drive is almost full, and stops recordings before it is. */
import { config } from '../../../config.js';
import { GB_PER_RECORDED_HOUR } from '../../core/units.js';
import { notifyDiskCritical, notifyRecordingsPathProblem } from '../../notifications/raisers.js';
import { abortForDiskSpace, getActiveRecordings } from '../../recording/recorder.js';
import { getUpcomingSchedules } from '../../recording/scheduler.js';
import type { DiskInfo } from './diskInfo.js';

const HOUR_MS = 3_600_000;
const SHORTEST_HOURS = 0.5;

export async function guardDisk({ volumePresent, volumeReason, diskFreeGb }: DiskInfo): Promise<void> {
  if (!volumePresent) {
    notifyRecordingsPathProblem(
      `${volumeReason ?? 'The recordings drive is not mounted'}. Recordings are paused until the drive is reconnected or another folder is chosen from the tray.`,
    );
    return;
  }
  if (diskFreeGb === null) return;
  const next = spaceNeededForNext();
  notifyDiskCritical(diskFreeGb < next.neededGb, { freeGb: diskFreeGb, ...next });

  const active = getActiveRecordings();
  const floorGb = config.minDiskRuntimeGb;
  if (diskFreeGb >= floorGb || active.length === 0) return;
  console.warn(
    `[heartbeat] disk below runtime floor (${diskFreeGb} GB < ${floorGb} GB), aborting ${active.length} active recording(s)`,
  );
  // Stop all at the same time: each call also waits for the backend, and the drive would fill up meanwhile.
  await Promise.all(active.map(({ recordingId }) => abort(recordingId, diskFreeGb)));
}

/** Returns the space for the next scheduled recording, or the minimum for any recording when none is scheduled. */
export function spaceNeededForNext(): { neededGb: number; forTitle?: string } {
  const [next] = getUpcomingSchedules(1);
  if (next === undefined) return { neededGb: config.minDiskPreflightGb };
  const hours = Math.max(SHORTEST_HOURS, (next.effEndMs - next.effStartMs) / HOUR_MS);
  const neededGb = Math.max(config.minDiskPreflightGb, Math.round(hours * GB_PER_RECORDED_HOUR));
  return { neededGb, forTitle: next.title };
}

async function abort(recordingId: string, freeGb: number): Promise<void> {
  try {
    await abortForDiskSpace(recordingId, freeGb);
  } catch (error) {
    console.error(`[heartbeat] abortForDiskSpace(${recordingId}) threw`, error);
  }
}
