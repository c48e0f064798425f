/** Converts the errors of a refused live start into responses. */
import {
  Atsc3TunersBusyError,
  ChannelUnavailableError,
  DrmChannelError,
  TunersBusyError,
} from '../../live/streamer.js';
import { currentTunerFacts } from '../tunerFacts.js';

export interface StartRefusal {
  status: number;
  body: { error: string; code?: string; retryAfterSec?: number };
  headers: Record<string, string>;
}

const ATSC3_RETRY_SEC = 10;

/** Rethrows all other errors. */
export function startRefusal(error: unknown): StartRefusal {
  if (error instanceof DrmChannelError) {
    const words = "This channel is encrypted by the broadcaster and can't be streamed";
    return { status: 403, body: { error: words, code: 'drm' }, headers: {} };
  }
  if (error instanceof Atsc3TunersBusyError) return retryLater(error.message, ATSC3_RETRY_SEC, 'atsc3_busy');
  if (error instanceof TunersBusyError) {
    const body = { error: error.message, code: 'tuners_busy', ...currentTunerFacts() };
    return { status: 503, body, headers: {} };
  }
  if (error instanceof ChannelUnavailableError)
    return retryLater(error.message, Math.max(1, Math.ceil(error.retryAfterMs / 1000)));
  throw error;
}

function retryLater(error: string, retryAfterSec: number, code?: string): StartRefusal {
  const body = { error, ...(code && { code }), retryAfterSec };
  return { status: 503, body, headers: { 'Retry-After': String(retryAfterSec) } };
}
