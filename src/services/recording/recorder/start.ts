/** Starts recordings: turns a schedule entry into a running capture, or reports why that is not possible. */
import { config } from '../../../config.js';
import { isQuitting } from '../../../quit.js';
import { errorText } from '../../../util/records.js';
import { isWebSourceUrl, NonWebSourceError } from '../../../util/webSource.js';
import { checkSpaceToRecord } from '../../core/diskCheck.js';
import { checkVolumePresence } from '../../core/driveState.js';
import { resolveRecordingsDir } from '../../core/paths.js';
import { getRecordingsDir } from '../../core/recordingsDir.js';
import { acceptsStreams, getPrimaryDevice } from '../../tuners/deviceClient.js';
import { hasPlaylistEnded } from '../../tuners/playlistEncryption.js';
import type { TunerUse } from '../../tuners/tunerUse.js';
import { canFreeTunerForRecording, isTunerChangingHands } from '../../tuners/tunerUse.js';
import { claimCapturePath, releaseCapturePath } from '../captureFile.js';
import { mayRecordFrom, refreshClaims } from '../deviceClaim.js';
import type { Attempt, Programme } from '../nextStep.js';
import { asksFirst, attemptWithoutFile, isPartlyRecorded, isWanted, mayBeCancelled } from '../nextStep.js';
import type { OutcomeCode } from '../outcome.js';
import { noteRecorder, programmeOf, saveProgrammes, stopTracking } from '../programmes.js';
import { resolveCaptureDir } from '../recordingFolders.js';
import { fileEpisodeParts, readStartOptions } from '../recordingOptions.js';
import type { Schedule } from '../schedule.js';
import { scheduleConsumesTuner } from '../streamSource.js';
import { chosenFolder, reportStart } from './backendEvents.js';
import { watchMissingDevice } from './missingDevice.js';
import { runCapture } from './run.js';
import { findByProgramme, isStartingOrRecording, starting } from './state.js';
import {
  describeBusyTuners,
  giveWayToOtherAgent,
  isDeviceFull,
  planCaptureTune,
  readDeviceBusy,
  reserveTuner,
} from './tunerSlot.js';
import { announceNoStart, endAttemptWithoutFile, waitForTuner } from './waiting.js';

/** Warnings of the check before a recording. The start checks the same again, and its result replaces them. */
const CHECKED_AGAIN = ['RECORDINGS_VOLUME_ABSENT', 'INSUFFICIENT_DISK_SPACE', 'DEVICE_UNREACHABLE'];

/** A request to record a programme now. */
interface Start {
  programme: Programme;
  streamUrl: string;
  /** The capture stops at this time, however long its start takes. */
  deadlineAt: number;
}

interface DiskProblem {
  code: OutcomeCode;
  reason: string;
}

/**
 * Records a schedule from `streamUrl` for `durationMs`. Resolves when the capture is running, or when it is clear
 * that it cannot start now; rejects only on unexpected errors. Does nothing when the schedule is already starting or
 * being recorded.
 */
export async function startRecording(
  schedule: Schedule,
  streamUrl: string,
  durationMs: number,
): Promise<void> {
  const { id, title } = schedule;
  if (isStartingOrRecording(id)) {
    console.warn(`[recorder] Duplicate start ignored for "${title}" (${id}) — already starting or recording`);
    return;
  }
  if (isQuitting()) return;
  const programme = programmeOf(schedule);
  const isAskedFirst = asksFirst(programme);
  programme.problem = null;
  starting.add(programme);
  const start = { programme, streamUrl, deadlineAt: Date.now() + durationMs };
  let tunerUse: TunerUse | null = null;
  let attempt: Attempt | null = null;
  try {
    // Checked before the tuner is claimed, because no viewer should give way to a recording that cannot be saved. While a slow drive
    // answers, the backend can say which agent records.
    const problem = await findDiskProblem();
    const needsTuner = scheduleConsumesTuner(schedule);
    if (needsTuner) await refreshClaims(getPrimaryDevice()?.DeviceID);
    noteRecorder(programme);
    saveProgrammes(); // otherwise, the agent's next run would say that it has missed what the other agent records
    if (needsTuner && !(await mayUseDevice(programme))) return;
    if (!needsTuner && !isWebSourceUrl(streamUrl)) throw new NonWebSourceError();
    // The rest of a programme is recorded, but a playlist that has ended would be recorded from its beginning every minute.
    if (!needsTuner && isPartlyRecorded(programme) && (await hasPlaylistEnded(streamUrl))) {
      programme.problem = 'STREAM_ENDED_EARLY';
      return;
    }
    if (programme.warning !== null && CHECKED_AGAIN.includes(programme.warning))
      programme.warning = problem?.code ?? null;
    if (problem !== null) return await prevent(start, problem);
    if (isAskedFirst || mayBeCancelled(programme)) {
      // An earlier run of the agent may have started the attempt. Only a new start shows whether the programme is still wanted.
      if (mayBeCancelled(programme) && attemptWithoutFile(programme)?.row === 'open')
        await endAttemptWithoutFile(programme, 'Agent restarted — recording was interrupted');
      attempt = await reportStart(programme);
      if (attempt === null) return;
    }
    if (needsTuner) {
      tunerUse = await claimTuner(programme);
      if (tunerUse === null) return;
    }
    attempt ??= await reportStart(programme);
    if (attempt === null) return;
    await beginCapture(start, attempt, tunerUse);
  } finally {
    starting.delete(programme);
    if (findByProgramme(programme) === undefined) {
      tunerUse?.leave();
      if (attempt !== null) stopTracking(attempt);
    }
  }
}

/** Returns false when another agent records from the tuner device, or when the device does not answer. */
async function mayUseDevice(programme: Programme): Promise<boolean> {
  const { id, title } = programme.schedule;
  const device = getPrimaryDevice();
  const claim = mayRecordFrom(device?.DeviceID);
  if (!claim.allowed) {
    console.warn(
      `[recorder] NOT recording "${title}" (${id}) — ${claim.reason}. Two agents tuning one device corrupts both outputs.`,
    );
    await giveWayToOtherAgent(programme);
    return false;
  }
  if (device !== null && (await acceptsStreams(device))) return true;
  const reason = 'The tuner device does not answer';
  console.error(`[recorder] ${reason} — "${title}" is tried again at the next poll`);
  programme.problem = 'DEVICE_UNREACHABLE';
  watchMissingDevice();
  // Nobody misses a programme that was cancelled meanwhile.
  if (mayBeCancelled(programme) && (await reportStart(programme)) !== null)
    await endAttemptWithoutFile(programme, reason);
  return false;
}

async function claimTuner(programme: Programme): Promise<TunerUse | null> {
  // After the household has been told, the recording is tried again only if a tuner may be free. The tray would show every other
  // attempt as a recording.
  const isHopeless =
    programme.waiting?.isTold &&
    !isTunerChangingHands() &&
    !canFreeTunerForRecording() &&
    (await isDeviceFull(programme.schedule.channelNumber));
  const tunerUse = isHopeless ? null : reserveTuner(programme);
  if (tunerUse === null) await waitForTuner(programme, describeBusyTuners());
  return tunerUse;
}

/** Called when there is no drive or no space. The next poll tries again. */
async function prevent({ programme, deadlineAt }: Start, { code, reason }: DiskProblem): Promise<void> {
  const { title } = programme.schedule;
  programme.interruptedAtMs = null; // the last viewer gave way in vain because of the drive, not of the channel
  if (isPartlyRecorded(programme)) {
    programme.problem = code;
    console.warn(`[recorder] ${reason} — the rest of "${title}" waits for the drive`);
    return;
  }
  if ((await reportStart(programme)) === null) return;
  console.error(`[recorder] ${reason} — aborting "${title}"`);
  announceNoStart(programme, { result: 'prevented', code, reason }, deadlineAt);
  await endAttemptWithoutFile(programme, reason, code);
}

async function beginCapture(start: Start, attempt: Attempt, tunerUse: TunerUse | null): Promise<void> {
  const { programme, streamUrl, deadlineAt } = start;
  let filePath: string | null = null;
  try {
    const recordingsDir = await getRecordingsDir();
    filePath = await chooseFile(programme, recordingsDir);
    const deviceBusy = tunerUse ? await readDeviceBusy() : null;
    if (isQuitting()) return; // the agent's next run continues the attempt
    if (!isWanted(programme))
      return await endAttemptWithoutFile(programme, 'Stopped before anything was recorded');
    // While a slow drive answered, another agent may have taken the device over.
    const claim = mayRecordFrom(getPrimaryDevice()?.DeviceID);
    if (tunerUse && !claim.allowed) return await endAttemptWithoutFile(programme, claim.reason);
    // Nothing may be awaited from here until the capture runs, so that others see its tuner as taken.
    const url = tunerUse ? planCaptureTune(programme.schedule, streamUrl, deviceBusy) : streamUrl;
    runCapture({ ...start, attempt, tunerUse, filePath }, url, recordingsDir);
  } catch (error) {
    attempt.file = null; // nothing was written
    const volume = await checkVolumePresence(resolveRecordingsDir());
    if (!volume.present) return await prevent(start, driveAbsent(volume.reason));
    const reason = errorText(error);
    announceNoStart(programme, { result: 'failed', code: 'SPAWN_FAILED', reason }, deadlineAt);
    await endAttemptWithoutFile(programme, reason);
    throw error;
  } finally {
    if (filePath !== null && findByProgramme(programme) === undefined) releaseCapturePath(filePath);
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

/** Creates the film's folder, and returns a free path in it. */
async function chooseFile(programme: Programme, recordingsDir: string): Promise<string> {
  const { schedule, startReply } = programme;
  const { title } = schedule;
  const requested = chosenFolder(programme);
  const { dir, folder, chosen, refusal } = await resolveCaptureDir(recordingsDir, requested, title);
  if (refusal !== null) {
    console.warn(
      `[recorder] Save-as folder ${JSON.stringify(requested)} refused for "${title}" (${refusal}) — recording into "${folder}" instead`,
    );
  } else if (chosen) {
    console.log(`[recorder] Save-as folder "${folder}" for "${title}"`);
  }
  const date = new Date().toISOString().slice(0, 10);
  const episode = fileEpisodeParts(schedule, readStartOptions(startReply));
  return claimCapturePath(dir, { date, title, ...episode }, !scheduleConsumesTuner(schedule));
}
