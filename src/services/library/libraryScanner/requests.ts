/** Sends the library scan's requests to the backend, and retries them when the backend limits their rate. */
import { setTimeout as delay } from 'node:timers/promises';
import { failedBody, failedHeader, failedStatus } from '../../../session/http.js';
import { countUnanswered, isScanStopped } from './state.js';

const RATE_LIMIT_MAX_RETRIES = 5;
const RATE_LIMIT_DEFAULT_SECONDS = 5;
const RATE_LIMIT_MIN_SECONDS = 1;
const RATE_LIMIT_MAX_SECONDS = 60;

/**
 * Returns the answer to a request. After a 429 the request is sent again, at most five times. Returns null when
 * `isStopped` is true before an attempt, and rejects with the last failure.
 */
export async function sendWithBackoff<T>(
  send: () => Promise<T>,
  isStopped: () => boolean = isScanStopped,
): Promise<T | null> {
  for (let retries = 0; !isStopped(); retries += 1) {
    try {
      return await sendCounted(send);
    } catch (error) {
      if (failedStatus(error) !== 429 || retries === RATE_LIMIT_MAX_RETRIES) throw error;
      await delay(parseRetryAfterSeconds(error) * 1000, undefined, { ref: false });
    }
  }
  return null;
}

/** Sends a request once. Too many requests in a row without an answer stop the scan. */
export async function sendCounted<T>(send: () => Promise<T>): Promise<T> {
  try {
    const answer = await send();
    countUnanswered(null);
    return answer;
  } catch (error) {
    countUnanswered(failedStatus(error) === null && error instanceof Error ? error : null);
    throw error;
  }
}

/** Returns how long to wait after a 429 before the next attempt. */
export function parseRetryAfterSeconds(error: unknown): number {
  const { retry_after_seconds: asked } = failedBody(error);
  const header = Number.parseInt(failedHeader(error, 'retry-after') ?? '', 10);
  const seconds = typeof asked === 'number' && Number.isFinite(asked) ? asked : header;
  if (Number.isNaN(seconds)) return RATE_LIMIT_DEFAULT_SECONDS;
  return Math.min(Math.max(seconds, RATE_LIMIT_MIN_SECONDS), RATE_LIMIT_MAX_SECONDS);
}
