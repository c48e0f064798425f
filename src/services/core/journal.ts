/**
 * Keeps small files in the folder of the media caches. That folder can be on a drive that sleeps or is switched off, because
 * people with a small system disk move it. Nobody waits for that drive: the files are read once, when it answers. Changes hold
 * at once, and are written in the background.
 */
import { dirname, join } from 'node:path';
import { forEachLimited } from '../../util/limit.js';
import { orNull } from '../../util/orNull.js';
import { errorText } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { createTaskQueue } from '../../util/taskQueue.js';
import { checkVolumePresence } from './driveState.js';
import { DriveSilentError, ifThere, readdir, readFile, rename, rm, writeFile } from './drives.js';
import { getMediaCacheDir } from './paths.js';
import { createOnDrive } from './recordingsDir.js';

export interface Journal<T> {
  /** The entries by key. Until the files have been read, only those of this run. */
  readonly entries: ReadonlyMap<string, T>;
  readonly isRead: boolean;
  set(key: string, entry: T): void;
  delete(key: string): void;
  /**
   * Resolves with true when the files have been read, and with false when their drive is absent or does not answer. They are
   * then read later.
   */
  read(): Promise<boolean>;
}

interface Storage<T> {
  /** The folder of the files, in the folder of the media caches. */
  folder: string;
  listFiles(): Promise<string[]>;
  /** Returns the name of the file that holds an entry. */
  fileOf(key: string): string;
  /** Returns the entries of a file. The content is null when the file is damaged. */
  parse(content: unknown, name: string): Iterable<readonly [key: string, entry: T]>;
  /** Returns the text of a file, or null when it is to be deleted. */
  textOf(name: string, entries: ReadonlyMap<string, T>): string | null;
  /** Logs that a file could not be written. Called once, and again only after a write has succeeded. */
  onWriteError(error: unknown, name: string): void;
}

/** A file for each entry. Its name is the entry's key, which ends in ".json". */
interface FolderOptions<T> extends Pick<Storage<T>, 'folder' | 'onWriteError'> {
  parse(content: unknown): T;
}

/** One file for all entries. */
interface FileOptions<T> extends Pick<Storage<T>, 'onWriteError'> {
  name: string;
  parse(content: unknown): Iterable<readonly [key: string, entry: T]>;
  toText(entries: ReadonlyMap<string, T>): string;
}

const READS_AT_ONCE = 4;
const RETRY_MS = 10_000;

const journals: Journal<unknown>[] = [];

/** Reads all journals. Resolves with false when their drive is absent or does not answer. */
export async function readJournals(): Promise<boolean> {
  const areRead = await Promise.all(journals.map((journal) => journal.read()));
  return areRead.every(Boolean);
}

export function createJournalFolder<T>({ folder, parse, onWriteError }: FolderOptions<T>): Journal<T> {
  return createJournal({
    folder,
    listFiles: async () => {
      const names = (await ifThere(readdir(join(getMediaCacheDir(), folder)))) ?? [];
      return names.filter((name) => name.endsWith('.json'));
    },
    fileOf: (key) => key,
    parse: (content, name) => [[name, parse(content)]],
    textOf: (name, entries) => (entries.has(name) ? `${JSON.stringify(entries.get(name), null, 2)}\n` : null),
    onWriteError,
  });
}

export function createJournalFile<T>({ name, parse, toText, onWriteError }: FileOptions<T>): Journal<T> {
  return createJournal({
    folder: '',
    listFiles: async () => [name],
    fileOf: () => name,
    parse,
    textOf: (_, entries) => toText(entries),
    onWriteError,
  });
}

/** Returns the text of a file in the media caches, or null when there is none. Rejects when its drive does not answer. */
export function readCacheFile(path: string): Promise<string | null> {
  return ifThere(readFile(path, 'utf8'));
}

/** Writes a temporary file beside the target and renames it, so that a reader never sees half a file. */
export async function writeCacheFile(path: string, content: string): Promise<void> {
  const temporary = `${path}.${process.pid}.tmp`;
  await createOnDrive(dirname(path));
  try {
    await writeFile(temporary, content);
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

function createJournal<T>(storage: Storage<T>): Journal<T> {
  const { listFiles, fileOf, parse, textOf, onWriteError } = storage;
  const entries = new Map<string, T>();
  /** The keys that were set or deleted before the files had been read. */
  const newer = new Set<string>();
  const unwritten = new Set<string>();
  const inTurn = createTaskQueue();
  let isRead = false;
  /** Runs after a failure, until the drive answers. */
  const retries = createRepeatedTask(() => update(), {
    everyMs: RETRY_MS,
    failure: '[journal] retry failed',
  });

  const pathOf = (name: string) => join(getMediaCacheDir(), storage.folder, name);

  const readFiles = async () => {
    const found: (readonly [string, T])[] = [];
    await forEachLimited(await listFiles(), READS_AT_ONCE, async (name) => {
      try {
        const text = await readCacheFile(pathOf(name));
        if (text !== null)
          found.push(
            ...parse(
              orNull(() => JSON.parse(text)),
              name,
            ),
          );
      } catch (error) {
        if (error instanceof DriveSilentError) throw error;
        console.warn(`[journal] could not read ${pathOf(name)}`, errorText(error));
      }
    });
    // Checked last: a folder without its drive can be an empty mount point.
    const { present, reason } = await checkVolumePresence(pathOf(''));
    if (!present) throw new Error(reason ?? 'its drive is not mounted');
    for (const [key, entry] of found) if (!newer.has(key)) entries.set(key, entry);
    newer.clear();
    isRead = true;
  };

  const write = async (name: string) => {
    unwritten.delete(name); // before the write, because the entries may change again meanwhile
    try {
      const text = textOf(name, entries);
      if (text === null) await rm(pathOf(name), { force: true });
      else await writeCacheFile(pathOf(name), text);
    } catch (error) {
      unwritten.add(name);
      throw error;
    }
  };

  /** Never rejects. */
  const update = () =>
    inTurn(async () => {
      let report = (error: unknown) =>
        console.warn(`[journal] could not read ${pathOf('')}`, errorText(error));
      try {
        if (!isRead) await readFiles();
        for (const name of unwritten) {
          report = (error) => onWriteError(error, name);
          await write(name);
        }
        retries.stop();
      } catch (error) {
        if (retries.start()) report(error);
      }
    });

  const change = (key: string) => {
    if (!isRead) newer.add(key);
    unwritten.add(fileOf(key));
    void update();
  };

  const journal: Journal<T> = {
    entries,
    get isRead() {
      return isRead;
    },
    set(key, entry) {
      entries.set(key, entry);
      change(key);
    },
    delete(key) {
      if (entries.delete(key) || !isRead) change(key);
    },
    async read() {
      const updated = update();
      if (!isRead) await updated;
      return isRead;
    },
  };
  journals.push(journal);
  return journal;
}
