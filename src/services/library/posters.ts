/** Provides small posters for the list of recent recordings, from the backend's library. */
import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { asRecord } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { realpath } from '../core/drives.js';
import { resolveAgentId } from './libraryFolders.js';

const PAGE_SIZE = 100;
const MAX_PAGES = 3;
const REFRESH_INTERVAL_MS = 900_000;

/** The posters by the path that the library has for the file. */
let posters = new Map<string, string>();
const refresh = createRepeatedTask(refreshArtwork, {
  everyMs: REFRESH_INTERVAL_MS,
  firstAfterMs: 0,
  failure: '[posters] refresh failed',
});

export function startArtworkRefresh(): void {
  refresh.start();
}

export function stopArtworkRefresh(): void {
  refresh.stop();
}

/** Refreshes the posters once. If that fails (offline, signed out, no library), the old ones stay. */
export async function refreshArtwork(): Promise<void> {
  try {
    const agentId = await resolveAgentId();
    if (agentId !== null) posters = await fetchPosters(agentId);
  } catch {
    // Posters are not essential: the next refresh tries again.
  }
}

/** Returns the poster of a file without asking its drive. The path must contain no link. */
export function posterOfRealPath(filePath: string): string | undefined {
  return posters.get(filePath);
}

/** The library may use the file's real path, while the recorder uses one through a link. */
export async function getPosterFor(filePath: string): Promise<string | undefined> {
  if (posters.size === 0) return undefined;
  return posters.get(filePath) ?? posters.get(await realpath(filePath).catch(() => filePath));
}

/**
 * Returns the address of the same picture in another width; null for other hosts, because windows may only
 * load pictures from the image service.
 */
export function narrowTmdbWidth(address: string, width = 'w92'): string | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  const picture = /^\/t\/p\/(?:original|w\d+)\/(.+)$/.exec(url.pathname)?.[1];
  if (url.origin !== `https://${config.posterImageHost}` || picture === undefined) return null;
  return `${url.origin}/t/p/${width}/${picture}`;
}

async function fetchPosters(agentId: string): Promise<Map<string, string>> {
  const found = new Map<string, string>();
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const params = { agent_id: agentId, limit: PAGE_SIZE, offset: page * PAGE_SIZE };
    const { items } = asRecord((await getApiClient().get('/api/library/items', { params })).data);
    const rows = Array.isArray(items) ? items.map(asRecord) : [];
    for (const { source_path: path, poster_url: address } of rows) {
      const poster = typeof address === 'string' ? narrowTmdbWidth(address) : null;
      if (typeof path === 'string' && poster !== null) found.set(path, poster);
    }
    if (rows.length < PAGE_SIZE) break;
  }
  return found;
}
