/** Starts recordings: turns a schedule entry into a running capture, or reports why that is not possible. */
import { config } from '../../../config.js';
import { isQuitting } from '../../../quit.js';
import { errorText } from '../../../util/records.js';
import { isWebSourceUrl, NonWebSourceError } from '../../../util/webSource.js';
import { checkSpaceToRecord } from '../../core/diskCheck.js';
import { getRecordingsDir, resolveRecordingsDir } from '../../core/paths.js';
import { checkVolumePresence } from '../../core/volumes.js';
import { scheduleConsumesTuner } from '../../live/streamSource.js';
import { acceptsStreams, getPrimaryDevice } from '../../tuners/deviceClient.js';
import { hasPlaylistEnded } from '../../tuners/playlistEncryption.js';
import { readTunerOccupancy } from '../../tuners/tunerChoice.js';
import { letsDeviceChoose } from '../../tuners/tunerUrl.js';
import type { TunerUse } from '../../tuners/tunerUse.js';
import { canFreeTunerForRecording } from '../../tuners/tunerUse.js';
import { claimCapturePath, flatLinkPathOf, releaseCapturePath } from '../captureFile.js';
import { isPartlyRecorded, noteCapture, presentId, stopTracking } from '../captureNotes.js';
import { mayRecordFrom } from '../deviceClaim.js';
import type { OutcomeCode } from '../outcome.js';
import { resolveCaptureDir } from '../recordingFolders.js';
import { fileEpisodeParts, markCommercialDetectionOff } from '../recordingOptions.js';
import type { Schedule } from '../schedule.js';
import { reportFailure, reportStart } from './backendEvents.js';
import { stopIfAsked } from './ending.js';
import { announceNoStart, isRefusalTold, refuse, takeRefused } from './refusals.js';
import { runCapture } from './run.js';
import type { Begun } from './state.js';
import {
  emit,
  findBySchedule,
  isStartingOrRecording,
  leftToOtherAgents,
  startingSchedules,
} from './state.js';
import type { TunePlan } from './tunerSlot.js';
import { describeBusyTuners, isDeviceFull, planCaptureTune, reserveTuner } from './tunerSlot.js';

/** One attempt to record a schedule. */
interface Attempt {
  schedule: Schedule;
  streamUrl: string;
  durationMs: number;
  /** The capture stops at this time, however long its start takes. */
  deadlineAt: number;
  /** True when a poll tries to start what should be running. */
  isPoll: boolean;
}

interface DiskProblem {
  code: OutcomeCode;
  reason: string;
}

/** How long a capture may continue after its first deadline: two hours of overtime and a margin. */
const OVERTIME_HARD_CAP_MS = 7_800_000;

/**
 * Records a schedule from `streamUrl` for `durationMs`. Resolves when the capture is running, or when it is clear
 * that it cannot start now; rejects only on unexpected errors. Does nothing when the schedule is already starting or
 * being recorded. `isPoll` says that a poll tries to start what should be running.
 */
export async function startRecording(
  schedule: Schedule,
  streamUrl: string,
  durationMs: number,
  { isPoll = false } = {},
): Promise<void> {
  const { id, title } = schedule;
  if (isStartingOrRecording(id)) {
    console.warn(`[recorder] Duplicate start ignored for "${title}" (${id}) — already starting or recording`);
    return;
  }
  if (isQuitting()) return;
  startingSchedules.add(id);
  const attempt = { schedule, streamUrl, durationMs, deadlineAt: Date.now() + durationMs, isPoll };
  let tunerUse: TunerUse | null = null;
  try {
    const needsTuner = scheduleConsumesTuner(schedule);
    if (needsTuner && !(await mayUseDevice(schedule))) return;
    if (!needsTuner && !isWebSourceUrl(streamUrl)) throw new NonWebSourceError();
    // The rest of a programme is recorded, but a playlist that has ended would be recorded from its beginning every minute.
    if (!needsTuner && isPartlyRecorded(schedule) && (await hasPlaylistEnded(streamUrl))) return;
    // Checked before the tuner is claimed, because no viewer should give way to a recording that cannot be saved.
    const problem = await findDiskProblem();
    if (problem !== null && isPartlyRecorded(schedule)) {
      // The household has heard of the problem when it ended the first part.
      console.warn(`[recorder] ${problem.reason} — the rest of "${title}" waits for the drive`);
      return;
    }
    let begun: Begun | null = null;
    // The user may have cancelled the rest of a programme. Only the backend knows, and no viewer should give way to it.
    if (schedule.isCutOff && !isRefusalTold(id)) {
      begun = takeRefused(id) ?? (await reportStart(schedule));
      if (begun === null) return;
    }
    if (needsTuner && problem === null) {
      tunerUse = await claimTuner(attempt, begun);
      if (tunerUse === null) return;
    }
    begun ??= takeRefused(id) ?? (await reportStart(schedule));
    if (begun === null) return;
    if (problem === null) await beginCapture(attempt, begun, tunerUse);
    else await prevent(attempt, begun, problem);
  } finally {
    startingSchedules.delete(id);
    if (findBySchedule(id) === undefined) tunerUse?.leave();
  }
}

/** Returns false when another agent records from the tuner device, or when the device does not answer. */
async function mayUseDevice(schedule: Schedule): Promise<boolean> {
  const { id, title } = schedule;
  const device = getPrimaryDevice();
  const claim = mayRecordFrom(device?.DeviceID);
  if (!claim.allowed) {
    leftToOtherAgents.add(id);
    console.warn(
      `[recorder] NOT recording "${title}" (${id}) — ${claim.reason}. Two agents tuning one device corrupts both outputs.`,
    );
    return false;
  }
  leftToOtherAgents.delete(id);
  if (device !== null && (await acceptsStreams(device))) return true;
  console.error(`[recorder] The tuner device does not answer — "${title}" is tried again at the next poll`);
  emit('refused', { schedule, code: 'DEVICE_UNREACHABLE' });
  return false;
}

async function claimTuner({ schedule, isPoll }: Attempt, begun: Begun | null): Promise<TunerUse | null> {
  const { id, channelNumber } = schedule;
  // Once the household knows of the refusal, a poll tries again only if a tuner may be free, because the tray shows
  // every attempt as a recording.
  const isHopeless =
    isPoll &&
    isRefusalTold(id) &&
    !canFreeTunerForRecording() &&
    (await isDeviceFull(getPrimaryDevice()?.ip ?? '', channelNumber));
  const tunerUse = isHopeless ? null : reserveTuner(schedule);
  if (tunerUse === null) await refuse(schedule, { begun, isPoll, reason: describeBusyTuners() });
  return tunerUse;
}

async function prevent(
  { schedule, durationMs }: Attempt,
  { recordingId }: Begun,
  problem: DiskProblem,
): Promise<void> {
  const { code, reason } = problem;
  console.error(`[recorder] ${reason} — aborting "${schedule.title}"`);
  announceNoStart(schedule, recordingId, { result: 'prevented', ...problem }, durationMs);
  await reportFailure(recordingId, reason, code);
  stopTracking(recordingId);
}

async function beginCapture(attempt: Attempt, begun: Begun, tunerUse: TunerUse | null): Promise<void> {
  const { schedule, streamUrl, durationMs } = attempt;
  const { recordingId } = begun;
  let isRunning = false;
  try {
    const ip = tunerUse ? getPrimaryDevice()?.ip : undefined;
    const isTune = ip !== undefined && letsDeviceChoose(streamUrl, ip);
    const deviceBusy = isTune ? await readTunerOccupancy(ip) : null;
    if (isQuitting()) return; // the agent's next run reports the recording
    // Checked again, because the film's folder would be created on the startup disk.
    const volume = checkVolumePresence(resolveRecordingsDir());
    if (!volume.present) return await prevent(attempt, begun, driveAbsent(volume.reason));
    // Nothing may be awaited from here until the capture runs, so that others see its path and its tuner as
    // taken.
    const plan = isTune
      ? planCaptureTune(schedule, streamUrl, ip, deviceBusy)
      : { url: streamUrl, retry: null };
    launch(attempt, begun, plan, tunerUse);
    isRunning = true;
  } catch (error) {
    const reason = errorText(error);
    announceNoStart(schedule, recordingId, { result: 'failed', code: 'SPAWN_FAILED', reason }, durationMs);
    await reportFailure(recordingId, reason);
    throw error;
  } finally {
    if (!isRunning) stopTracking(recordingId);
  }
}

async function findDiskProblem(): Promise<DiskProblem | null> {
  const floorGb = config.minDiskPreflightGb;
  const { ok, volumeAbsent, reason, freeGb } = await checkSpaceToRecord();
  if (ok) return null;
  if (volumeAbsent) return driveAbsent(reason);
  return {
    code: 'INSUFFICIENT_DISK_SPACE',
    reason: `Insufficient disk space: only ${freeGb.toFixed(1)} GB free, need at least ${floorGb} GB`,
  };
}

function driveAbsent(reason: string | null | undefined): DiskProblem {
  const where = reason ?? resolveRecordingsDir();
  return { code: 'RECORDINGS_VOLUME_ABSENT', reason: `Recording drive not mounted: ${where}` };
}

function launch(
  { schedule, deadlineAt, isPoll }: Attempt,
  begun: Begun,
  plan: TunePlan,
  tunerUse: TunerUse | null,
): void {
  const { id: scheduleId, title, channelNumber } = schedule;
  const { options } = begun;
  const recordingId = presentId(begun.recordingId);
  if (!options.commercialDetection) {
    markCommercialDetectionOff(recordingId);
    console.log(`[recorder] "Find commercials" is off for "${title}" (${recordingId})`);
  }
  const now = Date.now();
  const recordingsDir = getRecordingsDir();
  const filePath = claimCapturePath(captureFolder(recordingsDir, begun.saveFolder, title), {
    date: new Date(now).toISOString().slice(0, 10),
    title,
    ...fileEpisodeParts(schedule, options),
  });
  const scheduleEndMs = Date.parse(schedule.endTime);
  try {
    noteCapture(recordingId, scheduleId, filePath, scheduleEndMs);
    const capture = {
      ...{ scheduleId, recordingId, filePath, title, channelNumber },
      isFileMade: false,
      flatLinkPath: flatLinkPathOf(recordingsDir, recordingId),
      tunerUse,
      startedAt: new Date(now),
      scheduleEndMs,
      paddedEndMs: deadlineAt,
      deadlineAt,
      hardCapAt: deadlineAt + OVERTIME_HARD_CAP_MS,
      deadlineTimer: null,
      hasOutcome: false,
    };
    const reason = 'Every tuner of the device is in use';
    runCapture(capture, plan, () => void refuse(schedule, { begun, isPoll, reason }));
  } catch (error) {
    releaseCapturePath(filePath);
    throw error;
  }
  stopIfAsked(recordingId);
}

function captureFolder(recordingsDir: string, requested: string | null, title: string): string {
  const { dir, folder, chosen, refusal } = resolveCaptureDir(recordingsDir, requested, title);
  if (refusal !== null) {
    console.warn(
      `[recorder] Save-as folder ${JSON.stringify(requested)} refused for "${title}" (${refusal}) — recording into "${folder}" instead`,
    );
  } else if (chosen) {
    console.log(`[recorder] Save-as folder "${folder}" for "${title}"`);
  }
  return dir;
}
