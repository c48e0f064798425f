/** Runs an ffmpeg that copies a source into a file, and holds its tuner while it runs. */
import type { ChildProcess } from 'node:child_process';
import { startMediaProcess } from '../../media/mediaProcess.js';
import { getPrimaryDevice } from '../../tuners/deviceClient.js';
import { TUNER_BUSY_STDERR } from '../../tuners/tunerChoice.js';
import { tunerIndexOf } from '../../tuners/tunerUrl.js';
import { webSourceInputArgs } from '../../util/webSource.js';
import type { PlannedRecording } from './state.js';

export interface CaptureExit {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** True when the device refused because all tuners were busy. */
  refused: boolean;
  /** Set when ffmpeg could not be started. */
  error?: Error;
}

/**
 * ffmpeg ends when the input has sent nothing for this many microseconds. A tuner may accept a request and
 * then send nothing.
 */
const INPUT_RW_TIMEOUT_US = '30000000';
const TROUBLE = /error|fail|invalid|cannot|unable/i;

/** Starts the capture. The returned `exit` resolves when ffmpeg has ended and all its output has arrived. */
export function spawnCapture(
  capture: PlannedRecording,
  url: string,
): { process: ChildProcess; exit: Promise<CaptureExit> } {
  const { recordingId, filePath, tunerUse, startedAt, hardCapAt } = capture;
  // This limit only matters when ffmpeg outlives the agent.
  const capSec = Math.ceil((hardCapAt - startedAt.getTime()) / 1000);
  const windows = process.platform === 'win32';
  const args = [
    ...(windows ? [] : ['-nostdin']), // on Windows ffmpeg is stopped by a "q" at its standard input
    ...['-hide_banner', '-loglevel', 'error', '-rw_timeout', INPUT_RW_TIMEOUT_US],
    ...(tunerUse ? ['-i', url] : webSourceInputArgs(url)),
    ...['-c:v', 'copy', '-c:a', 'copy', '-t', String(capSec), '-f', 'mpegts', filePath],
  ];
  let refused = false;
  const child = startMediaProcess('ffmpeg', args, {
    stdio: [windows ? 'pipe' : 'ignore', 'ignore', 'pipe'],
    logTag: '[recorder]',
    isWebInput: tunerUse === null,
    isFileKept: true,
    onErrorLine(line) {
      if (TUNER_BUSY_STDERR.test(line)) refused = true;
      if (TROUBLE.test(line)) console.error(`[recorder:${recordingId}] ${line}`);
    },
  });

  const releaseTuner = tunerUse?.hold(getPrimaryDevice()?.ip ?? '', tunerIndexOf(url));
  const exit = new Promise<CaptureExit>((resolve) => {
    child.once('exit', () => releaseTuner?.());
    child.on('error', (error) => {
      if (child.pid !== undefined) return; // ffmpeg is running; only a signal could not be sent
      releaseTuner?.();
      resolve({ code: null, signal: null, refused, error });
    });
    child.once('close', (code, signal) => resolve({ code, signal, refused }));
  });
  return { process: child, exit };
}
