/** Opens a window at the first request, and shows the same one at the next. */
import type { Rect, ShellWindow } from '../../shell/types.js';
import { errorText } from '../../util/records.js';

export interface SingleWindow {
  /** Never rejects. `place` returns where the window is to be; without it, the window stays where it is. */
  show(place?: (window: ShellWindow) => Promise<Rect>): Promise<void>;
  /** Returns the window, or null while there is none. */
  current(): ShellWindow | null;
}

/** `name` is for the log line that says why the window cannot be shown. */
export function createSingleWindow(name: string, open: () => Promise<ShellWindow>): SingleWindow {
  let opening: Promise<ShellWindow> | null = null;
  let window: ShellWindow | null = null;
  const forget = () => {
    opening = null;
    window = null;
  };
  const openFirst = async () => {
    window = await open();
    window.onClosed(forget);
    return window;
  };
  return {
    current: () => window,
    async show(place) {
      try {
        if (opening === null) {
          opening = openFirst();
          opening.catch(forget);
        }
        const opened = await opening;
        await opened.show(await place?.(opened));
      } catch (error) {
        console.warn(`[${name}] the window cannot be shown: ${errorText(error)}`);
      }
    },
  };
}
