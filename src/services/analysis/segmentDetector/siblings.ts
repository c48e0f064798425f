/** Finds the episodes of a series among the library items, and those with which an episode is compared. */
import type { LibraryItemRow } from '../../library/libraryItems.js';

const MIN_DURATION_S = 120;
const MAX_SIBLINGS = 4;
const DAY_MS = 86_400_000;
const NOT_EPISODIC = /\bsports?\b|\bnews\b|football|baseball|basketball|hockey|soccer/i;

/** Returns the episodes of each series that has at least two, in the order of the list. */
export function groupEpisodes(items: readonly LibraryItemRow[]): LibraryItemRow[][] {
  const groups = new Map<string, LibraryItemRow[]>();
  for (const item of items) {
    const key = isEpisodic(item) && (item.duration_seconds ?? 0) > MIN_DURATION_S ? seriesKey(item) : null;
    if (key !== null) groups.set(key, [...(groups.get(key) ?? []), item]);
  }
  return [...groups.values()].filter((group) => group.length >= 2);
}

/** Returns up to four other episodes, the nearest first: by number in the same season, else by date. */
export function pickSiblings(target: LibraryItemRow, group: readonly LibraryItemRow[]): LibraryItemRow[] {
  return group
    .filter((item) => item.id !== target.id && !isSameEpisode(item, target))
    .map((item) => ({ item, distance: distanceOf(item, target) }))
    .sort((a, b) => a.distance - b.distance)
    .slice(0, MAX_SIBLINGS)
    .map(({ item }) => item);
}

function isEpisodic({ category = '', season, episode, is_recording }: LibraryItemRow): boolean {
  return (
    !NOT_EPISODIC.test(category) && (season !== undefined || episode !== undefined || is_recording === true)
  );
}

function seriesKey({ tmdb_id, program_title, title_clean }: LibraryItemRow): string | null {
  if (tmdb_id) return `tmdb:${tmdb_id}`;
  const title = normTitle(program_title) || normTitle(title_clean);
  return title ? `title:${title}` : null;
}

function normTitle(title = ''): string {
  return title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();
}

function isSameEpisode(a: LibraryItemRow, b: LibraryItemRow): boolean {
  return (
    a.season !== undefined && a.episode !== undefined && a.season === b.season && a.episode === b.episode
  );
}

function distanceOf(item: LibraryItemRow, target: LibraryItemRow): number {
  const isSameSeason = target.season !== undefined && item.season === target.season;
  if (isSameSeason && item.episode !== undefined && target.episode !== undefined)
    return Math.abs(item.episode - target.episode);
  const addedAt = Date.parse(item.added_at ?? '');
  const days = Math.abs(addedAt - (Date.parse(target.added_at ?? '') || 0)) / DAY_MS;
  return 1000 + (Number.isNaN(days) ? 1_000_000 : days);
}
