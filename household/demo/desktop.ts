/** Shows the recorder's desktop on the demo's page, and passes the clicks on. */
import type { Backend } from '../backend/backend.js';
import type { Desktop } from '../desktop/desktop.js';
import { startTrayHost } from '../desktop/trayHost.js';

/** Where the tray icon would be: the desktop has no visible panel. */
const ICON = { x: 1200, y: 0 };

/** Returns the function that clicks the agent's tray icon. */
export async function addDesktop(backend: Backend, desktop: Desktop): Promise<() => Promise<void>> {
  const tray = await startTrayHost(desktop.bus);
  const clickTrayIcon = () => tray.click(ICON.x, ICON.y);
  const open = { open: true };
  const picture = async () => ({
    headers: { 'content-type': 'image/png', 'cache-control': 'no-store' },
    body: await desktop.photograph(),
  });
  backend.route('GET /demo/desktop', picture, open);
  backend.route(
    'POST /demo/desktop/click',
    async ({ body }) => {
      const [x, y] = [body.x, body.y].map((value) => String(Math.round(Number(value))));
      await desktop.input('mousemove', String(x), String(y), 'click', '1');
      return { status: 202, body: {} };
    },
    open,
  );
  backend.route(
    'POST /demo/desktop/tray',
    async () => {
      await clickTrayIcon();
      return { status: 202, body: {} };
    },
    open,
  );
  return clickTrayIcon;
}
