/** Lists the household's library items for the analyses, and finds the files of recordings. */
import { access } from '../core/drives.js';
import type { LibraryItemRow } from '../library/libraryItems.js';
import { fetchItemPages } from '../library/libraryItems.js';
import { flatLinkPathOf } from '../recording/captureFile.js';

const MAX_PAGES = 50;

/** Yields up to 10,000 items. Rejects when the backend does not answer as it should. */
export async function* listedItems(): AsyncGenerator<LibraryItemRow> {
  let pages = 0;
  for await (const page of fetchItemPages()) {
    yield* page;
    pages += 1;
    if (pages === MAX_PAGES) return;
  }
}

/** Returns the path under which a recording is played; null when its file cannot be read on this computer. */
export async function recordingFile(
  { is_recording, recording_id }: LibraryItemRow,
  recordingsDir: string,
): Promise<string | null> {
  if (!is_recording || !recording_id) return null;
  const link = flatLinkPathOf(recordingsDir, recording_id);
  if (link === null) return null;
  return access(link).then(
    () => link,
    () => null,
  );
}
