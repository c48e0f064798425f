/** Shows the tray icon with its tooltip and menu. */
import { fileURLToPath } from 'node:url';
import { isSignedIn } from '../../session/account.js';
import { isKeyringLocked } from '../../session/auth.js';
import { shell } from '../../shell/index.js';
import type { Bitmap } from '../../shell/types.js';
import { getState, setTrayRepaint } from '../core/agentState.js';
import { getHeartbeatState } from '../link/heartbeat.js';
import { unreadAlertCount } from '../notifications/inbox.js';
import { standbyLabel } from '../recording/deviceClaim.js';
import { getActiveRecordings } from '../recording/recorder.js';
import { hideGlance, toggleGlance } from './glance.js';
import type { TrayGlyph } from './trayIcons.js';
import { trayGlyphImage } from './trayIcons.js';
import type { TrayStatusInput } from './trayLabels.js';
import { trayTooltip } from './trayLabels.js';
import { buildTrayMenu } from './trayMenu.js';

const APP_ICON = fileURLToPath(new URL('../../../assets/trevik_icon.png', import.meta.url));

/** Shows the icon together with its menu, because some desktops read the menu only when the icon appears. */
export function createTray(): void {
  const { tray } = shell();
  tray.create({ icon: APP_ICON, tooltip: 'KORVA — Starting…' });
  const showMenu = () => tray.setMenu(() => buildTrayMenu(trayStatus()));
  showMenu();
  tray.onClick(toggleGlance);
  tray.onMenuOpen(hideGlance);
  setTrayRepaint(() => {
    tray.setIcon(trayIcon());
    tray.setTooltip(trayTooltip(trayStatus()));
    showMenu(); // some desktops only update the menu when it is set again
  });
}

/** Returns the facts for the tray's tooltip and status row. */
export function trayStatus(): TrayStatusInput {
  return {
    unread: unreadAlertCount(),
    authDead: !isSignedIn(),
    isKeyringLocked: isKeyringLocked(),
    state: getState(),
    isOffline: getHeartbeatState().isOffline,
    activeRecordings: getActiveRecordings().length,
    standby: standbyLabel(),
  };
}

function trayIcon(): Bitmap {
  const state = getState();
  const glyph: TrayGlyph = !isSignedIn() ? 'error' : state === 'online' ? 'ok' : state;
  return trayGlyphImage(glyph, unreadAlertCount() > 0);
}
