/** Collects information about the recordings drive, for the heartbeat and the windows. */
import { readRecordingsSpace } from '../../core/diskCheck.js';
import { countRecordingFiles } from '../../core/recordingsOnDisk.js';

/** The heartbeat sends this record, with the fields in this order. A number is null when it could not be measured. */
export interface DiskInfo {
  recordingsDir: string;
  diskFreeGb: number | null;
  diskTotalGb: number | null;
  diskFreeBytes: number | null;
  diskTotalBytes: number | null;
  volumePresent: boolean;
  volumeReason: string | null;
  recordingCount: number;
}

/** The number is sent every minute, and only other programs can change it without the agent's knowledge. */
const COUNT_SHARED_FOR_MS = 10 * 60_000;

export async function collectDiskInfo(): Promise<DiskInfo> {
  const space = await readRecordingsSpace();
  const { path: recordingsDir, volumePresent, reason, unverified } = space;
  if (!volumePresent) console.warn(`[heartbeat] recordings volume absent: ${reason}`);
  if (unverified) console.warn(`[heartbeat] statfs(${recordingsDir}) failed`);
  const measured = volumePresent && !unverified;
  return {
    recordingsDir,
    diskFreeGb: measured ? space.availGb : null,
    diskTotalGb: measured ? space.totalGb : null,
    diskFreeBytes: measured ? space.availBytes : null,
    diskTotalBytes: measured ? space.totalBytes : null,
    volumePresent,
    volumeReason: reason,
    recordingCount: volumePresent ? await countRecordingFiles(recordingsDir, COUNT_SHARED_FOR_MS) : 0,
  };
}
