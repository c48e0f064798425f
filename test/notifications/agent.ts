/** Loads the notification modules on a simulated desktop. `restart` loads them again with the same files. */
import { vi } from 'vitest';
import type { FakeShell } from '../../src/shell/fake.js';
import { createFakeShell } from '../../src/shell/fake.js';

export type Agent = Awaited<ReturnType<typeof startAgent>>;

/**
 * Resets the module registry first, so that the notifier starts without anything in memory. The
 * shell module is imported after the reset, because the services must get the same instance that
 * `setShell` fills.
 */
export async function startAgent(desktop: FakeShell = createFakeShell()) {
  vi.resetModules();
  const { setShell } = await import('../../src/shell/index.js');
  setShell(desktop);
  const opened: string[] = [];
  const notifier = await import('../../src/services/notifications/notifier.js');
  notifier.initNotifier({
    showDetails: () => opened.push('details'),
    openDashboard: () => opened.push('dashboard'),
    signIn: () => opened.push('signin'),
    balloon: (title) => opened.push(`balloon: ${title}`),
  });
  // Spreading copies the exports as they are now, and of two exports with the same name the later
  // one wins.
  return {
    ...notifier,
    ...(await import('../../src/services/notifications/inbox.js')),
    ...(await import('../../src/services/notifications/raisers.js')),
    ...(await import('../../src/services/notifications/seriesAlerts.js')),
    ...(await import('../../src/services/notifications/resurfacing.js')),
    ...(await import('../../src/services/notifications/notifierState.js')),
    ...(await import('../../src/services/recording/notifyWiring.js')),
    ...(await import('../../src/services/recording/programmes.js')),
    ...(await import('../../src/services/recording/recorder/state.js')),
    desktop,
    opened,
    banners: () => desktop.notificationsShown.map((banner) => banner.title),
    // The same desktop keeps its list of shown banners, so `banners` spans restarts, while
    // `opened` begins empty in the new agent.
    restart: () => startAgent(desktop),
  };
}
