/** Hands files, folders and web addresses to the programs that the user has chosen for them. */

import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { platformEnv } from '../../config.js';
import type { Shell } from '../types.js';
import { hasDisplay } from './browserOnDemand.js';
import type { Bus } from './bus.js';

const FILE_MANAGER = {
  name: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  interface: 'org.freedesktop.FileManager1',
};
const SETTLED_MS = 3000;

export interface LinuxOpener {
  connect(bus: Bus | null): void;
  opener: Shell['opener'];
}

export function createOpener(): LinuxOpener {
  let session: Bus | null = null;
  return {
    connect(bus) {
      session = bus;
    },
    opener: {
      openExternal: async (url) => /^https?:\/\//i.test(url) && open(url),
      openPath: open,
      async revealFile(path) {
        const shown = session?.call(FILE_MANAGER, 'ShowItems', 'ass', [[pathToFileURL(path).href], '']);
        const selected = await shown?.then(
          () => true,
          () => false,
        );
        return selected === true || open(dirname(path));
      },
    },
  };
}

/** True when a program took it; whoever clicked may not look at the answer, so the log tells when none did. */
async function open(target: string): Promise<boolean> {
  const taken = hasDisplay() && (await handOver(target));
  if (!taken) console.warn(`[shell] no program here opens ${target}`);
  return taken;
}

/** Some programs stay in the foreground: one that still runs has taken it too. */
function handOver(target: string): Promise<boolean> {
  return new Promise((resolve) => {
    const env = { ...platformEnv, GCONV_PATH: undefined }; // meant for the media tools: it would garble old charsets
    const child = spawn('xdg-open', [target], { stdio: 'ignore', detached: true, env });
    child.unref();
    const settled = setTimeout(() => resolve(true), SETTLED_MS);
    const end = (done: boolean) => {
      clearTimeout(settled);
      resolve(done);
    };
    child.on('error', () => end(false));
    child.on('exit', (code) => end(code === 0));
  });
}
