/** Stands between the recordings in progress and a full drive, whether the backend answers or not. */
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
  // All at once: each also waits until the backend has taken its report, and the drive does not wait for that.
  await Promise.all(active.map(({ recordingId }) => abort(recordingId, diskFreeGb)));
}

/** What the next scheduled recording needs; with none scheduled, what any recording needs to begin. */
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
