/**
 * Handles the options that the user chose for a recording: the episode in its file name, and whether to
 * detect commercials.
 */
import { join } from 'node:path';
import { shell } from '../../shell/index.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';
import type { CaptureNameParts } from './recordingName.js';
import { isEpisodeNumber } from './recordingName.js';
import { tidySpaces } from './saveFolder.js';
import type { Schedule } from './schedule.js';

type EpisodeParts = Pick<CaptureNameParts, 'season' | 'episode' | 'episodeTitle'>;

interface StartOptions extends EpisodeParts {
  commercialDetection: boolean;
}

const EPISODE_TITLE_MAX = 512;
const MAX_IDS = 5000;

/** The ids of recordings without commercial detection, oldest first. */
const offList = createStateFile({
  path: () => join(shell().lifecycle.userDataDir, 'commercial-detection-off.json'),
  parse: parseOffList,
  toText: (ids) => JSON.stringify({ version: 1, recordingIds: [...ids] }),
  onWriteError: (error) =>
    console.warn('[recordingOptions] could not persist the commercial-detection off list', error),
});

/** Reads the options from the backend's response to a start. Missing ones get their defaults. */
export function readStartOptions(reply?: unknown): StartOptions {
  const body = asRecord(reply);
  const season = body.save_season ?? body.saveSeason;
  const episode = body.save_episode ?? body.saveEpisode;
  const title = body.save_episode_title ?? body.saveEpisodeTitle;
  const episodeTitle = typeof title === 'string' ? tidySpaces(title) : '';
  return {
    season: isEpisodeNumber(season) ? season : null,
    episode: isEpisodeNumber(episode) ? episode : null,
    episodeTitle: episodeTitle.length <= EPISODE_TITLE_MAX ? textOrNull(episodeTitle) : null,
    commercialDetection: (body.commercial_detection ?? body.commercialDetection) !== false,
  };
}

/** Returns the episode for the file name. For each part the user's value wins over the guide's. */
export function fileEpisodeParts(
  schedule: Pick<Schedule, 'seasonNumber' | 'episodeNumber' | 'episodeTitle'>,
  options: StartOptions,
): EpisodeParts {
  return {
    season: options.season ?? schedule.seasonNumber ?? null,
    episode: options.episode ?? schedule.episodeNumber ?? null,
    episodeTitle: options.episodeTitle ?? schedule.episodeTitle ?? null,
  };
}

/**
 * Returns false when commercial detection was turned off either at the start of the recording or at its
 * import.
 */
export function shouldDetectCommercials(startFlag: boolean | undefined, importAnswer: unknown): boolean {
  return startFlag !== false && asRecord(importAnswer).commercial_detection !== false;
}

export function isCommercialDetectionOff(recordingId: string | undefined): boolean {
  return recordingId !== undefined && offList.load().has(recordingId);
}

export function markCommercialDetectionOff(recordingId: string): void {
  const ids = offList.load();
  if (recordingId === '' || ids.has(recordingId)) return;
  offList.save(new Set([...ids, recordingId].slice(-MAX_IDS)));
}

function parseOffList(content: unknown): Set<string> {
  const { recordingIds } = asRecord(content);
  return new Set(Array.isArray(recordingIds) ? recordingIds.filter((id) => textOrNull(id) !== null) : []);
}
