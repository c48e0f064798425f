/** Keeps the statically linked ffmpeg from loading the system's charset modules, which would crash it. */
import { platformEnv } from '../../config.js';

export const NO_GCONV_PATH = '/nonexistent/korva-no-gconv';

/** Sets the search path of the modules for this process and its child processes. Returns a line for the log. */
export function applyLinuxMediaEnv(platform: NodeJS.Platform = process.platform): string | null {
  if (platform !== 'linux') return null;
  const previous = platformEnv.GCONV_PATH;
  platformEnv.GCONV_PATH = NO_GCONV_PATH;
  const why = 'the bundled static ffmpeg/ffprobe crash loading host charset modules';
  return previous && previous !== NO_GCONV_PATH
    ? `[mediaEnv] GCONV_PATH ${previous} replaced with ${NO_GCONV_PATH} — ${why}`
    : `[mediaEnv] GCONV_PATH=${NO_GCONV_PATH} — ${why}`;
}
