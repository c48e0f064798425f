/** The waits between dials that keep failing: 1 s, doubled every time, at most 30 s. */

export const BACKOFF_INITIAL_MS = 1000;
export const BACKOFF_MAX_MS = 30_000;

export interface Backoff {
  /** The wait before the next dial, in milliseconds. */
  next(): number;
  /** The far end has accepted this agent: the next failure begins with the shortest wait again. */
  reset(): void;
}

export function createBackoff(): Backoff {
  let delayMs = BACKOFF_INITIAL_MS;
  return {
    next() {
      const current = delayMs;
      delayMs = Math.min(delayMs * 2, BACKOFF_MAX_MS);
      return current;
    },
    reset() {
      delayMs = BACKOFF_INITIAL_MS;
    },
  };
}

/** The backend's. Only its `hello_ack` proves that it took the session; a socket that opens may be refused at once. */
export const backendBackoff = createBackoff();
