/** Computes the delays between failed connection attempts: 1 s, doubled each time, up to 30 s. */

export const BACKOFF_INITIAL_MS = 1000;
export const BACKOFF_MAX_MS = 30_000;

export interface Backoff {
  /** Returns the delay before the next attempt, in milliseconds. */
  next(): number;
  /** Call this after a successful connection. The next failure then has the shortest delay again. */
  reset(): void;
  /** Returns true when so many attempts in a row have failed that the delay has reached its maximum. */
  keepsFailing(): boolean;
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
    keepsFailing: () => delayMs === BACKOFF_MAX_MS,
  };
}

/**
 * The delays for the tunnel. Reset only by the backend's `hello_ack`, because it may refuse a socket after opening
 * it.
 */
export const backendBackoff = createBackoff();
