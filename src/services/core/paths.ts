/** Returns the folders for recordings and live streams, and checks whether a folder can be used for recordings. */
import { accessSync, constants, existsSync, mkdirSync, realpathSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { appHome, config } from '../../config.js';
import { isInside } from '../../util/isInside.js';
import { errorText } from '../../util/records.js';
import { changeUserConfig, homeRecordingsDir, loadUserConfig } from './userConfig.js';
import { checkVolumePresence, driveAnswers, isDriveSilent } from './volumes.js';

export type RecordingsDirSource = 'env' | 'default' | 'config';
export type FolderVerdict = { ok: true } | { ok: false; reason: string };

const SYSTEM_FOLDERS = ['/', '/System', '/Library', '/Volumes', '/private', '/tmp', '/var', '/etc', '/usr'];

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

/** Returns the real path of the recordings folder. Creates the folder when it is missing, unless its drive is absent. */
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
export function createRecordingsDir(dir: string): void {
  if (!isDriveSilent(dir) && checkVolumePresence(dir).present) mkdirSync(dir, { recursive: true });
}

export function setRecordingsDir(dir: string): void {
  changeUserConfig({ recordingsDir: dir });
  try {
    createRecordingsDir(dir);
  } catch {
    console.error(`[userConfig] Failed to mkdir ${dir}`);
  }
  if (config.forcedRecordingsDir !== null) {
    console.warn('[userConfig] TREVIK_RECORDINGS_DIR is set — it overrides the configured recordingsDir');
  }
  console.log(`[userConfig] recordingsDir → ${dir}`);
}

export function validateRecordingsDir(dir: string): FolderVerdict {
  const path = resolve(dir);
  const refuse = (reason: string): FolderVerdict => ({ ok: false, reason });
  if (isDriveSilent(dir)) return refuse(`${dir} does not answer`);
  if (SYSTEM_FOLDERS.includes(path)) return refuse(`${path} is a system directory`);
  const volume = checkVolumePresence(path);
  if (!volume.present) return refuse(volume.reason ?? `the drive holding ${path} is not mounted`);
  if (!existsSync(path) && isInside(appHome(), path)) {
    try {
      mkdirSync(path, { recursive: true });
    } catch (error) {
      return refuse(`could not create ${path}: ${errorText(error)}`);
    }
  }
  try {
    const stats = statSync(path, { throwIfNoEntry: false });
    if (!stats) return refuse(`${path} does not exist (is the drive mounted?)`);
    if (!stats.isDirectory()) return refuse(`${path} is not a directory`);
  } catch (error) {
    return refuse(`could not stat ${path}: ${errorText(error)}`);
  }
  try {
    accessSync(path, constants.W_OK);
  } catch {
    return refuse(`${path} is not writable`);
  }
  return { ok: true };
}
