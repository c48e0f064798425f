/** Finds the file of a capture again when the user has renamed it or its folder. */
import { realpath } from '../../core/drives.js';
import { resolveRecordingsDir } from '../../core/paths.js';
import { noteRecordingFile } from '../../core/recordingsOnDisk.js';
import { openFilesOf } from '../../media/openFiles.js';
import { ensureFlatSymlink, findByIdentity, identityOf, releaseCapturePath } from '../captureFile.js';
import { noteFile } from '../programmes.js';
import type { ActiveRecording } from './state.js';

/**
 * Call this when a capture's file is missing. Returns true if it has another path, under which ffmpeg continues to write to it.
 * The recording then has the new path. Never rejects.
 */
export async function followMovedFile(recording: ActiveRecording): Promise<boolean> {
  const { attempt, fileId, filePath } = recording;
  if (fileId === null) return false;
  const find = async () => {
    // The file may be outside the recordings folder, or that folder itself was renamed.
    for (const open of await openFilesOf(recording.process))
      if (!isHidden(open) && (await identityOf(open)) === fileId) return open;
    return findByIdentity(fileId, await realpath(resolveRecordingsDir()));
  };
  const path = await find().catch(() => null); // the drive may be away
  if (path === null) {
    recording.fileId = null; // the search is slow, so a deleted file is not searched for again
    return false;
  }
  console.log(`[recorder] ${filePath} was moved to ${path}`);
  recording.filePath = path;
  noteFile(attempt, path);
  releaseCapturePath(filePath);
  for (const changed of [filePath, path]) void noteRecordingFile(changed);
  await ensureFlatSymlink(path, recording.flatLinkPath);
  return true;
}

/** Returns true for a path in a hidden folder. The trash is one, and a deleted recording is not kept. */
function isHidden(path: string): boolean {
  return path.includes('/.');
}
