/** Builds the tray's submenu for the channels of the TV provider. */
import type { MenuItem } from '../../shell/types.js';
import { openTveSignIn, signOutTve, tveState } from '../tve/tveControl.js';

/** Returns an empty menu when the backend has no networks for the account. */
export function providerSubmenu(): MenuItem[] {
  const { enabled, signInOpen, networks } = tveState();
  if (!enabled) return [];
  const working = networks.filter(({ status }) => status === 'available').length;
  return [
    {
      type: 'submenu',
      label: `TV Provider (Beta) — ${working} of ${networks.length} channels`,
      items: [
        {
          label: signInOpen ? 'Sign-in Window Is Open' : 'Sign In to TV Provider…',
          enabled: !signInOpen,
          click: () => void openTveSignIn(),
        },
        {
          label: 'Sign Out of TV Provider',
          enabled: !signInOpen,
          click: () =>
            void signOutTve().catch((error: unknown) =>
              console.error('[tray] the TV provider sign-out failed', error),
            ),
        },
      ],
    },
  ];
}
