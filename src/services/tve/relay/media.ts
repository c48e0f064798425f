/** Reads a network's media playlists, and keeps the last good ones for ffmpeg. */
import { errorText } from '../../../util/records.js';
import { logSafeUrl } from '../../tuners/channelSourceMap.js';
import { DRM } from '../harvestResult.js';
import { classifyEncryption, rewriteMediaPlaylist } from '../hlsPlaylist.js';
import { hasExpired, playlistState } from '../streamLife.js';
import type { FetchedText } from '../tveSession.js';
import { fetchText } from '../tveSession.js';
import { resourcePath } from './addresses.js';
import type { MediaKind, MediaReading, RelayEntry } from './entries.js';
import { freeze } from './freezes.js';
import { continueNumbers } from './numbering.js';
import type { RelayDeps } from './state.js';

/** Reads the current playlist into the entry. Callers share a running request, so that no older playlist arrives last. */
export function readMedia(deps: RelayDeps, entry: RelayEntry, kind: MediaKind): Promise<MediaReading> {
  entry.readings[kind] ??= requestMedia(deps, entry, kind).finally(() => {
    entry.readings[kind] = null;
  });
  return entry.readings[kind];
}

async function requestMedia(deps: RelayDeps, entry: RelayEntry, kind: MediaKind): Promise<MediaReading> {
  const uri = entry.renditions[kind]?.uri;
  if (!uri) return { state: 'unusable' };
  const answer = await fetchText(deps.fetch, uri, entry.headers, entry.cookies).catch((error: unknown) => {
    // ffmpeg asks every second, so an outage of the internet would soon replace the rest of the log.
    if (!entry.isUnreachable[kind])
      console.warn(`[tve] ${entry.id}: the ${kind} playlist is unreachable (${errorText(error)})`);
    return null;
  });
  entry.isUnreachable[kind] = answer === null;
  if (entry.renditions[kind] === null) return { state: 'unusable' }; // the user has signed out in the meantime
  const found = answer === null ? 'missing' : playlistState(answer);
  let isGood = false;
  if (answer !== null && found !== 'missing') {
    if (classifyEncryption(answer.text) === 'drm') {
      refuseDrm(deps, entry);
      return { state: 'drm' };
    }
    const before = entry.numbering[kind]?.next;
    isGood = storePlaylist(entry, kind, answer, deps.now());
    // A network that wants to know whether somebody is still watching can leave the playlist as it is.
    if (entry.numbering[kind]?.next !== before) {
      entry.lastGoodAt[kind] = deps.now();
      if (entry.address !== null) entry.lastFailure = null; // the server of a playlist channel has restarted
    }
  }
  const lastGoodAt = entry.lastGoodAt[kind];
  const stillMs = lastGoodAt - (entry.numbering[kind]?.endAt ?? lastGoodAt);
  if (!hasExpired(answer, lastGoodAt, deps.now(), stillMs)) return { state: isGood ? 'good' : 'unusable' };
  const outcome = { finished: 'ended', live: 'stands still', missing: answer?.status ?? 'unreachable' }[
    found
  ];
  return { state: 'expired', why: `${kind} playlist ${outcome}` };
}

/** Returns false if the playlist has an address that cannot be relayed. */
function storePlaylist(
  entry: RelayEntry,
  kind: MediaKind,
  { text, finalUrl }: FetchedText,
  now: number,
): boolean {
  try {
    const rewritten = rewriteMediaPlaylist(text, finalUrl, (url) => resourcePath(entry.id, url));
    const { playlist, numbering } = continueNumbers(rewritten, entry.numbering[kind], now);
    entry.lastPlaylists[kind] = playlist;
    entry.numbering[kind] = numbering;
    return true;
  } catch (error) {
    console.warn(
      `[tve] ${entry.id}: the playlist at ${logSafeUrl(finalUrl)} is refused (${errorText(error)})`,
    );
    return false;
  }
}

function refuseDrm(deps: RelayDeps, entry: RelayEntry): void {
  console.warn(`[tve] ${entry.id}: the running stream is now encrypted with DRM`);
  freeze(entry, DRM, deps.now());
  entry.lastResult = DRM;
  deps.onVerdict(entry.id, DRM);
}
