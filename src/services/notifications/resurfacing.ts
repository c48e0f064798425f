/** Reminds of unread alerts when somebody is back at the computer. */
import { shell } from '../../shell/index.js';
import { updateTray } from '../core/agentState.js';
import { callInboxListener, onInboxChanged } from './inbox.js';
import { enabled, fire } from './notifier.js';
import { notifyState, saveNotifyState } from './notifyStore.js';

/** Whoever sat here ten minutes ago has seen the banner itself. */
const RESURFACE_GRACE_MS = 600_000;

export interface ResurfaceResult {
  fired: boolean;
  /** How many alerts were waiting for this. */
  count: number;
}

/** Reminds after an unlock, and after a wake that no unlock will follow; the tray's badge follows the inbox. */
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

/** One banner for all unread alerts that nobody has been reminded of; each is counted in such a banner once. */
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
  if (!fire(named.category, { ...payload, actions: ['details'] }, { events: [] })) {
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
