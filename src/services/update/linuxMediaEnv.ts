/** Keeps statically linked media tools from loading the host's charset modules, which crash them. */
import { platformEnv } from '../../config.js';

export const NO_GCONV_PATH = '/nonexistent/korva-no-gconv';

/** Sets the search path for this process and so for every child; the answer is a line for the log. */
export function applyLinuxMediaEnv(platform: NodeJS.Platform = process.platform): string | null {
  if (platform !== 'linux') return null;
  const previous = platformEnv.GCONV_PATH;
  platformEnv.GCONV_PATH = NO_GCONV_PATH;
  const why = 'the bundled static ffmpeg/ffprobe crash loading host charset modules';
  return previous && previous !== NO_GCONV_PATH
    ? `[mediaEnv] GCONV_PATH ${previous} replaced with ${NO_GCONV_PATH} — ${why}`
    : `[mediaEnv] GCONV_PATH=${NO_GCONV_PATH} — ${why}`;
}
