/** Finds the place of a segment in the playlists of a network. */
import { firstSegmentNumber } from '../../../util/firstSegmentNumber.js';
import { resourcePath } from './addresses.js';
import type { MediaKind, RelayEntry } from './entries.js';
import type { Segment } from './timeline.js';

const NEW_CLOCK_TAG = '\n#EXT-X-DISCONTINUITY\n';
const KINDS: readonly MediaKind[] = ['video', 'audio'];

/** Returns null for an address that is in no playlist, such as that of a key. */
export function findSegment(entry: RelayEntry, url: string): Segment | null {
  const path = resourcePath(entry.id, url);
  for (const kind of KINDS) {
    for (const playlist of [entry.lastPlaylists[kind] ?? '', entry.olderPlaylists[kind] ?? '']) {
      const at = playlist.indexOf(`\n${path}\n`);
      if (at < 0) continue;
      const before = playlist.slice(0, at).split('#EXTINF:');
      const number = firstSegmentNumber(playlist) + before.length - 2;
      const durationMs = (Number.parseFloat(before.at(-1) ?? '') || 0) * 1000;
      const tags = playlist.slice(Math.max(0, playlist.lastIndexOf('\n/', at - 1)), at + 1);
      return { kind, number, durationMs, isNewClock: tags.includes(NEW_CLOCK_TAG) };
    }
  }
  return null;
}
