/** Builds the name of a recording's file. */
import { NAME_MAX_BYTES, nameFromTitle } from './saveFolder.js';

export interface CaptureNameParts {
  date: string;
  title: string;
  season: number | null;
  episode: number | null;
  episodeTitle: string | null;
  /** The number of the capture when several have the same name; from 2. */
  copy?: number;
}

/** The largest season or episode number that a user may enter. Numbers from the guide have no limit. */
export const EPISODE_NUMBER_MAX = 999;

const SEPARATOR = ' - ';

/**
 * Returns a name such as "2026-03-14 - Evening News - S02E05 - Pilot (2).ts". Titles are shortened when the
 * name is too long.
 */
export function captureFileName(parts: CaptureNameParts, maxBytes = NAME_MAX_BYTES): string {
  const copy = parts.copy !== undefined && parts.copy > 1 ? ` (${parts.copy})` : '';
  const withTitles = (title: string, episodeTitle: string | null) =>
    `${parts.date}${SEPARATOR}${title}${episodeSuffix({ ...parts, episodeTitle })}${copy}.ts`;

  const room = maxBytes - Buffer.byteLength(withTitles('', null));
  const title = nameFromTitle(parts.title, room) || 'Unknown';
  const left = room - Buffer.byteLength(title) - SEPARATOR.length;
  return withTitles(title, nameFromTitle(parts.episodeTitle ?? '', left));
}

/** Returns the part of the file name after the title. */
export function episodeSuffix(parts: CaptureNameParts): string {
  const tag = episodeTag(parts.season, parts.episode);
  const title = nameFromTitle(parts.episodeTitle ?? '');
  return [tag, title].map((part) => part && `${SEPARATOR}${part}`).join('');
}

/** Returns a tag such as "S02E05"; empty unless both numbers are known. */
export function episodeTag(season: unknown, episode: unknown): string {
  if (!isCount(season) || !isCount(episode)) return '';
  const twoDigits = (number: number) => String(number).padStart(2, '0');
  return `S${twoDigits(season)}E${twoDigits(episode)}`;
}

export function isEpisodeNumber(value: unknown): value is number {
  return isCount(value) && value <= EPISODE_NUMBER_MAX;
}

function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0;
}
