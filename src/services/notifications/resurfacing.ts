/** Reminds the user of unread alerts after the computer was locked or asleep. */
import { shell } from '../../shell/index.js';
import { updateTray } from '../core/agentState.js';
import { callInboxListener, onInboxChanged } from './inbox.js';
import { enabled, fire } from './notifier.js';
import { notifyState, saveNotifyState } from './notifyStore.js';

/** Alerts that are newer than this need no reminder, because the user has probably seen the banner. */
const RESURFACE_GRACE_MS = 600_000;

export interface ResurfaceResult {
  fired: boolean;
  /** How many unread alerts the user has not been reminded of before. */
  count: number;
}

/**
 * Reminds after the screen is unlocked, and after a wake without a lock. Also updates the tray when the inbox
 * changes.
 */
export function startAlertResurfacing(): void {
  const { power } = shell();
  let locked = false;
  power.on('lock', () => {
    locked = true;
  });
  power.on('unlock', () => {
    locked = false;
    attempt('screen unlocked');
  });
  power.on('resume', () => {
    if (!locked) attempt('woke from sleep');
  });
  onInboxChanged(updateTray);
}

/** Shows one banner for all unread alerts, if there are any that the user has not been reminded of. */
export function resurfaceUnreadAlerts(): ResurfaceResult {
  const { inbox } = notifyState();
  const now = Date.now();
  const unread = inbox.filter((entry) => entry.readAtMs === null);
  const pending = unread.filter((entry) => !entry.resurfaced && entry.atMs < now - RESURFACE_GRACE_MS);
  const count = pending.length;
  if (count === 0) return { fired: false, count };
  const named = pending.findLast((entry) => enabled(entry.category));
  if (named === undefined) {
    console.log(
      `[notifier] ${count} unread alert(s) pending, but every category they came from is switched off — no re-surface`,
    );
    return { fired: false, count };
  }

  const total = unread.length;
  const lead = named === unread.at(-1) ? 'Most recent' : 'Including';
  const payload =
    total === 1
      ? {
          title: 'You may have missed a KORVA alert',
          body: `${named.title} — click the KORVA icon in your menu bar to read it.`,
        }
      : {
          title: `You may have missed ${total} KORVA alerts`,
          body: `${lead}: ${named.title}. Click the KORVA icon in your menu bar to read them.`,
        };
  if (!fire(named.category, { ...payload, actions: ['details'] }, { entries: [] })) {
    console.log(
      `[notifier] re-surface of ${count} unread alert(s) was not delivered — left pending for the next unlock`,
    );
    return { fired: false, count };
  }
  for (const entry of pending) entry.resurfaced = true;
  saveNotifyState();
  callInboxListener();
  console.log(`[notifier] re-surfaced ${count} unread alert(s) after wake`);
  return { fired: true, count };
}

function attempt(why: string): void {
  try {
    const { fired, count } = resurfaceUnreadAlerts();
    if (fired) console.log(`[main] ${why}: re-surfaced ${count} unread alert(s)`);
    else if (count > 0) console.log(`[main] ${why}: ${count} unread alert(s) still pending, no banner sent`);
    updateTray();
  } catch (error) {
    console.warn('[main] alert re-surface failed', error);
  }
}
