/** Chooses a capture's folder below the recordings folder, and lists the folders that the user can choose. */
import type { Dirent } from 'node:fs';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { isInside } from '../../util/isInside.js';
import { errorCode, errorText } from '../../util/records.js';
import { ifThere, lstat, readdir, realpath, stat } from '../core/drives.js';
import { createOnDrive } from '../core/recordingsDir.js';
import { isFlatLinkName } from '../core/recordingsOnDisk.js';
import { checkFolderName, portableName, showFolderName } from './saveFolder.js';

type RequestedFolderVerdict = { ok: true; name: string; dir: string } | { ok: false; reason: string };

interface CaptureDirChoice {
  /** The folder's path; the folder exists. */
  dir: string;
  folder: string;
  /** True when the user's folder is used. */
  chosen: boolean;
  /** Why the folder that the user named is not used. */
  refusal: string | null;
}

interface RecordingFoldersListing {
  folders: { name: string }[];
  volumePresent: boolean;
  /** Only for display: players send back a name, never a path. */
  root: string;
  separator: string;
}

/**
 * Returns the folder of a capture and creates it if necessary. If a folder cannot be used, the recording goes
 * elsewhere.
 */
export async function resolveCaptureDir(
  root: string,
  requested: string | null,
  showTitle: string,
): Promise<CaptureDirChoice> {
  if (!requested) return showFolder(root, showTitle, null);
  const verdict = await checkRequestedFolder(root, requested);
  if (!verdict.ok) return showFolder(root, showTitle, verdict.reason);
  try {
    await createOnDrive(verdict.dir);
  } catch (error) {
    return showFolder(
      root,
      showTitle,
      `Could not create the folder: ${errorCode(error) ?? errorText(error)}`,
    );
  }
  return { dir: verdict.dir, folder: verdict.name, chosen: true, refusal: null };
}

/** Checks a requested folder. It must be directly below the root, even if it is a link. */
export async function checkRequestedFolder(
  root: string,
  requested: unknown,
): Promise<RequestedFolderVerdict> {
  const refuse = (reason: string): RequestedFolderVerdict => ({ ok: false, reason });
  const verdict = checkFolderName(requested);
  if (!verdict.ok) return verdict;
  const { name } = verdict;
  const dir = join(root, name);
  if (dirname(dir) !== resolve(root) || basename(dir) !== name) {
    return refuse('Folder does not resolve directly inside the recordings folder.');
  }
  const isLink = (await lstat(dir).catch(() => null))?.isSymbolicLink() ?? false;
  if (isLink && !isInside(await realPathOf(root), await realPathOf(dir))) {
    return refuse('Folder is a link to somewhere outside the recordings folder.');
  }
  const target = await stat(dir).catch(() => null);
  if (isLink && target === null) return refuse('Folder is a broken link.');
  if (target !== null && !target.isDirectory()) return refuse('A file with that name is in the way.');
  return { ok: true, name, dir };
}

/** Returns the folders for the record dialog. Each of them passes `checkRequestedFolder`. */
export async function listRecordingFolders(
  root: string,
  { volumePresent = true }: { volumePresent?: boolean } = {},
): Promise<RecordingFoldersListing> {
  const entries = volumePresent ? await readdir(root, { withFileTypes: true }).catch(() => []) : [];
  const names: string[] = [];
  for (const entry of entries) if (await isOffered(root, entry)) names.push(entry.name);
  const folders = names.sort((a, b) => a.localeCompare(b)).map((name) => ({ name }));
  return { folders, volumePresent, root: resolve(root), separator: sep };
}

async function isOffered(root: string, entry: Dirent): Promise<boolean> {
  const { name } = entry;
  // Each recording has a link here, too. Only the links to folders are worth a look at the drive.
  const isLink = entry.isSymbolicLink() && !isFlatLinkName(name);
  if (!isLink && !entry.isDirectory()) return false;
  const verdict = isLink ? await checkRequestedFolder(root, name) : checkFolderName(name);
  return verdict.ok && verdict.name === name; // the rule would change some names into that of another folder
}

async function showFolder(root: string, title: string, refusal: string | null): Promise<CaptureDirChoice> {
  const name = showFolderName(title);
  const folder = await createFolder(root, name === '.' || name === '..' ? 'Unknown' : name);
  return { dir: join(root, folder), folder, chosen: false, refusal };
}

/** Creates a folder and returns its name. If the drive does not take the name, the folder gets one that every drive takes. */
async function createFolder(root: string, name: string): Promise<string> {
  const portable = portableName(name);
  const [dir, portableDir] = [join(root, name), join(root, portable)];
  if (name !== portable) {
    // FAT drives remove a dot at the end without a word. Then both names lead to the same folder.
    const isTaken = createOnDrive(dir).then(async () => !(await isSameFolder(dir, portableDir)));
    if (await isTaken.catch(() => false)) return name;
  }
  await createOnDrive(portableDir); // the drive may have gone since it was checked
  return portable;
}

async function isSameFolder(dir: string, other: string): Promise<boolean> {
  return (await stat(dir)).ino === (await ifThere(stat(other)))?.ino;
}

function realPathOf(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}
