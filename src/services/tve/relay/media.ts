/** Reads a network's media playlists, and keeps the last good ones for ffmpeg. */
import { errorText } from '../../../util/records.js';
import { logSafeUrl } from '../../tuners/channelSourceMap.js';
import { DRM } from '../harvestResult.js';
import { classifyEncryption, isPlaylist, rewriteMediaPlaylist } from '../hlsPlaylist.js';
import type { FetchedText } from '../tveSession.js';
import { readText } from '../tveSession.js';
import { resourcePath } from './addresses.js';
import type { MediaKind, MediaReading, RelayEntry } from './entries.js';
import { freeze } from './freezes.js';
import { continueNumbers } from './numbering.js';
import type { RelayDeps } from './state.js';

const EXPIRED_STATUS = [401, 403, 404, 410];

export function isExpired(status: number): boolean {
  return EXPIRED_STATUS.includes(status);
}

/** Reads the current playlist into the entry. Callers share a running request, so that no older playlist arrives last. */
export function readMedia(deps: RelayDeps, entry: RelayEntry, kind: MediaKind): Promise<MediaReading> {
  entry.readings[kind] ??= requestMedia(deps, entry, kind).finally(() => {
    entry.readings[kind] = null;
  });
  return entry.readings[kind];
}

async function requestMedia(deps: RelayDeps, entry: RelayEntry, kind: MediaKind): Promise<MediaReading> {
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
  // After a sign-out in the meantime, the playlist must not be stored.
  if (status !== 200 || !isPlaylist(text) || entry.renditions[kind] === null)
    return { state: 'unusable', why };
  if (classifyEncryption(text) === 'drm') {
    refuseDrm(deps, entry);
    return { state: 'drm', why };
  }
  try {
    const rewritten = rewriteMediaPlaylist(text, finalUrl, (url) => resourcePath(entry.id, url));
    const { playlist, numbering } = continueNumbers(rewritten, entry.numbering[kind], deps.now());
    entry.lastPlaylists[kind] = playlist;
    entry.numbering[kind] = numbering;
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
