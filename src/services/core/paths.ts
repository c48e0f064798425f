/** Returns the folders for recordings and live streams. */
import { dirname, join } from 'node:path';
import { appHome, config } from '../../config.js';
import { homeRecordingsDir, loadUserConfig } from './userConfig.js';

/** The names of the folders of live streams begin with this. */
export const STREAM_FOLDER_PREFIX = 'trevik-stream-';

export type RecordingsDirSource = 'env' | 'default' | 'config';

/** Returns the configured recordings folder, without accessing the disk. */
export function resolveRecordingsDir(): string {
  return config.forcedRecordingsDir ?? loadUserConfig().recordingsDir;
}

export function getRecordingsDirSource(): RecordingsDirSource {
  if (config.forcedRecordingsDir !== null) return 'env';
  return loadUserConfig().recordingsDir === homeRecordingsDir() ? 'default' : 'config';
}

export function resolveLiveBufferDir(): string {
  return config.liveBufferDir ?? join(dirname(resolveRecordingsDir()), 'LiveBuffer');
}

/** Returns the folder for files that can be created again from recordings and library files. */
export function getMediaCacheDir(): string {
  return join(appHome(), 'Trevik', '.cache');
}
