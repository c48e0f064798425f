/** Stores the notifier's state: the notifications that were shown, the conditions that exist, and the inbox. */
import { join } from 'node:path';
import { shell } from '../../shell/index.js';
import { asRecord, isRecord } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';
import type { CategoryId } from './categories.js';
import { isCategoryId } from './categories.js';

export const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const EVENT_TTL_MS = 30 * DAY_MS;
const INBOX_READ_TTL_MS = 7 * DAY_MS;
const INBOX_MAX = 100;

/** Whether the banner was shown, left out because of the hourly limit, or not supported by the desktop. */
export type Delivery = 'shown' | 'rateLimited' | 'unsupported';

export interface InboxEntry {
  id: string;
  category: CategoryId;
  title: string;
  body: string;
  /** When the entry was added. `occurredAtMs` is the time of the event, if it is known. */
  atMs: number;
  occurredAtMs?: number;
  readAtMs: number | null;
  delivery: Delivery;
  /** The condition that caused the entry. Removed when the condition has ended. */
  latchKey?: string;
  /** True when the user has been reminded of this unread entry. */
  resurfaced?: boolean;
}

type Moments = Record<string, number>;

export interface PersistedState {
  version: 1;
  /** The keys of notifications that are shown only once, with the time of the first one. */
  events: Moments;
  /** Oldest first. */
  inbox: InboxEntry[];
  /** The conditions that exist, with the time of the latest notification about each. */
  latches: Moments;
  /** The conditions that exist, but whose entry the user has removed from the inbox. */
  dismissedConditions: Moments;
  seriesNotifyCount: Record<string, number>;
  /** The times of the banners of the last hour. */
  history: number[];
  suppressedByRateLimit: number;
  permissionExplained: boolean;
  inboxSeq?: number;
  lastTestAt?: number;
  missedAckMs?: number;
}

const stateFile = createStateFile({
  path: () => join(shell().lifecycle.userDataDir, 'notify-state.json'),
  parse: (content) => prune(parseState(content), Date.now()),
  toText: (state) => JSON.stringify(state, null, 2),
  onWriteError: (error) => console.warn('[notifier] could not persist state', error),
});

/** Returns the one record that the notifier's modules read and change. After a change, call `saveNotifyState`. */
export function notifyState(): PersistedState {
  return stateFile.load();
}

export function saveNotifyState(): void {
  stateFile.save(notifyState());
}

/** Limits the size of the inbox. Removes the oldest read entries first, then the oldest unread ones. */
export function evict(inbox: InboxEntry[]): InboxEntry[] {
  const excess = inbox.length - INBOX_MAX;
  if (excess <= 0) return inbox;
  const read = inbox.filter((entry) => entry.readAtMs !== null);
  const unread = inbox.filter((entry) => entry.readAtMs === null);
  const dropped = new Set([...read, ...unread].slice(0, excess));
  return inbox.filter((entry) => !dropped.has(entry));
}

/** Removes the entries that were read more than a week ago. */
export function expireRead(inbox: InboxEntry[], now: number): InboxEntry[] {
  return inbox.filter((entry) => entry.readAtMs === null || entry.readAtMs > now - INBOX_READ_TTL_MS);
}

export function withinLastHour(history: number[], now: number): number[] {
  return history.filter((moment) => moment > now - HOUR_MS);
}

/** Removes the keys of notifications that may be shown again, because the first one was more than 30 days ago. */
export function expireEvents(events: Moments, now: number): Moments {
  return keep(events, (_, raisedAt) => raisedAt > now - EVENT_TTL_MS);
}

function keep(moments: Moments, test: (key: string, moment: number) => boolean): Moments {
  return Object.fromEntries(Object.entries(moments).filter(([key, moment]) => test(key, moment)));
}

function prune(loaded: PersistedState, now: number): PersistedState {
  return {
    ...loaded,
    events: expireEvents(loaded.events, now),
    dismissedConditions: keep(loaded.dismissedConditions, (key) => loaded.latches[key] !== undefined),
    history: withinLastHour(loaded.history, now),
    inbox: evict(expireRead(loaded.inbox, now)),
  };
}

function parseState(content: unknown): PersistedState {
  const raw = asRecord(content);
  return {
    version: 1,
    events: numbersIn(raw.events),
    inbox: Array.isArray(raw.inbox) ? raw.inbox.flatMap(parseEntry) : [],
    latches: numbersIn(raw.latches),
    dismissedConditions: numbersIn(raw.dismissedConditions),
    seriesNotifyCount: numbersIn(raw.seriesNotifyCount),
    history: Array.isArray(raw.history) ? raw.history.filter((moment) => typeof moment === 'number') : [],
    suppressedByRateLimit: numberOr(raw.suppressedByRateLimit, 0),
    permissionExplained: raw.permissionExplained === true,
    inboxSeq: numberOr(raw.inboxSeq, undefined),
    lastTestAt: numberOr(raw.lastTestAt, undefined),
    missedAckMs: numberOr(raw.missedAckMs, undefined),
  };
}

function parseEntry(raw: unknown): InboxEntry[] {
  if (!isRecord(raw)) return [];
  const { id, category, title, body, atMs, delivery, latchKey } = raw;
  if (typeof id !== 'string' || typeof title !== 'string' || typeof body !== 'string') return [];
  if (typeof atMs !== 'number' || !isCategoryId(category)) return [];
  return [
    {
      id,
      category,
      title,
      body,
      atMs,
      occurredAtMs: numberOr(raw.occurredAtMs, undefined),
      readAtMs: numberOr(raw.readAtMs, null),
      delivery: delivery === 'rateLimited' || delivery === 'unsupported' ? delivery : 'shown',
      latchKey: typeof latchKey === 'string' ? latchKey : undefined,
      resurfaced: raw.resurfaced === true || undefined,
    },
  ];
}

function numbersIn(value: unknown): Moments {
  const numeric = Object.entries(asRecord(value)).filter(
    (entry): entry is [string, number] => typeof entry[1] === 'number',
  );
  return Object.fromEntries(numeric);
}

function numberOr<T>(value: unknown, fallback: T): number | T {
  return typeof value === 'number' ? value : fallback;
}
