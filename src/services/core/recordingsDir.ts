/** Looks at the recordings folder on its drive, creates it, and checks whether a folder can be used for recordings. */
import { constants } from 'node:fs';
import { resolve } from 'node:path';
import { appHome, config } from '../../config.js';
import { isInside } from '../../util/isInside.js';
import { errorText } from '../../util/records.js';
import { checkVolumePresence } from './driveState.js';
import { access, exists, ifThere, mkdir, realpath, stat } from './drives.js';
import { resolveRecordingsDir } from './paths.js';
import { changeUserConfig } from './userConfig.js';

export type FolderVerdict = { ok: true } | { ok: false; reason: string };

const SYSTEM_FOLDERS = ['/', '/System', '/Library', '/Volumes', '/private', '/tmp', '/var', '/etc', '/usr'];

/** Returns the real path of the recordings folder. Creates the folder when it is missing, unless its drive is absent. */
export async function getRecordingsDir(): Promise<string> {
  const dir = resolveRecordingsDir();
  await createOnDrive(dir).catch(() => {});
  return realpath(dir).catch(() => dir);
}

/**
 * Creates a folder, unless its drive is absent: the folder would then be created on the startup disk. Rejects when that is
 * the case, and when the folder cannot be created.
 */
export async function createOnDrive(dir: string): Promise<void> {
  const { present, reason } = await checkVolumePresence(dir);
  if (!present) throw new Error(reason ?? `the drive holding ${dir} is not mounted`);
  await mkdir(dir, { recursive: true });
}

export async function setRecordingsDir(dir: string): Promise<void> {
  changeUserConfig({ recordingsDir: dir });
  await createOnDrive(dir).catch(() => console.error(`[userConfig] Failed to mkdir ${dir}`));
  if (config.forcedRecordingsDir !== null) {
    console.warn('[userConfig] TREVIK_RECORDINGS_DIR is set — it overrides the configured recordingsDir');
  }
  console.log(`[userConfig] recordingsDir → ${dir}`);
}

export async function validateRecordingsDir(dir: string): Promise<FolderVerdict> {
  const path = resolve(dir);
  const refuse = (reason: string): FolderVerdict => ({ ok: false, reason });
  if (SYSTEM_FOLDERS.includes(path)) return refuse(`${path} is a system directory`);
  const volume = await checkVolumePresence(path);
  if (!volume.present) return refuse(volume.reason ?? `the drive holding ${path} is not mounted`);
  try {
    if (isInside(appHome(), path) && !(await exists(path))) await mkdir(path, { recursive: true });
  } catch (error) {
    return refuse(`could not create ${path}: ${errorText(error)}`);
  }
  try {
    const stats = await ifThere(stat(path));
    if (stats === null) return refuse(`${path} does not exist (is the drive mounted?)`);
    if (!stats.isDirectory()) return refuse(`${path} is not a directory`);
  } catch (error) {
    return refuse(`could not stat ${path}: ${errorText(error)}`);
  }
  try {
    await access(path, constants.W_OK);
  } catch {
    return refuse(`${path} is not writable`);
  }
  return { ok: true };
}
