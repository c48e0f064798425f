/** The Linux desktop: display, message buses and everything that the agent reaches through them. */
import { createHeadlessShell } from '../headless.js';
import { createLifecycle } from '../lifecycle.js';
import type { Shell } from '../types.js';
import { connectBus, sessionAddress, systemAddress } from './bus.js';
import { createKeychain } from './keychain.js';
import { createNotifications } from './notifications.js';
import { createPower } from './power.js';
import { createTray } from './tray.js';

const APP_NAME = 'KORVA';

export function createLinuxShell(): Shell {
  const power = createPower();
  const tray = createTray(APP_NAME);
  const notifications = createNotifications(APP_NAME);
  const keychain = createKeychain();

  async function connect(): Promise<string[]> {
    const [session, system] = await Promise.all([connectBus(sessionAddress()), connectBus(systemAddress())]);
    const parts: [name: string, present: boolean | Promise<boolean>][] = [
      ['session bus', session !== null],
      ['keychain', keychain.connect(session)],
      ['notifications', notifications.connect(session)],
      ['tray', tray.connect(session)],
      ['sleep signals', power.connect(system, session)],
    ];
    const found = await Promise.all(parts.map(([, present]) => Promise.resolve(present).catch(() => false)));
    return parts.flatMap(([name], index) => (found[index] ? [] : [name]));
  }

  return {
    ...createHeadlessShell(),
    lifecycle: createLifecycle({
      connect,
      disconnect: async () => {
        power.disconnect();
        await notifications.delivered();
      },
      abandon: () => {},
    }),
    power,
    tray,
    notifications,
    keychain,
  };
}
