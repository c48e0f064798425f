/** Decides from a network's responses whether its stream is still alive, or a new address must be found on its page. */
import { isFinished, isPlaylist } from './hlsPlaylist.js';

interface Response {
  status: number;
  /** The text of a playlist. */
  text?: string;
}

/** A finished playlist is that of an advert, or of a live stream that the network has ended. */
export type PlaylistState = 'live' | 'finished' | 'missing';

/** The statuses with which sites refuse addresses whose tokens have expired. */
const EXPIRED_STATUS = [401, 403, 404, 410];
/** Other failures often pass by themselves, and every new address costs a page load on the household's provider account. */
const PATIENCE_MS = 30_000;

export function playlistState({ status, text = '' }: Response): PlaylistState {
  if (status !== 200 || !isPlaylist(text)) return 'missing';
  return isFinished(text) ? 'finished' : 'live';
}

/**
 * Takes the response to a request for a playlist or segment, or null if there was none. `lastGoodAt` is the time when the
 * stream's playlist last had a new segment, or was found. `stillMs` tells for how long there had been no new segment when it was
 * found: a network that is off the air is then harvested less and less often.
 */
export function hasExpired(response: Response | null, lastGoodAt: number, now: number, stillMs = 0): boolean {
  if (response !== null && EXPIRED_STATUS.includes(response.status)) return true;
  if (response !== null && playlistState(response) === 'finished') return true;
  return Math.abs(now - lastGoodAt) >= Math.max(PATIENCE_MS, stillMs); // negative if the clock was set back
}
