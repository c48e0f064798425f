/** Opens files, folders and web addresses in the user's default programs. */

import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { platformEnv } from '../../config.js';
import type { Shell } from '../types.js';
import { hasDisplay } from './browserOnDemand.js';
import type { Bus } from './bus.js';
import { announceProgram } from './windowManager.js';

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

/** Returns whether a program has opened the target. Logs a failure, since callers may ignore the result. */
async function open(target: string): Promise<boolean> {
  const { XDG_CURRENT_DESKTOP = '', XDG_SESSION_TYPE } = platformEnv;
  // On GNOME with Wayland, a browser that is already open only comes to the front if it gets a token.
  const isGnomeOnWayland = XDG_SESSION_TYPE === 'wayland' && XDG_CURRENT_DESKTOP.includes('GNOME');
  const token = isGnomeOnWayland ? await announceProgram() : null;
  const taken = hasDisplay() && (await handOver(target, token));
  if (!taken) console.warn(`[shell] no program opens ${target}`);
  return taken;
}

/** Returns true when the program has exited without an error, or is still running after `SETTLED_MS`. */
function handOver(target: string, token: string | null): Promise<boolean> {
  return new Promise((resolve) => {
    const env: NodeJS.ProcessEnv = { ...platformEnv, GCONV_PATH: undefined }; // set for ffmpeg only: other programs need their charset modules
    if (token) env.XDG_ACTIVATION_TOKEN = token;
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
