/**
 * Finds the files of library items and subtitles by their ids in the backend.
 * These paths are untrusted: before opening one, pass it through `assertPathUnderEnabledFolder`, or `assertOwnRecording`
 * for a recording of this agent, and open the path that these return.
 */
import { getApiClient } from '../../session/api.js';
import { onAccountChange } from '../../session/auth.js';
import { failedStatus, failureMessage } from '../../session/http.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { createAccountMemory } from '../core/accountMemory.js';
import { fetchItem } from './libraryItems.js';

export interface WarmingOutcome {
  itemsWarmed: number;
  subtitlesWarmed: number;
  /** 1 when the request failed, otherwise 0. */
  errors: number;
}

interface Entry {
  path: string;
  /** When the backend last listed it, in epoch ms. */
  listedAtMs: number;
}

const STORE_AFTER_MS = 1000;

const emptyMaps = () => ({
  items: new Map<string, Entry>(),
  subtitles: new Map<string, Entry>(),
  /** The recording that an item shows; null for a film. */
  recordings: new Map<string, string | null>(),
  /** True when the backend has listed all entries in this run. Until then, those of an earlier run also count. */
  areListed: false,
});

/** Entries by id. A new account gets new maps, so that late answers for the previous account are not added to them. */
let maps = emptyMaps();
const memory = createAccountMemory('library-paths.json');
let storing: NodeJS.Timeout | null = null;

onAccountChange(() => {
  maps = emptyMaps();
});

/** Returns an item's reported path, from the map or else from the backend. */
export async function resolveItemSourcePath(itemId: string): Promise<string | null> {
  const { items } = maps;
  const known = pathOf('items', itemId);
  if (known !== null) return known;
  try {
    const path = textOrNull((await fetchItem(itemId)).source_path);
    if (path !== null) items.set(itemId, entryOf(path));
    return path;
  } catch (error) {
    if (failedStatus(error) !== 404)
      console.warn(`[libraryScanner] GET /library/items/${itemId} failed`, failureMessage(error));
    return null;
  }
}

/** Returns the id of the recording that the item shows, or null for a film. Asks the backend only once. */
export async function resolveItemRecordingId(itemId: string): Promise<string | null> {
  const { recordings } = maps;
  const known = recordings.get(itemId);
  if (known !== undefined) return known;
  const item = await fetchItem(itemId).catch(() => null);
  const recordingId = textOrNull(item?.recording_id);
  if (item !== null) recordings.set(itemId, recordingId);
  return recordingId;
}

export function resolveSubtitleSourcePath(subtitleId: string): string | null {
  return pathOf('subtitles', subtitleId);
}

/** Returns when the backend last listed the item, in epoch ms; 0 when that is unknown. */
export function itemListedAtMs(itemId: string): number {
  return maps.items.get(itemId)?.listedAtMs ?? 0;
}

export function registerLocalItem(itemId: string, sourcePath: string): void {
  maps.items.set(itemId, entryOf(sourcePath));
  storeSoon();
}

export function registerLocalSubtitle(subtitleId: string, sourcePath: string): void {
  maps.subtitles.set(subtitleId, entryOf(sourcePath));
  storeSoon();
}

export function forgetLocalSubtitle(subtitleId: string): void {
  maps.subtitles.delete(subtitleId);
  storeSoon();
}

/** Loads all paths from the backend, so that films play after a restart without a new scan. Never rejects. */
export async function warmLibraryMapsFromBackend(): Promise<WarmingOutcome> {
  const known = maps;
  const startedAt = Date.now();
  let reply: unknown;
  try {
    reply = (await getApiClient().get('/api/agent/library-warming')).data;
  } catch (error) {
    const status = failedStatus(error);
    const isFeatureOff = status === 404;
    if (!isFeatureOff) console.warn(`[libraryWarming] failed: ${status ?? 'ERR'} ${failureMessage(error)}`);
    return { itemsWarmed: 0, subtitlesWarmed: 0, errors: isFeatureOff ? 0 : 1 };
  }
  const { items, subtitles } = asRecord(reply);
  const [itemsWarmed, badItems] = addEntries(known.items, items);
  const [subtitlesWarmed, badSubtitles] = addEntries(known.subtitles, subtitles);
  console.log(
    `[libraryWarming] warmed ${itemsWarmed} items, ${subtitlesWarmed} subtitles in ${Date.now() - startedAt}ms`,
  );
  known.areListed = true;
  storeSoon();
  const malformed = badItems + badSubtitles;
  if (malformed > 0) console.warn(`[libraryWarming] skipped ${malformed} malformed entries`);
  return { itemsWarmed, subtitlesWarmed, errors: 0 };
}

function pathOf(kind: 'items' | 'subtitles', id: string): string | null {
  const known = maps[kind].get(id)?.path;
  if (known !== undefined || maps.areListed) return known ?? null;
  return textOrNull(asRecord(asRecord(memory.recall())[kind])[id]);
}

/** Stores the paths for a later start. A scan changes thousands of them within seconds, so they are written together. */
function storeSoon(): void {
  if (storing !== null) return;
  storing = setTimeout(() => {
    storing = null;
    const { areListed, items, subtitles } = maps;
    if (areListed) memory.store({ items: pathsOf(items), subtitles: pathsOf(subtitles) });
  }, STORE_AFTER_MS).unref();
}

function pathsOf(map: ReadonlyMap<string, Entry>): Record<string, string> {
  return Object.fromEntries([...map].map(([id, { path }]) => [id, path]));
}

/** Returns how many entries were added and how many were malformed. */
function addEntries(map: Map<string, Entry>, entries: unknown): [added: number, malformed: number] {
  const counts: [number, number] = [0, 0];
  for (const entry of Array.isArray(entries) ? entries : []) {
    const [id, path] = [textOrNull(asRecord(entry).id), textOrNull(asRecord(entry).source_path)];
    if (id !== null && path !== null) map.set(id, entryOf(path));
    counts[id !== null && path !== null ? 0 : 1] += 1;
  }
  return counts;
}

function entryOf(path: string): Entry {
  return { path, listedAtMs: Date.now() };
}
