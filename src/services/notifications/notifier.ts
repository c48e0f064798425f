/**
 * Decides whether the household hears of something now: the user's switches, what was said before, conditions that
 * still hold, bursts, and an hourly ceiling. Every alert is filed in the inbox, whether its banner was shown or not.
 */
import { shell } from '../../shell/index.js';
import { getNotificationEnabled, setNotificationEnabled } from '../core/userConfig.js';
import { errorText } from '../util/records.js';
import type { NotificationPayload, NotifierUiHooks } from './banner.js';
import { setUiHooks, showBanner } from './banner.js';
import type { CategoryId } from './categories.js';
import { CATEGORIES, isCategoryId } from './categories.js';
import { callInboxListener, toInbox } from './inbox.js';
import type { Delivery } from './notifyStore.js';
import { HOUR_MS, notifyState, saveNotifyState, withinLastHour } from './notifyStore.js';
import { minutes } from './wording.js';

export const MAX_PER_HOUR = 12;
const LATCH_REARM_MS = 24 * HOUR_MS;
const RETIRE_SILENTLY_UNDER_MS = 120_000;
const COALESCE_MS = 8000;

/** Turns the labels of several notifications into the one that stands for them. */
export type Summarizer = (labels: string[]) => NotificationPayload;

interface Bucket {
  category: CategoryId;
  summarize: Summarizer;
  items: { label: string; payload: NotificationPayload }[];
  timer: NodeJS.Timeout;
}

/** What a banner leaves in the inbox; by default one entry with its own words. */
interface Filing {
  /** The notifications that the banner stands for, each with an entry of its own; an empty list files nothing. */
  events?: NotificationPayload[];
  latchKey?: string;
}

const buckets = new Set<Bucket>();

/** Gives the clicks on banners something to open; one that comes earlier does nothing. */
export function initNotifier(hooks: NotifierUiHooks): void {
  setUiHooks(hooks);
  const state = notifyState();
  const holding = Object.keys(state.latches);
  const recent = withinLastHour(state.history, Date.now()).length;
  console.log(
    `[notifier] Ready (${recent} in the last hour${holding.length > 0 ? `, holding ${holding.join(', ')}` : ''})`,
  );
}

export function enabled(category: CategoryId): boolean {
  const fallback = CATEGORIES[category].defaultEnabled;
  try {
    return getNotificationEnabled(category, fallback);
  } catch {
    return fallback;
  }
}

export function setCategoryEnabled(category: string, on: boolean): void {
  if (!isCategoryId(category)) return;
  setNotificationEnabled(category, on);
  console.log(`[notifier] ${category} → ${on ? 'on' : 'off'}`);
}

/** Shows a banner unless something speaks against it; true when the desktop has taken it. */
export function fire(category: CategoryId, payload: NotificationPayload, filing: Filing = {}): boolean {
  if (!enabled(category)) {
    console.log(`[notifier] ${category} disabled by the user — not showing "${payload.title}"`);
    return false;
  }
  const state = notifyState();
  const now = Date.now();
  const file = (delivery: Delivery): boolean => {
    const events = filing.events ?? [payload];
    return events.map((event) => toInbox(event, category, delivery, now, filing.latchKey)).includes(true);
  };

  state.history = withinLastHour(state.history, now);
  if (state.history.length >= MAX_PER_HOUR) {
    const filed = file('rateLimited');
    if (filed) state.suppressedByRateLimit += 1;
    saveNotifyState();
    if (filed) callInboxListener();
    const outcome = filed
      ? `Kept in the notification inbox. Total held: ${state.suppressedByRateLimit}.`
      : 'Not filed (it is a pointer to alerts already in the inbox, or good news).';
    console.warn(
      `[notifier] RATE LIMITED (${state.history.length}/${MAX_PER_HOUR} in the last hour) ${category}: ${payload.title}. ${outcome}`,
    );
    return false;
  }

  state.history.push(now);
  console.log(`[notifier] ${category}: ${payload.title} — ${payload.body}`);
  const supported = shell().notifications.isSupported();
  file(supported ? 'shown' : 'unsupported');
  saveNotifyState();
  callInboxListener();
  if (!supported) return false;
  try {
    showBanner(payload, { silent: CATEGORIES[category].kind === 'info' });
    return true;
  } catch (error) {
    console.error('[notifier] delivery threw', error);
    return false;
  }
}

/** Says a thing once; true when the key was new, whatever then became of the banner. */
export function fireOnce(category: CategoryId, key: string, payload: NotificationPayload): boolean {
  if (!spendKey(key)) return false;
  fire(category, payload);
  return true;
}

/** Says a thing once, together with its like of the same few seconds. */
export function queueOnce(
  category: CategoryId,
  key: string,
  label: string,
  payload: NotificationPayload,
  summarize: Summarizer,
): void {
  if (spendKey(key)) enqueue(category, label, payload, summarize);
}

/**
 * Collects what arrives within 8 s into one banner. Only what shares its summariser goes together: a failed recording
 * and one that was cut short are of one category, but no sentence is true of both.
 */
export function enqueue(
  category: CategoryId,
  label: string,
  payload: NotificationPayload,
  summarize: Summarizer,
): void {
  const item = { label, payload };
  for (const bucket of buckets) {
    if (bucket.category === category && bucket.summarize === summarize) {
      bucket.items.push(item);
      return;
    }
  }
  const timer = setTimeout(() => flush(bucket), COALESCE_MS).unref();
  const bucket: Bucket = { category, summarize, items: [item], timer };
  buckets.add(bucket);
}

/** Delivers what still waits for company. At quit nothing would come back to it, and its keys are spent. */
export function flushNotifications(): void {
  for (const bucket of buckets) flush(bucket);
}

/**
 * Reports whether a lasting condition holds. It is announced when it begins and again every 24 h (`rearm`);
 * when it ends, its unread entries are retired or put into the past tense, and `allClear` is said.
 */
export function setCondition(
  category: CategoryId,
  key: string,
  on: boolean,
  payload: NotificationPayload,
  options: { allClear?: NotificationPayload; rearm?: boolean } = {},
): void {
  if (!on) {
    endCondition(category, key, options.allClear);
    return;
  }
  const state = notifyState();
  const now = Date.now();
  const latchedAt = state.latches[key];
  if (latchedAt !== undefined && (options.rearm === false || now - latchedAt < LATCH_REARM_MS)) return;
  state.latches[key] = now;
  const dismissed = latchedAt !== undefined && state.dismissedConditions[key] !== undefined;
  if (!dismissed) delete state.dismissedConditions[key];
  saveNotifyState();
  if (!dismissed) fire(category, payload, { latchKey: key });
}

export interface TestNotificationResult {
  ok: boolean;
  reason?: string;
}

/** Shows a banner past every switch and ceiling, for the user who wants to see whether one arrives. */
export function sendTestNotification(): TestNotificationResult {
  const state = notifyState();
  state.lastTestAt = Date.now();
  state.permissionExplained = true;
  saveNotifyState();
  const payload: NotificationPayload = {
    title: 'KORVA notifications are working',
    body: 'This is how you’ll hear about a recording that fails or gets missed.',
    actions: ['details'],
  };
  console.log(`[notifier] test: ${payload.title} — ${payload.body}`);
  try {
    showBanner(payload, { silent: true });
  } catch (error) {
    return { ok: false, reason: errorText(error) };
  }
  return shell().notifications.isSupported()
    ? { ok: true }
    : { ok: false, reason: 'This OS build has no notification support' };
}

/** The user has seen, or put away, the note on how to allow notifications. */
export function markPermissionExplained(): void {
  const state = notifyState();
  if (state.permissionExplained) return;
  state.permissionExplained = true;
  saveNotifyState();
}

/** Remembers the key before anything is shown; false when it was raised before. */
function spendKey(key: string): boolean {
  const { events } = notifyState();
  if (events[key] !== undefined) return false;
  events[key] = Date.now();
  saveNotifyState();
  return true;
}

function flush(bucket: Bucket): void {
  buckets.delete(bucket);
  clearTimeout(bucket.timer);
  const { category, items, summarize } = bucket;
  const payloads = items.map((item) => item.payload);
  const [only] = payloads;
  if (only !== undefined && payloads.length === 1) fire(category, only);
  else fire(category, summarize(items.map((item) => item.label)), { events: payloads });
}

function endCondition(category: CategoryId, key: string, allClear: NotificationPayload | undefined): void {
  const state = notifyState();
  const latchedAt = state.latches[key];
  if (latchedAt === undefined) return;
  delete state.latches[key];
  delete state.dismissedConditions[key];

  const now = Date.now();
  const unread = state.inbox.filter((entry) => entry.latchKey === key && entry.readAtMs === null);
  // The latch moves with every daily reminder; the oldest entry tells when it really began.
  const heldMs = now - (unread[0]?.atMs ?? latchedAt);
  for (const entry of unread) {
    if (heldMs < RETIRE_SILENTLY_UNDER_MS) {
      entry.readAtMs = now;
    } else {
      entry.body += ` This lasted ${minutes(heldMs / 1000)} and has since been fixed, but anything due to record in that time may not have run.`;
      delete entry.latchKey;
    }
  }
  saveNotifyState();
  if (unread.length > 0) callInboxListener();
  if (allClear !== undefined) fire(category, allClear, { events: [] });
}
