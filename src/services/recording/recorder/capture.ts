/** Runs an ffmpeg that copies a source into a file, and holds its tuner while it runs. */
import type { ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';
import { startMediaProcess, TROUBLE } from '../../media/mediaProcess.js';
import { stopProcess } from '../../media/platform.js';
import { getPrimaryDevice, hasUsableSound } from '../../tuners/deviceClient.js';
import { readMediaPlaylist } from '../../tuners/playlistEncryption.js';
import { TUNER_BUSY_STDERR } from '../../tuners/tunerChoice.js';
import { tunerIndexOf, tunerInputArgs } from '../../tuners/tunerUrl.js';
import { webInputArgs } from '../../tuners/webInput.js';
import type { ActiveRecording } from './state.js';
import type { CaptureEnd } from './verdict.js';

export interface CaptureExit {
  end: CaptureEnd;
  /** True when ffmpeg failed because the device refused: all its tuners were busy. */
  wasRefused: boolean;
}

/**
 * ffmpeg ends when the input has sent nothing for this many microseconds. A tuner may accept a request and
 * then send nothing.
 */
const INPUT_RW_TIMEOUT_US = '30000000';
const PLAYLIST_STALL_MS = 60_000;

type CaptureTarget = Pick<ActiveRecording, 'programme' | 'attempt' | 'filePath' | 'tunerUse'>;

/** Starts the capture. The returned `exit` resolves when ffmpeg has ended and all its output has arrived. */
export function spawnCapture(
  { programme, attempt, filePath, tunerUse }: CaptureTarget,
  url: string,
): { process: ChildProcess; exit: Promise<CaptureExit> } {
  // This limit only matters when ffmpeg outlives the agent.
  const capSec = Math.ceil((attempt.hardCapAt - attempt.begunAtMs) / 1000);
  const windows = process.platform === 'win32';
  const hasSound = tunerUse === null || hasUsableSound(programme.schedule.channelNumber);
  const args = [
    ...(windows ? [] : ['-nostdin']), // on Windows ffmpeg is stopped by a "q" at its standard input
    ...['-hide_banner', '-loglevel', 'error', '-rw_timeout', INPUT_RW_TIMEOUT_US],
    ...(tunerUse ? tunerInputArgs(url) : ['-progress', 'pipe:1', ...webInputArgs(url)]),
    ...['-c:v', 'copy', ...(hasSound ? ['-c:a', 'copy'] : ['-an'])],
    ...['-t', String(capSec), '-f', 'mpegts', filePath],
  ];
  let isRefused = false;
  const child = startMediaProcess('ffmpeg', args, {
    stdio: [windows ? 'pipe' : 'ignore', tunerUse ? 'ignore' : 'pipe', 'pipe'],
    logTag: '[recorder]',
    isWebInput: tunerUse === null,
    isFileKept: true,
    onErrorLine(line) {
      if (tunerUse && TUNER_BUSY_STDERR.test(line)) isRefused = true;
      if (TROUBLE.test(line)) console.error(`[recorder:${attempt.recordingId}] ${line}`);
    },
  });

  if (child.stdout) endWhenLeftBehind(child, child.stdout, url);
  const releaseTuner = tunerUse?.hold(getPrimaryDevice()?.ip ?? '', tunerIndexOf(url));
  const exit = new Promise<CaptureExit>((resolve) => {
    child.once('exit', () => releaseTuner?.());
    child.on('error', ({ message }) => {
      if (child.pid !== undefined) return; // ffmpeg is running; only a signal could not be sent
      releaseTuner?.();
      resolve({ end: { by: 'spawnError', message }, wasRefused: false });
    });
    child.once('close', (code, signal) =>
      resolve({ end: { by: 'exit', code, signal }, wasRefused: isRefused && code !== 0 }),
    );
  });
  return { process: child, exit };
}

/**
 * Ends the capture of a playlist that goes on without it; the scheduler then records the rest of the programme. When a
 * provider restarts its stream, the segments can be numbered from the beginning again, and ffmpeg would wait for higher
 * numbers until the end of the programme. While the playlist itself stands still, the capture waits.
 */
function endWhenLeftBehind(child: ChildProcess, report: Readable, url: string): void {
  let position = '';
  let seen: string | null = null;
  const stall = setTimeout(async () => {
    const playlist = await readMediaPlaylist(url);
    if (child.exitCode !== null || child.signalCode !== null) return;
    if (seen !== null && playlist !== null && playlist !== seen) {
      console.warn('[recorder] the playlist goes on, but FFmpeg receives nothing — ending it');
      void stopProcess(child);
      return;
    }
    seen = playlist;
    stall.refresh();
  }, PLAYLIST_STALL_MS).unref();
  report.setEncoding('utf8').on('data', (text: string) => {
    const next = /^out_time=(.*)$/m.exec(text)?.[1] ?? position;
    if (next === position) return;
    position = next;
    seen = null;
    stall.refresh();
  });
  child.once('exit', () => clearTimeout(stall));
}
