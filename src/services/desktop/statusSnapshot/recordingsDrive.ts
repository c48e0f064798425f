/** Reads the recordings drive for the windows, which never wait for it longer than a moment. */
import { settledWithin } from '../../../util/settledWithin.js';
import { resolveRecordingsDir } from '../../core/paths.js';

/** Healthy drives answer much faster. A sleeping one needs several seconds. */
const MOMENT_MS = 500;

/**
 * Returns a function that reads something on the recordings drive. While the drive takes longer than a moment, that function
 * resolves with the previous answer, or with null if there is none for this recordings folder.
 */
export function createDriveReader<T>(read: () => Promise<T>): () => Promise<T | null> {
  let folder = '';
  let latest: T | null = null;
  let reading: Promise<void> | null = null;

  const startReading = () => {
    const note = (answer: T | null) => {
      if (reading !== current) return; // another folder has been chosen
      latest = answer;
      reading = null;
    };
    const current: Promise<void> = read().then(note, () => note(null));
    return current;
  };
  return async () => {
    if (folder !== resolveRecordingsDir()) {
      folder = resolveRecordingsDir();
      latest = null;
      reading = null;
    }
    reading ??= startReading();
    await settledWithin(reading, MOMENT_MS);
    return latest;
  };
}
