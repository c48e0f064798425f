/** How far the library scan has come, and whether it is to stop. */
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

/** So many requests in a row without any answer mean that the backend is gone. */
const MAX_UNANSWERED = 8;

let state: ScanState = { phase: 'idle', lastResult: null };
const listeners = new Set<(state: ScanState) => void>();

let stop = new AbortController();
let unanswered = 0;

export function getScanState(): ScanState {
  return state;
}

/** Calls the listener at every change; the returned function ends that. */
export function onScanStateChange(listener: (state: ScanState) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function setScanState(next: ScanState): void {
  state = next;
  for (const listener of listeners) listener(next);
}

/** Returns a function that sets the state at most once in `intervalMs`: every change repaints the tray. */
export function createProgress(intervalMs: number): (next: ScanState) => void {
  let lastMs = -Infinity;
  return (next) => {
    const now = performance.now();
    if (now - lastMs <= intervalMs) return;
    lastMs = now;
    setScanState(next);
  };
}

export function allowScan(): void {
  stop = new AbortController();
  unanswered = 0;
}

/** The steps of the scan end as soon as they can, and the scan with this reason. */
export function stopScan(reason: Error): void {
  stop.abort(reason);
}

export function isScanStopped(): boolean {
  return stop.signal.aborted;
}

/** Aborted when the scan is to stop. */
export function scanSignal(): AbortSignal {
  return stop.signal;
}

/** Gives up a scan whose backend has gone: thousands of requests would each wait for their timeout. */
export function countUnanswered(error: Error | null): void {
  unanswered = error === null ? 0 : unanswered + 1;
  if (error !== null && unanswered >= MAX_UNANSWERED) stopScan(error);
}
