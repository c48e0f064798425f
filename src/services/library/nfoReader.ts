/** Identifies the film or series of a video from the `.nfo` files that media managers save beside it. */
import { dirname, extname, join, parse } from 'node:path';
import { readdir, readFile, stat } from '../core/drives.js';

const ROOTS = ['movie', 'tvshow', 'episodedetails'] as const;

interface NfoFacts {
  root: (typeof ROOTS)[number] | null;
  tmdbId: number | null;
}

/**
 * Caches what was read for earlier videos of the same batch: the text of each file under its path, and the number of
 * videos in each folder under "dir:" and its path.
 */
export type ReadCache = Map<string, Promise<string | null>>;

const MAX_NFO_BYTES = 64 * 1024; // larger files contain images
const VIDEO_EXT = new Set([
  '.mkv',
  '.mp4',
  '.m4v',
  '.avi',
  '.ts',
  '.m2ts',
  '.mov',
  '.wmv',
  '.mpg',
  '.mpeg',
  '.webm',
]);

/** Returns "tmdb:movie:<id>" or "tmdb:tv:<id>"; null when no `.nfo` file names one. Never rejects. */
export async function nfoTmdbRef(videoPath: string, cache: ReadCache = new Map()): Promise<string | null> {
  const folder = dirname(videoPath);
  const read = async (path: string) => parseNfo((await cached(cache, path, () => readNfo(path))) ?? '');

  const films = [join(folder, `${parse(videoPath).name}.nfo`)];
  // In a folder with several films, it is unknown which of them "movie.nfo" describes.
  if ((await cached(cache, `dir:${folder}`, () => countVideos(folder))) === '1')
    films.push(join(folder, 'movie.nfo'));
  for (const path of films) {
    const { root, tmdbId } = await read(path);
    if (root === 'movie' && tmdbId) return `tmdb:movie:${tmdbId}`;
    if (root === 'episodedetails') break; // items are matched to the series, not to the episode
  }
  for (const path of [join(folder, 'tvshow.nfo'), join(dirname(folder), 'tvshow.nfo')]) {
    const { root, tmdbId } = await read(path);
    if (root === 'tvshow' && tmdbId) return `tmdb:tv:${tmdbId}`;
  }
  return null;
}

/** Returns the facts in an `.nfo` file. All expressions must take linear time, even on 64 KiB of unclosed tags. */
export function parseNfo(xml: string): NfoFacts {
  const text = withoutActors(xml); // actors have ids of their own
  const root = /<\s*(movie|tvshow|episodedetails)(?!\w)/i.exec(text)?.[1]?.toLowerCase();
  const uniqueIds = text.matchAll(/<uniqueid\s([^<>]*)>\s*(\d{1,9})\s*<\/uniqueid\s*>/gi);
  const tmdbId =
    [...uniqueIds].find(([, attributes = '']) => /(?<!\S)type\s*=\s*(["'])tmdb\1/i.test(attributes))?.[2] ??
    /<tmdbid>\s*(\d{1,9})\s*<\/tmdbid\s*>/i.exec(text)?.[1];
  return {
    root: ROOTS.find((name) => name === root) ?? null,
    tmdbId: tmdbId === undefined ? null : Number(tmdbId),
  };
}

function withoutActors(xml: string): string {
  const [opening, closing] = [/<actor(?!\w)/gi, /<\/actor\s*>/gi];
  let kept = '';
  for (let from = 0; ; from = closing.lastIndex) {
    opening.lastIndex = from;
    const start = opening.exec(xml);
    closing.lastIndex = start?.index ?? 0;
    if (start === null || closing.exec(xml) === null) return kept + xml.slice(from);
    kept += xml.slice(from, start.index);
  }
}

function cached(cache: ReadCache, key: string, read: () => Promise<string | null>): Promise<string | null> {
  const known = cache.get(key) ?? read().catch(() => null);
  cache.set(key, known);
  return known;
}

async function readNfo(path: string): Promise<string | null> {
  const stats = await stat(path);
  return stats.isFile() && stats.size <= MAX_NFO_BYTES ? readFile(path, 'utf8') : null;
}

async function countVideos(folder: string): Promise<string> {
  const names = await readdir(folder);
  return String(names.filter((name) => VIDEO_EXT.has(extname(name).toLowerCase())).length);
}
