/** Finds a segment again whose token has expired since its playlist was read. Without it, a recording would have a gap. */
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
  const [found] = KINDS.flatMap((kind) => {
    const { first, paths } = segmentsOf(entry.lastPlaylists[kind]);
    const index = paths.indexOf(path);
    return index < 0 ? [] : [{ kind, number: first + index }];
  });
  await harvestNetwork(entry.id, why);
  if (found === undefined || (await readMedia(deps, entry, found.kind)).state !== 'good') return null;
  const { first, paths } = segmentsOf(entry.lastPlaylists[found.kind]);
  const renewed = paths[found.number - first];
  const token = renewed?.split('/').at(-1)?.split('?')[0];
  return token === undefined ? null : verifyResource(entry.id, token);
}

function segmentsOf(playlist: string | null): { first: number; paths: string[] } {
  const lines = (playlist ?? '').split('\n');
  const first = Number(/^#EXT-X-MEDIA-SEQUENCE:(\d+)/m.exec(playlist ?? '')?.[1] ?? 0);
  return { first, paths: lines.filter((line) => line !== '' && !line.startsWith('#')) };
}
