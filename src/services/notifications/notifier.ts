/**
 * Decides whether a notification is shown: by the user's switches, by what was shown before, and by an hourly limit. It
 * also combines notifications that come together. Every alert goes to the inbox, even if its banner is not shown.
 */
import { shell } from '../../shell/index.js';
import { errorText } from '../../util/records.js';
import { getNotificationEnabled, setNotificationEnabled } from '../core/userConfig.js';
import type { NotificationPayload, NotifierUiHooks } from './banner.js';
import { setUiHooks, showBanner } from './banner.js';
import type { CategoryId } from './categories.js';
import { CATEGORIES, isCategoryId } from './categories.js';
import { callInboxListener, toInbox } from './inbox.js';
import type { Delivery, InboxEntry } from './notifyStore.js';
import { expireEvents, HOUR_MS, notifyState, saveNotifyState, withinLastHour } from './notifyStore.js';
import { minutes } from './wording.js';

export const MAX_PER_HOUR = 12;
const LATCH_REARM_MS = 24 * HOUR_MS;
const RETIRE_SILENTLY_UNDER_MS = 120_000;
const COALESCE_MS = 8000;
/** How long after its key the inbox entry of a notification is added, at most. */
const FILED_WITHIN_MS = 1000;

/** Returns one notification for several, from their labels. */
export type Summarizer = (labels: string[]) => NotificationPayload;

interface Bucket {
  category: CategoryId;
  summarize: Summarizer;
  items: { label: string; payload: NotificationPayload; entry: InboxEntry | null }[];
  timer: NodeJS.Timeout;
}

interface Filing {
  /** The entries that the inbox already has for the banner. Without this list, the banner gets one with its text. */
  entries?: (InboxEntry | null)[];
  latchKey?: string;
}

const buckets = new Set<Bucket>();

/** Sets the functions for clicks on banners. Before this call, a click does nothing. */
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

/** Shows a banner, unless the category is switched off or the hourly limit is reached. Returns whether it was shown. */
export function fire(category: CategoryId, payload: NotificationPayload, filing: Filing = {}): boolean {
  if (!enabled(category)) {
    console.log(`[notifier] ${category} disabled by the user — not showing "${payload.title}"`);
    return false;
  }
  const state = notifyState();
  const now = Date.now();
  const file = (delivery: Delivery): boolean => {
    const entries = filing.entries ?? [toInbox(payload, category, delivery, now, filing.latchKey)];
    for (const entry of entries) if (entry !== null) entry.delivery = delivery;
    return entries.some((entry) => entry !== null);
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

/** Shows a notification only once for each key. Returns true when the key was new, even if the banner was not shown. */
export function fireOnce(category: CategoryId, key: string, payload: NotificationPayload): boolean {
  if (!spendKey(key)) return false;
  fire(category, payload);
  return true;
}

/**
 * Like `fireOnce`, but combines the notification with others of its kind, like `enqueue`. A later call with the same key
 * corrects the text in the inbox, without another banner.
 */
export function queueOnce(
  category: CategoryId,
  key: string,
  label: string,
  payload: NotificationPayload,
  summarize: Summarizer,
): void {
  if (spendKey(key)) enqueue(category, label, payload, summarize);
  else correct(category, key, payload);
}

function correct(category: CategoryId, key: string, payload: NotificationPayload): void {
  const entry = findEntry(category, key, payload.title);
  if (entry === undefined || entry.body === payload.body) return;
  entry.body = payload.body;
  for (const item of [...buckets].flatMap(({ items }) => items))
    if (item.entry === entry) item.payload = payload; // its banner is not shown yet
  saveNotifyState();
  callInboxListener();
}

/**
 * Removes a notification of `queueOnce` that is no longer true, also from the inbox. A later one with the same key is shown
 * again.
 */
export function withdraw(category: CategoryId, key: string, title: string): void {
  const state = notifyState();
  if (state.events[key] === undefined) return;
  const entry = findEntry(category, key, title);
  delete state.events[key];
  state.inbox = state.inbox.filter((one) => one !== entry);
  for (const bucket of buckets) bucket.items = bucket.items.filter((item) => item.entry !== entry);
  saveNotifyState();
  callInboxListener();
}

/**
 * Combines the notifications of 8 s into one banner, if they have the same category and the same summariser. A failed
 * recording and one that was cut short have one category, but need different sentences.
 */
export function enqueue(
  category: CategoryId,
  label: string,
  payload: NotificationPayload,
  summarize: Summarizer,
): void {
  // The inbox gets the alert at once, because the computer may lose its power before the banner is shown.
  const entry = enabled(category) ? toInbox(payload, category, 'shown', Date.now()) : null;
  if (entry !== null) saveNotifyState();
  const item = { label, payload, entry };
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

/** Shows the notifications that are still waiting to be combined. Without this, a quit would lose them. */
export function flushNotifications(): void {
  for (const bucket of buckets) flush(bucket);
}

/**
 * Reports whether a condition, such as a lost connection, exists. The user is notified when it begins and again every
 * 24 h (`rearm`). When it ends, `allClear` is shown. Its unread entries are then marked as read if it was short, and
 * get a sentence about its end otherwise.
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

/** Shows a test banner, whatever the switches and the limit say. */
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

/** Called when the user has seen or closed the explanation of how to allow notifications. */
export function markPermissionExplained(): void {
  const state = notifyState();
  if (state.permissionExplained) return;
  state.permissionExplained = true;
  saveNotifyState();
}

/** Returns the inbox entry of a notification of `queueOnce`, unless the user has removed it. */
function findEntry(category: CategoryId, key: string, title: string): InboxEntry | undefined {
  const { events, inbox } = notifyState();
  const toldAtMs = events[key] ?? Number.NaN;
  // The same show may have been missed before, and again since.
  return inbox.find(
    ({ atMs, ...one }) =>
      one.category === category &&
      one.title === title &&
      atMs >= toldAtMs &&
      atMs < toldAtMs + FILED_WITHIN_MS,
  );
}

/** Stores the key. Returns false when it was stored before. */
function spendKey(key: string): boolean {
  const state = notifyState();
  state.events = expireEvents(state.events, Date.now()); // the agent may run for months
  if (state.events[key] !== undefined) return false;
  state.events[key] = Date.now();
  saveNotifyState();
  return true;
}

function flush(bucket: Bucket): void {
  buckets.delete(bucket);
  clearTimeout(bucket.timer);
  const { category, items, summarize } = bucket;
  const entries = items.map(({ entry }) => entry);
  const [only] = items;
  if (only === undefined) return; // all were withdrawn
  const summary = items.length === 1 ? only.payload : summarize(items.map(({ label }) => label));
  fire(category, summary, { entries });
}

function endCondition(category: CategoryId, key: string, allClear: NotificationPayload | undefined): void {
  const state = notifyState();
  const latchedAt = state.latches[key];
  if (latchedAt === undefined) return;
  delete state.latches[key];
  delete state.dismissedConditions[key];

  const now = Date.now();
  const unread = state.inbox.filter((entry) => entry.latchKey === key && entry.readAtMs === null);
  // The time of the latch changes with every daily reminder. The oldest entry has the time when the condition began.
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
  if (allClear !== undefined) fire(category, allClear, { entries: [] });
}
