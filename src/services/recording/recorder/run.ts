/** Runs a capture. When the device refuses because all tuners are busy, another ffmpeg is started. */
import { existsSync, rmSync } from 'node:fs';
import { errorText } from '../../../util/records.js';
import {
  captureDriveAnswers,
  ensureFlatSymlink,
  isWorthKeeping,
  releaseCapturePath,
} from '../captureFile.js';
import type { CaptureExit } from './capture.js';
import { spawnCapture } from './capture.js';
import { armDeadline } from './deadline.js';
import { judgeAndReport } from './ending.js';
import type { ActiveRecording, PlannedRecording } from './state.js';
import { activeRecordings, detach, emit, isActive, unreported } from './state.js';
import type { TunePlan } from './tunerSlot.js';
import type { CaptureEnd } from './verdict.js';

const FLAT_LINK_DELAY_MS = 1500;

/**
 * Starts the capture. Throws when ffmpeg cannot be started; the recording does not become active then.
 * `onRefused` is called when the device has no free tuner: the recording is then no longer active, and nobody has
 * been told of it.
 */
export function runCapture(capture: PlannedRecording, plan: TunePlan, onRefused: () => void): void {
  const { process, exit } = spawnCapture(capture, plan.url);
  const recording = { ...capture, process };
  const { recordingId, title, filePath, startedAt, deadlineAt } = recording;
  activeRecordings.set(recordingId, recording);
  unreported.add(recording);
  armDeadline(recording);
  void followCapture(recording, exit, plan.retry, onRefused);
  emit('start', recordingId);
  linkWhenThere(recording);
  const seconds = Math.ceil((deadlineAt - startedAt.getTime()) / 1000);
  console.log(`[recorder] Started: "${title}" → ${filePath} (${seconds}s)`);
}

/** Waits for ffmpeg's end and reports the capture, unless it was stopped and reported in another way. */
async function followCapture(
  recording: ActiveRecording,
  firstExit: Promise<CaptureExit>,
  retry: TunePlan['retry'],
  onRefused: () => void,
): Promise<void> {
  try {
    let exit = await firstExit;
    while (retry !== null && isActive(recording) && wasRefused(exit, recording.filePath)) {
      const attempt = await retry.attempts.next();
      if (!isActive(recording)) return;
      if (attempt.done) {
        if (!attempt.value.isFull) break;
        recording.tunerUse?.leave({ wasRefused: true });
        detach(recording);
        unreported.delete(recording);
        releaseCapturePath(recording.filePath);
        onRefused();
        return;
      }
      console.warn(`[recorder] ${attempt.value}`);
      rmSync(recording.filePath, { force: true }); // ffmpeg does not overwrite files
      const next = spawnCapture(recording, retry.url);
      recording.process = next.process;
      exit = await next.exit;
    }
    if (!detach(recording)) return;
    await judgeAndReport(recording, endOf(exit));
  } catch (error) {
    if (detach(recording)) await judgeAndReport(recording, { by: 'spawnError', message: errorText(error) });
  }
}

function endOf({ code, signal, error }: CaptureExit): CaptureEnd {
  return error ? { by: 'spawnError', message: error.message } : { by: 'exit', code, signal };
}

/** Returns true when the device refused the capture and nothing worth keeping has been written. */
function wasRefused({ refused, code }: CaptureExit, filePath: string): boolean {
  return refused && code !== 0 && !isWorthKeeping(filePath);
}

function linkWhenThere(recording: ActiveRecording): void {
  const look = async () => {
    const { filePath, flatLinkPath } = recording;
    const answers = await captureDriveAnswers(filePath);
    if (!isActive(recording)) return;
    recording.isFileMade = answers && existsSync(filePath);
    if (recording.isFileMade) ensureFlatSymlink(filePath, flatLinkPath);
    else linkWhenThere(recording);
  };
  setTimeout(look, FLAT_LINK_DELAY_MS).unref();
}
