/** Tells the analyses when to wait: recordings and live streams come first. */
import { getActiveStreamsInfo } from '../live/streamer.js';
import { getActiveRecordings } from '../recording/recorder.js';

/** The niceness of all analysis processes. */
export const BACKGROUND_NICENESS = 15;

const CAPTURE_POLL_MS = 60_000;

/** Returns true while anything is being recorded or streamed live. */
export function isHouseBusy(): boolean {
  return getActiveRecordings().length > 0 || getActiveStreamsInfo().length > 0;
}

/** Waits as long as the house is busy, without a limit. */
export async function waitUntilIdle(): Promise<void> {
  while (isHouseBusy()) await new Promise((resolve) => setTimeout(resolve, CAPTURE_POLL_MS).unref());
}

/** Returns true when a running recording writes this file. `path` is its real path, or the one by recording id. */
export function isFileBeingRecorded(path: string): boolean {
  return getActiveRecordings().some(
    ({ filePath, flatLinkPath }) => path === filePath || path === flatLinkPath,
  );
}
