/** The inbox of alerts, where the user can read them later. */
import type { NotificationPayload } from './banner.js';
import type { CategoryId } from './categories.js';
import { CATEGORIES } from './categories.js';
import type { Delivery, InboxEntry } from './notifyStore.js';
import { evict, expireRead, notifyState, saveNotifyState } from './notifyStore.js';

let listener = () => {};

/** Sets the listener that is called after every change of the inbox. */
export function onInboxChanged(changed: () => void): void {
  listener = changed;
}

export function callInboxListener(): void {
  try {
    listener();
  } catch (error) {
    console.error('[notifier] inbox listener threw', error);
  }
}

export function unreadAlertCount(): number {
  return notifyState().inbox.filter((entry) => entry.readAtMs === null).length;
}

/** Returns a copy of the entries, newest first. */
export function getInbox(): InboxEntry[] {
  const state = notifyState();
  const kept = expireRead(state.inbox, Date.now());
  if (kept.length < state.inbox.length) {
    state.inbox = kept;
    saveNotifyState();
  }
  return copyNewestFirst(kept);
}

export function copyNewestFirst(entries: InboxEntry[]): InboxEntry[] {
  return entries.map((entry) => ({ ...entry })).reverse();
}

/** Marks the entries with these ids as read, or all entries when called without a list. */
export function markInboxRead(ids?: string[]): void {
  const unread = notifyState().inbox.filter((entry) => entry.readAtMs === null && isSelected(entry, ids));
  if (unread.length === 0) return;
  const now = Date.now();
  for (const entry of unread) entry.readAtMs = now;
  saveNotifyState();
  callInboxListener();
}

/** Removes the entries with these ids, or all entries when called without a list. */
export function dismissInbox(ids?: string[]): void {
  const state = notifyState();
  const removed = state.inbox.filter((entry) => isSelected(entry, ids));
  if (removed.length === 0) return;
  const now = Date.now();
  for (const { latchKey } of removed) {
    // The condition still exists, but its daily reminder must not add the entry again.
    if (latchKey !== undefined && state.latches[latchKey] !== undefined)
      state.dismissedConditions[latchKey] = now;
  }
  state.inbox = state.inbox.filter((entry) => !removed.includes(entry));
  saveNotifyState();
  callInboxListener();
}

/** Called when the user has seen the list of missed recordings. Those that ended before now are not shown again. */
export function acknowledgeMissedRecordings(): void {
  notifyState().missedAckMs = Date.now();
  saveNotifyState();
  callInboxListener();
}

export function getMissedRecordingsAckMs(): number {
  return notifyState().missedAckMs ?? 0;
}

/** Adds an alert to the inbox, without saving it. Returns null for an info, which does not go to the inbox. */
export function toInbox(
  payload: NotificationPayload,
  category: CategoryId,
  delivery: Delivery,
  atMs: number,
  latchKey?: string,
): InboxEntry | null {
  if (CATEGORIES[category].kind !== 'alert') return null;
  const state = notifyState();
  const sequence = (state.inboxSeq ?? 0) + 1;
  state.inboxSeq = sequence;
  const entry: InboxEntry = {
    id: `${atMs}-${category}-${sequence}`,
    category,
    title: payload.title,
    body: payload.body,
    atMs,
    occurredAtMs: payload.occurredAtMs || undefined,
    readAtMs: null,
    delivery,
    latchKey,
  };
  state.inbox = evict([...state.inbox, entry]);
  return entry;
}

function isSelected(entry: InboxEntry, ids: string[] | undefined): boolean {
  return ids === undefined || ids.includes(entry.id);
}
