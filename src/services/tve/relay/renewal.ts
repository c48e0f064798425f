/** Finds a segment again whose token has expired since its playlist was read. Without it, a recording would have a gap. */
import { firstSegmentNumber } from '../../../util/firstSegmentNumber.js';
import { resourcePath, verifyResource } from './addresses.js';
import type { MediaKind, RelayEntry } from './entries.js';
import { harvestNetwork } from './harvests.js';
import { readMedia } from './media.js';
import type { RelayDeps } from './state.js';

const KINDS: readonly MediaKind[] = ['video', 'audio'];

/** Harvests the network. Returns the segment's new address, or null if the new playlist does not have the segment. */
export async function renewAddress(
  deps: RelayDeps,
  entry: RelayEntry,
  url: string,
  why: string,
): Promise<string | null> {
  const path = resourcePath(entry.id, url);
  const [found] = KINDS.flatMap((kind) =>
    [entry.lastPlaylists[kind], entry.olderPlaylists[kind]].flatMap((playlist) => {
      const index = segmentsOf(playlist).indexOf(path);
      return index < 0 ? [] : [{ kind, number: firstSegmentNumber(playlist ?? '') + index }];
    }),
  );
  await harvestNetwork(entry.id, why);
  if (found === undefined || (await readMedia(deps, entry, found.kind)).state !== 'good') return null;
  const renewed = entry.lastPlaylists[found.kind];
  const renewedPath = segmentsOf(renewed)[found.number - firstSegmentNumber(renewed ?? '')] ?? '';
  const [, token = ''] = /([^/]+)\?/.exec(renewedPath) ?? [];
  return verifyResource(entry.id, token);
}

function segmentsOf(playlist: string | null): string[] {
  return (playlist ?? '').split('\n').filter((line) => line !== '' && !line.startsWith('#'));
}
