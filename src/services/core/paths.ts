/** Returns the folders for recordings and live streams. */
import { mkdirSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { appHome, config } from '../../config.js';
import { homeRecordingsDir, loadUserConfig } from './userConfig.js';
import { checkVolumePresence, driveAnswers, isDriveSilent } from './volumes.js';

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

/** Returns false while the drive of the recordings does not answer. Await this before a request reads recordings. */
export function recordingsDriveAnswers(): Promise<boolean> {
  return driveAnswers(resolveRecordingsDir());
}

/** Rejects while the drive of the recordings does not answer, because reading it would block the agent. */
export async function requireRecordingsDrive(): Promise<void> {
  if (!(await recordingsDriveAnswers())) throw new Error('the recordings drive does not answer');
}

/** The older form of `getRecordingsDir` in `recordingsDir.ts`, for modules that do not wait for it yet. */
export function getRecordingsDir(): string {
  const dir = resolveRecordingsDir();
  if (isDriveSilent(dir)) return dir; // the calls below would block the agent
  try {
    createRecordingsDir(dir);
    return realpathSync(dir);
  } catch {
    return dir;
  }
}

/** Creates the folder, unless its drive is absent: it would then be created on the startup disk. May throw. */
function createRecordingsDir(dir: string): void {
  if (!isDriveSilent(dir) && checkVolumePresence(dir).present) mkdirSync(dir, { recursive: true });
}
