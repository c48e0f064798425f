/** What the windows show of the notifier: its switches, what it holds back, and the inbox. */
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
  /** How many alerts of the inbox were kept back by the ceiling, or could not be shown at all. */
  suppressedByRateLimit: number;
  neverSupported: number;
  lastSentAt: number | null;
  lastTestAt: number | null;
  /** The name under which the system's own settings list the agent. */
  settingsName: string;
  permissionExplained: boolean;
  /** The conditions that still hold, in words. */
  holding: string[];
  inbox: InboxEntry[];
  unreadCount: number;
}

const CONDITION_HOLD_LABELS: Readonly<Record<string, string>> = {
  offline: 'Connection lost',
  signedOut: 'Sign-in needed',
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

/** A condition that still holds, in words; never its key. */
export function holdLabel(key: string): string {
  if (isSeriesLatch(key)) return seriesHoldLabel(key);
  return CONDITION_HOLD_LABELS[key] ?? 'Something needs your attention on the dashboard';
}
