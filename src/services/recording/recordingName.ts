/** The one rule for the name of a recording's file. */
import { NAME_MAX_BYTES, nameFromTitle } from './saveFolder.js';

export interface CaptureNameParts {
  date: string;
  title: string;
  season: number | null;
  episode: number | null;
  episodeTitle: string | null;
  /** Which capture of the same name this is, from the second on. */
  copy?: number;
}

/** The largest season or episode number that a user may give; a guide's numbers have no limit. */
export const EPISODE_NUMBER_MAX = 999;

const SEPARATOR = ' - ';

/** "2026-03-14 - Evening News - S02E05 - Pilot (2).ts", whose titles give way when it gets too long for a disk. */
export function captureFileName(parts: CaptureNameParts): string {
  const copy = parts.copy !== undefined && parts.copy > 1 ? ` (${parts.copy})` : '';
  const withTitles = (title: string, episodeTitle: string | null) =>
    `${parts.date}${SEPARATOR}${title}${episodeSuffix({ ...parts, episodeTitle })}${copy}.ts`;

  const room = NAME_MAX_BYTES - Buffer.byteLength(withTitles('', null));
  const title = nameFromTitle(parts.title, room) || 'Unknown';
  const left = room - Buffer.byteLength(title) - SEPARATOR.length;
  return withTitles(title, nameFromTitle(parts.episodeTitle ?? '', left));
}

/** What follows the title in the file name. */
export function episodeSuffix(parts: CaptureNameParts): string {
  const tag = episodeTag(parts.season, parts.episode);
  const title = nameFromTitle(parts.episodeTitle ?? '');
  return [tag, title].map((part) => part && `${SEPARATOR}${part}`).join('');
}

/** "S02E05"; empty unless both numbers are there. */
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
