/** The shell of a machine without a desktop that we know: every service runs, signed out, and nothing is shown. */
import { createLifecycle } from './lifecycle.js';
import type { Shell } from './types.js';
import { NoDisplayError } from './types.js';

export function createHeadlessShell(): Shell {
  // Rejects instead of returning null, which would look like a keychain that merely lacks the
  // secret. The type `never` lets one function serve `get`, `set` and `delete`.
  const noKeychain = async (): Promise<never> => {
    throw new Error('no keychain');
  };
  const nothing = () => {};
  return {
    lifecycle: createLifecycle({
      connect: async () => ['desktop'],
      disconnect: async () => {},
      abandon: nothing,
    }),
    power: { on: nothing, keepRunning: () => nothing },
    tray: { create: nothing, setIcon: nothing, setTooltip: nothing, setMenu: nothing, onClick: nothing },
    windows: {
      // Being async, this rejects instead of throwing at the call. The error has its own class, so
      // a caller can tell a missing display from other failures.
      open: async () => {
        throw new NoDisplayError();
      },
      handle: nothing,
      listen: nothing,
      setBridge: nothing,
    },
    dialogs: { showMessage: async (box) => box.cancelId ?? 0, pickFolder: async () => null },
    notifications: {
      isSupported: () => false,
      // Throws at once, not through a promise, so ask `isSupported` first.
      show: () => {
        throw new Error('no notification service');
      },
    },
    keychain: { get: noKeychain, set: noKeychain, delete: noKeychain },
    clipboard: { writeText: async () => {} },
    opener: { openExternal: async () => false, openPath: async () => false, revealFile: async () => false },
  };
}
