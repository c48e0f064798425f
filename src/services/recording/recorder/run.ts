/** Runs a capture. When the device refuses because all tuners are busy, another ffmpeg is started. */

import { errorText } from '../../../util/records.js';
import { ifThere, rm, stat } from '../../core/drives.js';
import { ensureFlatSymlink, isWorthKeeping, releaseCapturePath } from '../captureFile.js';
import { saveProgrammes } from '../programmes.js';
import type { CaptureExit } from './capture.js';
import { spawnCapture } from './capture.js';
import { armDeadline } from './deadline.js';
import { endCapture } from './ending.js';
import type { ActiveRecording, PlannedRecording } from './state.js';
import { activate, detach, emit, isActive } from './state.js';
import { tuneAgain } from './tunerSlot.js';

const FLAT_LINK_DELAY_MS = 1500;
const GROWTH_CHECK_MS = 20_000;

/**
 * Starts the capture. Throws when ffmpeg cannot be started; the recording does not become active then.
 * `onRefused` is called when the device has no free tuner: the recording is then no longer active, and nobody has
 * been told of it.
 */
export function runCapture(capture: PlannedRecording, url: string, onRefused: () => void): void {
  const { process, exit } = spawnCapture(capture, url);
  const recording = Object.assign(capture, { process });
  const { recordingId, title, filePath, startedAt, deadlineAt } = recording;
  activate(recording);
  armDeadline(recording);
  void followCapture(recording, exit, onRefused);
  emit('start', recordingId);
  watchFile(recording);
  const seconds = Math.ceil((deadlineAt - startedAt.getTime()) / 1000);
  console.log(`[recorder] Started: "${title}" → ${filePath} (${seconds}s)`);
}

/** Waits for ffmpeg's end and reports the capture, unless it was stopped and reported in another way. */
async function followCapture(
  recording: ActiveRecording,
  firstExit: Promise<CaptureExit>,
  onRefused: () => void,
): Promise<void> {
  try {
    let exit = await firstExit;
    const attempts = tuneAgain(recording);
    while (exit.wasRefused && !(await isWorthKeeping(recording.filePath))) {
      const attempt = await attempts.next();
      if (!isActive(recording)) return;
      if (attempt.done) {
        if (!attempt.value.isFull) break;
        recording.tunerUse?.leave({ wasRefused: true });
        detach(recording, 'waits');
        releaseCapturePath(recording.filePath);
        onRefused();
        return;
      }
      console.warn(`[recorder] ${attempt.value}`);
      await rm(recording.filePath, { force: true }); // ffmpeg does not overwrite files
      if (!isActive(recording)) return;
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
    if (!isActive(recording)) return;
    if (!isFileMade && size >= 0) {
      recording.isFileMade = true;
      emit('received', recording.recordingId);
      recording.programme.waiting = null; // only now is it clear that the device has a tuner
      saveProgrammes();
      await ensureFlatSymlink(filePath, recording.flatLinkPath);
    }
    if (stats === undefined || (isFileMade && size <= bytesBefore))
      recording.stalledMs += performance.now() - sinceMs;
    watchFile(recording, Math.max(size, bytesBefore));
  };
  setTimeout(look, isFileMade ? GROWTH_CHECK_MS : FLAT_LINK_DELAY_MS).unref();
}
