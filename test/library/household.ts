/** A household in which this process is the agent: its backend, signed in, and a library folder of its own. */
import { mkdirSync, mkdtempSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { FakeShell } from '../../src/shell/fake.js';
import { createFakeShell } from '../../src/shell/fake.js';

export interface Household {
  backend: Backend;
  desktop: FakeShell;
  /** A folder that holds nothing yet, by its real path. */
  root: string;
  /** Starts the agent anew: modules that are imported from here on remember nothing. */
  restart(): Promise<void>;
  /** Makes a folder below `root` and adds it to the household's library folders. */
  addFolder(name: string): Promise<string>;
}

export async function startHousehold(): Promise<Household> {
  const backend = await startBackend();
  process.env.BACKEND_URL = backend.url;
  const desktop = createFakeShell();
  await backend.session.signIn(desktop.keychain);
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'library-')));
  const restart = async () => {
    vi.resetModules();
    (await import('../../src/shell/index.js')).setShell(desktop);
  };
  await restart();
  return {
    ...{ backend, desktop, root, restart },
    async addFolder(name) {
      const path = join(root, name);
      mkdirSync(path, { recursive: true });
      await (await import('../../src/services/core/libraryFolders.js')).addLibraryFolder(path);
      return path;
    },
  };
}
