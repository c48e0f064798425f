/** Remembers for each library item what must not be in its picture, so that the backend is seldom asked. */
import type { ItemMarker, LibraryItemRow } from '../library/libraryItems.js';
import { fetchItem, parseItemRow } from '../library/libraryItems.js';

export interface ItemFacts {
  /** Commercial breaks, intro and credits. */
  markers: ItemMarker[];
  /** True when the item has been searched for commercial breaks. */
  markersKnown: boolean;
  channel: string | null;
}

type Listed = Pick<LibraryItemRow, 'skip_markers' | 'segment_markers' | 'channel_number'>;

const FACTS_TTL_MS = 15 * 60_000;
/** Short, because a player may be waiting for the picture. */
const FACTS_TIMEOUT_MS = 8000;
const factsCache = new Map<string, { atMs: number; facts: ItemFacts }>();

/** Replaces what is known of an item. Only its channel stays known when the new facts have none. */
export function noteItemMarkers(itemId: string, listed: Listed): ItemFacts {
  const { skip_markers, segment_markers, channel_number } = listed;
  const facts = {
    markers: [...(skip_markers ?? []), ...(segment_markers ?? [])],
    markersKnown: Boolean(skip_markers),
    channel: channel_number ?? factsCache.get(itemId)?.facts.channel ?? null,
  };
  factsCache.set(itemId, { atMs: Date.now(), facts });
  return facts;
}

/**
 * Asks the backend if the known facts are older than `maxAgeMs`. Never rejects: without an answer of the backend, the markers are
 * unknown.
 */
export async function itemFacts(itemId: string, maxAgeMs = FACTS_TTL_MS): Promise<ItemFacts> {
  const known = factsCache.get(itemId);
  if (known && Date.now() - known.atMs < maxAgeMs) return known.facts;
  const row = await fetchItem(itemId, FACTS_TIMEOUT_MS).then(parseItemRow, () => null);
  return row ? noteItemMarkers(itemId, row) : { markers: [], markersKnown: false, channel: null };
}
