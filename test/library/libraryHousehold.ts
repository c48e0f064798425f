/** A simulated household with folders of films, for tests of its library. */
import { copyFileSync, mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { ScanResult } from '../../src/services/library/libraryScanner.js';
import type { Household, HouseholdOptions } from '../household.js';
import { startHousehold } from '../household.js';
import { makeFilm } from './films.js';

export interface LibraryHousehold extends Household {
  /** The real path of the folder for the household's files, which starts empty. */
  readonly root: string;
  /** Creates a folder below `root` and adds it to the household's library folders. */
  addFolder(name: string): Promise<string>;
  /** Creates a film of two seconds at a path below `root`, and returns its full path. */
  addFilm(name: string): string;
  /** Creates a file at a path below `root`. `content` is its text or its size in bytes. */
  addFile(name: string, content: number | string): string;
  /** Runs a scan. Returns its result and the number of probed files. */
  scan(): Promise<ScanResult & { probed: number }>;
  /** Returns the text of the last desktop notification. */
  lastNotice(): string | undefined;
}

/** Starts the household. `root` defaults to a new temporary folder. */
export async function startLibraryHousehold(
  root = realpathSync(mkdtempSync(join(tmpdir(), 'library-'))),
  options: HouseholdOptions = {},
): Promise<LibraryHousehold> {
  const home = await startHousehold(options);
  const { desktop } = home;
  const film = await makeFilm(join(mkdtempSync(join(tmpdir(), 'film-')), 'film.mkv'), { seconds: 2 });
  const pathFor = (name: string) => {
    const path = join(root, name);
    mkdirSync(dirname(path), { recursive: true });
    return path;
  };
  return Object.assign(home, {
    root,
    async addFolder(name: string) {
      const path = join(root, name);
      mkdirSync(path, { recursive: true });
      await (await import('../../src/services/library/libraryFolders.js')).addLibraryFolder(path);
      return path;
    },
    addFilm(name: string) {
      const path = pathFor(name);
      copyFileSync(film, path);
      return path;
    },
    addFile(name: string, content: number | string) {
      const path = pathFor(name);
      writeFileSync(path, typeof content === 'string' ? content : Buffer.alloc(content));
      return path;
    },
    async scan() {
      const scanner = await import('../../src/services/library/libraryScanner.js');
      let probed = 0;
      const stopListening = scanner.onScanStateChange((state) => {
        if (state.phase === 'probing') probed = state.total;
      });
      const result = await scanner.requestRescan();
      stopListening();
      return { ...result, probed };
    },
    lastNotice: () => desktop.notificationsShown.at(-1)?.body,
  });
}
