/** Finds a segment again whose token has expired since its playlist was read. Without it, a recording would have a gap. */
import { firstSegmentNumber } from '../../../util/firstSegmentNumber.js';
import { verifyResource } from './addresses.js';
import type { RelayEntry } from './entries.js';
import { harvestNetwork } from './harvests.js';
import { readMedia } from './media.js';
import { findSegment } from './segments.js';
import type { RelayDeps } from './state.js';

/** Harvests the network. Returns the segment's new address, or null if the new playlist does not have the segment. */
export async function renewAddress(
  deps: RelayDeps,
  entry: RelayEntry,
  url: string,
  why: string,
): Promise<string | null> {
  const found = findSegment(entry, url);
  await harvestNetwork(entry.id, why);
  if (found === null || (await readMedia(deps, entry, found.kind)).state !== 'good') return null;
  const renewed = entry.lastPlaylists[found.kind];
  const renewedPath = segmentsOf(renewed)[found.number - firstSegmentNumber(renewed ?? '')] ?? '';
  const [, token = ''] = /([^/]+)\?/.exec(renewedPath) ?? [];
  return verifyResource(entry.id, token);
}

function segmentsOf(playlist: string | null): string[] {
  return (playlist ?? '').split('\n').filter((line) => line !== '' && !line.startsWith('#'));
}
