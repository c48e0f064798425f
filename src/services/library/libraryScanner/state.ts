/** The progress of the library scan, and the request to stop it. */
import type { FolderReport, SkipSummary } from './skips.js';

export type ScanState =
  /** `lastResult` is null before the first scan of this run has ended. */
  | { phase: 'idle'; lastResult: ScanResult | null }
  | { phase: 'listing' }
  | { phase: 'walking'; discovered: number }
  | { phase: 'probing'; scanned: number; total: number }
  | { phase: 'posting'; sentBatches: number; totalBatches: number }
  | { phase: 'subtitling'; processed: number; total: number }
  | { phase: 'deleting'; removed: number; total: number };

export interface ScanResult {
  /** The videos that the walk found. */
  scanned: number;
  created: number;
  updated: number;
  removed: number;
  probe_failed: number;
  /** The number of batches that the backend did not accept. */
  skipped_batches: number;
  subtitles_added: number;
  subtitles_removed: number;
  duration_ms: number;
  cancelled: boolean;
  /** Set when the scan failed. */
  error?: string;
  skipped?: SkipSummary;
  folders?: FolderReport[];
}

/** Thrown when the user, a quit or a change of account cancels the scan. */
export class ScanCancelled extends Error {}

/** How many requests in a row may stay unanswered before the scan stops. */
const MAX_UNANSWERED = 8;

let state: ScanState = { phase: 'idle', lastResult: null };
const listeners = new Set<(state: ScanState) => void>();

let stop = new AbortController();
let unanswered = 0;

export function getScanState(): ScanState {
  return state;
}

/** Calls the listener at every change. Returns a function that removes the listener. */
export function onScanStateChange(listener: (state: ScanState) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function setScanState(next: ScanState): void {
  state = next;
  for (const listener of listeners) listener(next);
}

/**
 * Returns a function that sets the state at most once in `intervalMs`, because every change repaints the tray. It does nothing
 * after the scan was stopped.
 */
export function createProgress(intervalMs: number): (next: ScanState) => void {
  const { signal } = stop;
  let lastMs = -Infinity;
  return (next) => {
    const now = performance.now();
    if (signal.aborted || now - lastMs <= intervalMs) return;
    lastMs = now;
    setScanState(next);
  };
}

/** Call this before a scan. Resets the stop signal of the previous scan. */
export function allowScan(): void {
  stop = new AbortController();
  unanswered = 0;
}

/** Makes the running step end as soon as possible. The scan then ends with this reason. */
export function stopScan(reason: Error): void {
  stop.abort(reason);
}

export function isScanStopped(): boolean {
  return stop.signal.aborted;
}

/** Returns the signal that `stopScan` aborts. */
export function scanSignal(): AbortSignal {
  return stop.signal;
}

/**
 * Call this after every request, with the error if there was no answer. Stops the scan when the backend cannot be
 * reached, so that thousands of requests do not each wait for their timeout.
 */
export function countUnanswered(error: Error | null): void {
  unanswered = error === null ? 0 : unanswered + 1;
  if (error !== null && unanswered >= MAX_UNANSWERED) stopScan(error);
}
