/** Finds a network's stream before ffmpeg starts, because ffmpeg does not wait as long as a page takes to load. */
import { tveNetworkIdOf } from '../../tuners/channelSourceMap.js';
import type { HarvestFailure } from '../harvestResult.js';
import { DRM, failure } from '../harvestResult.js';
import type { MediaKind } from './entries.js';
import { entryOf, hasGoodHarvest } from './entries.js';
import { adoptPersistedFreeze } from './freezes.js';
import { harvestNetwork } from './harvests.js';
import { readMedia } from './media.js';
import { depsOf } from './playlistChannels.js';

export type PrepareResult = { ok: true } | HarvestFailure;

/**
 * Takes a network's id or its `tve:<id>` reference. If the result is `ok`, ffmpeg can start at once. Otherwise `reason` and
 * `detail` say why the network does not play. Never rejects.
 */
export async function prepareNetwork(reference: string): Promise<PrepareResult> {
  const id = tveNetworkIdOf(reference);
  if (id === null) return failure('no_stream', 'Not a TV provider channel.');
  const entry = entryOf(id);
  const deps = depsOf(entry);
  if (deps !== null) {
    entry.lastUse = deps.now();
    adoptPersistedFreeze(entry, entry.lastUse);
    if (hasGoodHarvest(entry)) {
      // The harvest may be hours old. If ffmpeg cannot read the playlist of the sound when it starts, a recording stays silent.
      const kinds: MediaKind[] = entry.renditions.audio === null ? ['video'] : ['video', 'audio'];
      const readings = await Promise.all(kinds.map((kind) => readMedia(deps, entry, kind)));
      if (readings.some(({ state }) => state === 'drm')) return DRM;
      if (readings.every(({ state }) => state === 'good')) return { ok: true };
    }
  }
  const result = await harvestNetwork(id, 'tune');
  return result.ok || hasGoodHarvest(entryOf(id)) ? { ok: true } : result;
}
