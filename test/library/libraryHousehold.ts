/** A simulated household with folders of films, for tests of its library. */
import { copyFileSync, mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { ScanResult } from '../../src/services/library/libraryScanner.js';
import type { Household } from '../household.js';
import { startHousehold } from '../household.js';
import { makeFilm } from './films.js';

export interface LibraryHousehold extends Household {
  /** A folder that holds nothing yet, by its real path. */
  readonly root: string;
  /** Makes a folder below `root` and adds it to the household's library folders. */
  addFolder(name: string): Promise<string>;
  /** Puts two seconds of film under a path below `root`, and returns the whole path. */
  addFilm(name: string): string;
  /** Puts a file of so many bytes, or with this text, under a path below `root`. */
  addFile(name: string, content: number | string): string;
  /** Asks for a scan, and returns besides its result how many files were probed. */
  scan(): Promise<ScanResult & { probed: number }>;
  /** The last notification on the desktop. */
  lastNotice(): string | undefined;
}

/** `root` is a new temporary folder when left out. */
export async function startLibraryHousehold(
  root = realpathSync(mkdtempSync(join(tmpdir(), 'library-'))),
): Promise<LibraryHousehold> {
  const home = await startHousehold();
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
      await (await import('../../src/services/core/libraryFolders.js')).addLibraryFolder(path);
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
