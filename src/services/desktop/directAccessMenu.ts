/** Builds the tray's submenu about watching away from home. */
import type { MenuItem } from '../../shell/types.js';
import { getDirectTrayState, setDirectModeFromTray } from '../away/directAccess.js';
import { p2pTrayWords } from '../away/p2pAccess.js';
import { updateTray } from '../core/agentState.js';
import { showDirectPortWindow } from './directPort.js';
import { DIRECT_MODE_OPTIONS } from './glanceControls.js';

/**
 * The state is read once for each call, so a menu that is already built keeps its check mark and
 * port until it is built again.
 */
export function directAccessMenu(): MenuItem {
  const { mode, port, words, notes } = getDirectTrayState();
  const choices = DIRECT_MODE_OPTIONS.map(
    ({ value, label }): MenuItem => ({
      type: 'radio',
      label,
      checked: mode === value,
      // The tray is updated after the mode change has resolved, not at the click itself.
      click: () => void setDirectModeFromTray(value).then(updateTray),
    }),
  );
  // The status texts and the port are disabled rows: they inform, and cannot be clicked.
  return {
    type: 'submenu',
    label: 'Direct Access',
    items: [
      ...[words, ...notes, p2pTrayWords()].map((label) => ({ label, enabled: false })),
      { type: 'separator' },
      ...choices,
      { type: 'separator' },
      { label: `Port: ${port}`, enabled: false },
      { label: 'Change Port…', click: showDirectPortWindow },
    ],
  };
}
