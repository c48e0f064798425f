/** Opens a window at the first request, and brings it to the front at the next ones. */
import type { ShellWindow } from '../../shell/types.js';
import { errorText } from '../util/records.js';

/** `name` is for the log line that says why the window cannot be opened. */
export function createSingleWindow(name: string, open: () => Promise<ShellWindow>): { show(): void } {
  let opening: Promise<ShellWindow> | null = null;
  const forget = () => {
    opening = null;
  };
  const show = async () => {
    if (opening !== null) return (await opening).show();
    opening = open();
    (await opening).onClosed(forget);
  };
  return {
    show: () =>
      void show().catch((error: unknown) => {
        forget();
        console.warn(`[${name}] the window cannot be opened: ${errorText(error)}`);
      }),
  };
}
