/** Small JSON files in which a module remembers something from one run of the agent to the next. */
import type { WriteOptions } from './atomicFile.js';
import { readJsonFile, writeFileAtomic } from './atomicFile.js';

/** With `secret: true` only the user can read the file. */
interface StateFileOptions<T> extends WriteOptions {
  /** Called when the file is read or written: the desktop's data folder is not known yet when modules load. */
  path: () => string;
  /** Turns the file's content into the state. The content is undefined when the file is missing or damaged. */
  parse: (content: unknown) => T;
  /** Returns the file's text. Without this function the file is the state's JSON on one line. */
  toText?: (state: T) => string;
  /** Logs that the file could not be written. Called once, and again only after a write has succeeded. */
  onWriteError: (error: unknown) => void;
}

export interface StateFile<T> {
  /** Returns the state. The first call reads the file. */
  load(): T;
  /** Replaces the state and writes the file. Returns false when writing failed; the state then holds for this run. */
  save(state: T): boolean;
}

export function createStateFile<T>(options: StateFileOptions<T>): StateFile<T> {
  const { path, parse, toText = JSON.stringify, onWriteError, ...writeOptions } = options;
  let known: { state: T } | null = null;
  let failing = false;

  const read = (): unknown => {
    try {
      return readJsonFile(path());
    } catch {
      return undefined; // there is no data folder
    }
  };

  return {
    load() {
      known ??= { state: parse(read()) };
      return known.state;
    },
    save(state) {
      known = { state };
      try {
        writeFileAtomic(path(), toText(state), writeOptions);
        failing = false;
      } catch (error) {
        if (!failing) onWriteError(error);
        failing = true;
      }
      return !failing;
    },
  };
}
