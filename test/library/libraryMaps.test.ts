/*
 * Checks the lookup of source paths by item and subtitle id. The maps learn a path in three ways:
 * from a request for one unknown item, from warming with the backend's list, or from a local
 * registration. Counting the single-item requests shows which answers came from memory.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LibraryHousehold } from './libraryHousehold.js';
import { startLibraryHousehold } from './libraryHousehold.js';

let home: LibraryHousehold;
let maps: typeof import('../../src/services/library/libraryMaps.js');

beforeEach(async () => {
  home = await startLibraryHousehold();
  maps = await import('../../src/services/library/libraryMaps.js');
  home.backend.libraryItems.items.push({
    id: 'film',
    source_path: '/films/Film.mkv',
    subtitles: [{ id: 'french', source_path: '/films/Film.fr.srt' }],
  });
});
afterEach(() => home.close());

const asked = () => home.backend.received('GET /api/library/items/:id').length;

test('requests an unknown item from the backend, and caches its path if it exists', async () => {
  const warnings = vi.spyOn(console, 'warn');
  expect(await maps.resolveItemSourcePath('film')).toBe('/films/Film.mkv');
  expect(await maps.resolveItemSourcePath('film')).toBe('/films/Film.mkv');
  expect(asked()).toBe(1);
  expect(await maps.resolveItemSourcePath('unknown/../id')).toBeNull();
  // A missing item is not remembered, so both calls reach the backend: 1 request for the film and
  // 2 for this id make 3.
  expect(await maps.resolveItemSourcePath('unknown/../id')).toBeNull();
  // The id is encoded, so its slashes cannot turn the request into one for another path.
  expect(home.backend.requests.at(-1)?.path).toBe('/api/library/items/unknown%2F..%2Fid');
  expect(asked()).toBe(3);
  expect(warnings).not.toHaveBeenCalled();
  home.backend.setFault('GET /api/library/items/:id', { status: 500, body: { error: 'broken' } });
  expect(await maps.resolveItemSourcePath('another')).toBeNull();
  expect(warnings).toHaveBeenCalledWith('[libraryScanner] GET /library/items/another failed', 'broken');
});

test('warming adds the items and subtitles of the backend to the known ones, and keeps them when a later one fails', async () => {
  const log = vi.spyOn(console, 'log');
  const warnings = vi.spyOn(console, 'warn');
  expect(maps.resolveSubtitleSourcePath('french')).toBeNull();
  maps.registerLocalItem('recording', '/tv/News.ts');
  // This entry is skipped as malformed: of two items one is warmed, a warning reports the other,
  // and `errors` stays at 0.
  home.backend.libraryItems.items.push({ id: '', source_path: '/films/Nameless.mkv' });
  expect(await maps.warmLibraryMapsFromBackend()).toEqual({ itemsWarmed: 1, subtitlesWarmed: 1, errors: 0 });
  expect(maps.resolveSubtitleSourcePath('french')).toBe('/films/Film.fr.srt');
  expect(await maps.resolveItemSourcePath('film')).toBe('/films/Film.mkv');
  expect(await maps.resolveItemSourcePath('recording')).toBe('/tv/News.ts');
  expect(asked()).toBe(0);
  expect(log).toHaveBeenCalledWith(expect.stringMatching(/warmed 1 items, 1 subtitles in \d+ms$/));
  expect(warnings).toHaveBeenCalledWith('[libraryWarming] skipped 1 malformed entries');

  // A 404 does not count as an error, while an unreachable backend does. Neither clears the maps,
  // so the subtitle still resolves at the end.
  home.backend.setFault('GET /api/agent/library-warming', { status: 404 });
  expect(await maps.warmLibraryMapsFromBackend()).toMatchObject({ errors: 0 });
  home.backend.setFault('GET /api/agent/library-warming', 'down');
  expect(await maps.warmLibraryMapsFromBackend()).toMatchObject({ errors: 1 });
  expect(maps.resolveSubtitleSourcePath('french')).toBe('/films/Film.fr.srt');
});
