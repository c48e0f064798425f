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
  /** Batches of items that the backend did not take. */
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

/** The user, a quit or another account ended the scan. */
export class ScanCancelled extends Error {}

/** After this many requests in a row without any answer the backend counts as gone. */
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

/** Returns a function that sets the state at most once in `intervalMs`, because every change repaints the tray. */
export function createProgress(intervalMs: number): (next: ScanState) => void {
  let lastMs = -Infinity;
  return (next) => {
    const now = performance.now();
    if (now - lastMs <= intervalMs) return;
    lastMs = now;
    setScanState(next);
  };
}

/** Forgets an earlier request to stop. */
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

/** Is aborted by `stopScan`, with its reason. */
export function scanSignal(): AbortSignal {
  return stop.signal;
}

/**
 * Call this after every request, with the error when there was no answer. Stops the scan when the backend is gone:
 * otherwise each of thousands of requests would wait for its timeout.
 */
export function countUnanswered(error: Error | null): void {
  unanswered = error === null ? 0 : unanswered + 1;
  if (error !== null && unanswered >= MAX_UNANSWERED) stopScan(error);
}
