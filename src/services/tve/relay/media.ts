/** Reads a network's media playlists, and keeps the last good ones for ffmpeg. */
import { logSafeUrl } from '../../tuners/channelSourceMap.js';
import { errorText } from '../../util/records.js';
import { freeze } from '../freezes.js';
import { DRM } from '../harvestResult.js';
import { classifyEncryption, isPlaylist, rewriteMediaPlaylist } from '../hlsPlaylist.js';
import type { FetchedText } from '../tveSession.js';
import { readText } from '../tveSession.js';
import { resourcePath } from './addresses.js';
import type { MediaKind, RelayEntry } from './entries.js';
import type { RelayDeps } from './state.js';

export type MediaState =
  /** The entry holds the playlist of this moment. */
  | 'good'
  /** It turned out to be encrypted; the network is refused. */
  | 'drm'
  /** The stream's tokens have died, or nothing answers. */
  | 'expired'
  | 'unusable';

const EXPIRED_STATUS = [401, 403, 404, 410];

export function isExpired(status: number): boolean {
  return EXPIRED_STATUS.includes(status);
}

/** `why` names what went wrong, without any address. */
export async function readMedia(
  deps: RelayDeps,
  entry: RelayEntry,
  kind: MediaKind,
): Promise<{ state: MediaState; why: string }> {
  const uri = entry.renditions[kind]?.uri;
  if (!uri) return { state: 'unusable', why: `no ${kind} playlist` };
  let answer: FetchedText;
  try {
    answer = await readText(deps.fetch, uri, entry.headers);
  } catch (error) {
    console.warn(`[tve] ${entry.id}: the ${kind} playlist is unreachable (${errorText(error)})`);
    return { state: 'expired', why: `${kind} playlist unreachable` };
  }
  const { status, text, finalUrl } = answer;
  const why = `${kind} playlist ${status}`;
  if (isExpired(status)) return { state: 'expired', why };
  // A sign-out in the meantime has dropped the harvest; nothing of it may come back.
  if (status !== 200 || !isPlaylist(text) || entry.renditions[kind] === null)
    return { state: 'unusable', why };
  if (classifyEncryption(text) === 'drm') {
    refuseDrm(deps, entry);
    return { state: 'drm', why };
  }
  try {
    entry.lastPlaylists[kind] = rewriteMediaPlaylist(text, finalUrl, (url) => resourcePath(entry.id, url));
    return { state: 'good', why };
  } catch (error) {
    console.warn(
      `[tve] ${entry.id}: the playlist at ${logSafeUrl(finalUrl)} is refused (${errorText(error)})`,
    );
    return { state: 'unusable', why };
  }
}

function refuseDrm(deps: RelayDeps, entry: RelayEntry): void {
  console.warn(`[tve] ${entry.id}: the running stream is now encrypted with DRM`);
  freeze(entry, DRM, deps.now());
  entry.lastResult = DRM;
  deps.onVerdict(entry.id, DRM);
}
