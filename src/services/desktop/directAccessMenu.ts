/** Builds the tray's submenu about watching away from home. */
import type { MenuItem } from '../../shell/types.js';
import { getDirectTrayState, setDirectModeFromTray } from '../away/directAccess.js';
import { p2pTrayWords } from '../away/p2pAccess.js';
import { updateTray } from '../core/agentState.js';
import type { DirectMode } from '../core/userConfig.js';

const MODES: readonly [DirectMode, string][] = [
  ['auto', 'Open the port automatically (only while you watch)'],
  ['manual', 'I forwarded the port myself'],
  ['off', 'Off'],
];

export function directAccessMenu(): MenuItem {
  const { mode, port, words, notes } = getDirectTrayState();
  const choices = MODES.map(
    ([choice, label]): MenuItem => ({
      type: 'radio',
      label,
      checked: mode === choice,
      click: () => void setDirectModeFromTray(choice).then(updateTray),
    }),
  );
  return {
    type: 'submenu',
    label: 'Direct Access',
    items: [
      ...[words, ...notes, p2pTrayWords()].map((label) => ({ label, enabled: false })),
      { type: 'separator' },
      ...choices,
      { type: 'separator' },
      { label: `Port: ${port}`, enabled: false },
    ],
  };
}
