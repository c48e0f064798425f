/** Collects the state of the notifier for the windows: the switches, the current conditions and the inbox. */
import { shell } from '../../shell/index.js';
import { windowsNotificationName } from '../core/toastIdentity.js';
import type { Category, CategoryId } from './categories.js';
import { CATEGORIES, CATEGORY_ORDER } from './categories.js';
import { copyNewestFirst, unreadAlertCount } from './inbox.js';
import { enabled, MAX_PER_HOUR } from './notifier.js';
import type { InboxEntry } from './notifyStore.js';
import { notifyState, withinLastHour } from './notifyStore.js';
import { isSeriesLatch, seriesHoldLabel } from './seriesAlerts.js';

export interface NotifierState {
  supported: boolean;
  platform: NodeJS.Platform;
  categories: (Category & { id: CategoryId; enabled: boolean })[];
  sentLastHour: number;
  maxPerHour: number;
  /** How many alerts in the inbox had no banner because of the hourly limit, or because the desktop shows none. */
  suppressedByRateLimit: number;
  neverSupported: number;
  lastSentAt: number | null;
  lastTestAt: number | null;
  /** The agent's name in the notification settings of the system. */
  settingsName: string;
  permissionExplained: boolean;
  /** Descriptions of the conditions that exist now. */
  holding: string[];
  inbox: InboxEntry[];
  unreadCount: number;
}

const CONDITION_HOLD_LABELS: Readonly<Record<string, string>> = {
  offline: 'Connection lost',
  signedOut: 'Sign-in needed',
  keyringLocked: 'Keyring locked',
  diskCritical: 'Low disk space',
  deviceUnreachable: 'HDHomeRun unreachable',
};

export function getNotifierState(): NotifierState {
  const state = notifyState();
  const delivered = (delivery: InboxEntry['delivery']) =>
    state.inbox.filter((entry) => entry.delivery === delivery).length;
  return {
    supported: shell().notifications.isSupported(),
    platform: process.platform,
    categories: CATEGORY_ORDER.map((id) => ({ id, ...CATEGORIES[id], enabled: enabled(id) })),
    sentLastHour: withinLastHour(state.history, Date.now()).length,
    maxPerHour: MAX_PER_HOUR,
    suppressedByRateLimit: delivered('rateLimited'),
    neverSupported: delivered('unsupported'),
    lastSentAt: state.history.at(-1) ?? null,
    lastTestAt: state.lastTestAt ?? null,
    settingsName:
      process.platform === 'win32' ? windowsNotificationName() : shell().lifecycle.appName || 'KORVA',
    permissionExplained: state.permissionExplained,
    holding: Object.keys(state.latches).map(holdLabel),
    inbox: copyNewestFirst(state.inbox),
    unreadCount: unreadAlertCount(),
  };
}

/** Returns the description of a condition, also for an unknown key. */
export function holdLabel(key: string): string {
  if (isSeriesLatch(key)) return seriesHoldLabel(key);
  return CONDITION_HOLD_LABELS[key] ?? 'Something needs your attention on the dashboard';
}
