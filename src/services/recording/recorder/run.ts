/** Runs a capture. When the device refuses because all tuners are busy, another ffmpeg is started. */

import { errorText, numberOrNull } from '../../../util/records.js';
import { isDriveThere } from '../../core/driveState.js';
import { ifThere, rm, stat } from '../../core/drives.js';
import { noteRecordingFile } from '../../core/recordingsOnDisk.js';
import { stopProcess } from '../../media/platform.js';
import {
  ensureFlatSymlink,
  flatLinkPathOf,
  identityOf,
  isWorthKeeping,
  releaseCapturePath,
} from '../captureFile.js';
import { allProgrammes, noteFile, saveProgrammes } from '../programmes.js';
import type { CaptureExit } from './capture.js';
import { spawnCapture } from './capture.js';
import { armDeadline, deadlineOf } from './deadline.js';
import { endCapture } from './ending.js';
import { followMovedFile } from './movedFile.js';
import type { ActiveRecording } from './state.js';
import { activeRecordings, detach, emit } from './state.js';
import { tuneAgain } from './tunerSlot.js';
import { waitForTuner } from './waiting.js';

const FLAT_LINK_DELAY_MS = 1500;
const GROWTH_CHECK_MS = 20_000;
/** ffmpeg analyses up to seven seconds of a stream before it makes the file, and then writes them there. */
const ANALYSIS_MS = 10_000;
/** How long a capture may continue after its first deadline: two hours of overtime and a margin. */
const OVERTIME_HARD_CAP_MS = 7_800_000;

type CapturePlan = Pick<
  ActiveRecording,
  'programme' | 'attempt' | 'tunerUse' | 'streamUrl' | 'filePath' | 'deadlineAt'
>;

/**
 * Starts a capture from `url`, which may name a tuner. Throws when ffmpeg cannot be started; the recording does not become active
 * then. Nothing is awaited, so that others see its tuner as taken.
 */
export function runCapture(plan: CapturePlan, url: string, recordingsDir: string): void {
  const { programme, attempt, filePath } = plan;
  const { id: scheduleId, title, channelNumber, endTime } = programme.schedule;
  // The guide may have moved the end since the start was asked for.
  const deadlineAt = deadlineOf(programme, plan.deadlineAt);
  attempt.begunAtMs = Date.now();
  attempt.endMs = numberOrNull(Date.parse(endTime));
  attempt.hardCapAt = deadlineAt + OVERTIME_HARD_CAP_MS;
  noteFile(attempt, filePath);
  const { process, exit } = spawnCapture(plan, url);
  const recording: ActiveRecording = {
    ...plan,
    process,
    scheduleId,
    title,
    channelNumber,
    deadlineAt,
    get recordingId() {
      return attempt.recordingId;
    },
    get flatLinkPath() {
      return flatLinkPathOf(recordingsDir, attempt.recordingId);
    },
    isRefused: false,
    isFileMade: false,
    fileId: null,
    stalledMs: 0,
    startedAt: new Date(attempt.begunAtMs),
    startedAtMonotonicMs: performance.now(),
    deadlineTimer: null,
    hasOutcome: false,
    end: () => void endCapture(recording, { by: 'stop' }),
  };
  activeRecordings.add(recording);
  armDeadline(recording);
  void followCapture(recording, exit);
  emit('start', attempt.recordingId);
  watchFile(recording);
  const seconds = Math.ceil((deadlineAt - attempt.begunAtMs) / 1000);
  console.log(`[recorder] Started: "${title}" → ${filePath} (${seconds}s)`);
}

/** Waits for ffmpeg's end and reports the capture, unless it was stopped and reported in another way. */
async function followCapture(recording: ActiveRecording, firstExit: Promise<CaptureExit>): Promise<void> {
  try {
    let exit = await firstExit;
    const retries = tuneAgain(recording);
    while (exit.wasRefused && !(await isWorthKeeping(recording.filePath))) {
      recording.isRefused = true;
      const retry = await retries.next();
      if (!activeRecordings.has(recording)) return;
      if (retry.done) {
        if (!retry.value.isFull) break;
        recording.tunerUse?.leave({ wasRefused: true });
        detach(recording, 'waits');
        releaseCapturePath(recording.filePath);
        return await waitForTuner(recording.programme, 'Every tuner of the device is in use');
      }
      console.warn(`[recorder] ${retry.value}`);
      await rm(recording.filePath, { force: true }); // ffmpeg does not overwrite files
      if (!activeRecordings.has(recording)) return;
      recording.attempt.begunAtMs = Date.now(); // nothing was recorded before, and the computer may have slept
      recording.startedAtMonotonicMs = performance.now();
      const next = spawnCapture(recording, recording.streamUrl);
      recording.process = next.process;
      exit = await next.exit;
    }
    await endCapture(recording, exit.end);
  } catch (error) {
    await endCapture(recording, { by: 'spawnError', message: errorText(error) });
  }
}

/**
 * Gives the capture's file its second name as soon as the file exists. Then notes how long it does not grow: while its drive
 * is silent, ffmpeg waits, and misses that part of the programme.
 */
function watchFile(recording: ActiveRecording, bytesBefore = -1): void {
  const { filePath, isFileMade } = recording;
  const sinceMs = performance.now(); // does not jump when the clock is set, and on Linux leaves out sleep
  const look = async () => {
    const stats = await ifThere(stat(filePath)).catch(() => undefined); // undefined when the drive does not answer
    const size = stats?.size ?? -1;
    if (!activeRecordings.has(recording)) return;
    if (stats) void noteRecordingFile(filePath);
    if (stats === null && isFileMade) {
      if (await followMovedFile(recording)) return watchFile(recording, bytesBefore);
      // The user has deleted the file or moved it to another drive, and what ffmpeg still writes is lost.
      if ((await isDriveThere(filePath)) && activeRecordings.has(recording)) {
        console.warn(`[recorder] ${filePath} is gone — the rest of "${recording.title}" gets another file`);
        return void stopProcess(recording.process);
      }
    }
    if (!isFileMade && size >= 0) {
      recording.isFileMade = true;
      recording.isRefused = false;
      // A station that is off the air may still send its tables. ffmpeg then waits for the picture, and records nothing.
      const waitedMs = performance.now() - recording.startedAtMonotonicMs;
      recording.attempt.begunAtMs += Math.max(0, waitedMs - ANALYSIS_MS);
      recording.stalledMs = 0;
      emit('received', recording.recordingId);
      recording.programme.waiting = null; // only now is it clear that the device has a tuner
      // A recording has a tuner now, so the viewer who last gave way did not do so in vain.
      for (const programme of allProgrammes()) programme.interruptedAtMs = null;
      saveProgrammes();
      recording.fileId = await identityOf(filePath);
      await ensureFlatSymlink(filePath, recording.flatLinkPath);
    }
    if (stats === undefined || (isFileMade && size <= bytesBefore))
      recording.stalledMs += performance.now() - sinceMs;
    watchFile(recording, Math.max(size, bytesBefore));
  };
  setTimeout(look, isFileMade ? GROWTH_CHECK_MS : FLAT_LINK_DELAY_MS).unref();
}
