/** Lists the household's library items for the analyses, and finds the files of recordings. */
import { findRecording } from '../library/importedRecordings.js';
import type { LibraryItemRow } from '../library/libraryItems.js';
import { fetchItemPages } from '../library/libraryItems.js';

const MAX_PAGES = 50;

/** Yields up to 10,000 items. Rejects when the backend does not answer as it should. */
export async function* listAllItems(): AsyncGenerator<LibraryItemRow> {
  let pages = 0;
  for await (const page of fetchItemPages()) {
    yield* page;
    pages += 1;
    if (pages === MAX_PAGES) return;
  }
}

/** Returns the path under which a recording is played; null when its file is not on this computer. */
export async function recordingFile({ is_recording, recording_id }: LibraryItemRow): Promise<string | null> {
  return is_recording && recording_id ? findRecording(recording_id) : null;
}
