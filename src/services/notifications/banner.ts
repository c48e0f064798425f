/** Shows one notification on the desktop, and handles the click on it. */
import { shell } from '../../shell/index.js';
import { endsWithPunctuation } from './wording.js';

export type NotificationAction = 'again' | 'details' | 'dashboard' | 'signin' | 'drive';

export interface NotificationPayload {
  title: string;
  body: string;
  /** The buttons. Where the desktop shows none, a click on the notification runs the first action. */
  actions?: NotificationAction[];
  /** When the event happened, if that was earlier. */
  occurredAtMs?: number;
}

/** The functions for the actions. A missing one is replaced by `showDetails`. */
export interface NotifierUiHooks {
  showDetails: () => void;
  openDashboard: () => void;
  signIn?: () => void;
  chooseDrive?: () => void;
  /** Shows a balloon at the tray icon, on a desktop without notifications. */
  balloon?: (title: string, content: string) => void;
}

export const ACTION_LABELS: Readonly<Record<NotificationAction, string>> = {
  again: 'Find Another Airing',
  details: 'Show Details',
  dashboard: 'Open Dashboard',
  signin: 'Sign In',
  drive: 'Choose Another Drive',
};

export const ACTION_HINTS: Readonly<Record<NotificationAction, string>> = {
  again: 'Click this to find another airing.',
  details: 'Click this for details.',
  dashboard: 'Click this to open your KORVA dashboard.',
  signin: 'Click this to sign in.',
  drive: 'Click this to choose another drive.',
};

let hooks: Partial<NotifierUiHooks> = {};

export function setUiHooks(next: NotifierUiHooks): void {
  hooks = next;
}

/** Shows the notification, or a balloon at the tray icon if the desktop has none. Throws when the desktop refuses it. */
export function showBanner(payload: NotificationPayload, options: { silent: boolean }): void {
  const { notifications } = shell();
  if (!notifications.isSupported()) {
    hooks.balloon?.(payload.title, payload.body);
    console.warn(`[notifier] OS notifications unsupported — balloon fallback: ${payload.title}`);
    return;
  }
  const actions = payload.actions ?? [];
  // Only macOS shows buttons reliably. On other systems a click runs the first action, and the text says so.
  const withButtons = process.platform === 'darwin';
  notifications.show({
    title: payload.title,
    body: withButtons ? payload.body : bodyWithActionHint(payload),
    silent: options.silent,
    buttons: withButtons ? actions.map((action) => ACTION_LABELS[action]) : undefined,
    onClick: () => runAction(withButtons ? undefined : actions[0]),
    onButton: (index) => runAction(actions[index]),
  });
}

export function bodyWithActionHint({ body, actions }: NotificationPayload): string {
  const primary = actions?.[0];
  if (primary === undefined || body.includes(ACTION_HINTS[primary])) return body;
  const text = body.trim();
  return `${text}${endsWithPunctuation(text) ? '' : '.'} ${ACTION_HINTS[primary]}`;
}

function runAction(action: NotificationAction | undefined): void {
  const opens = {
    again: hooks.openDashboard,
    dashboard: hooks.openDashboard,
    signin: hooks.signIn,
    drive: hooks.chooseDrive,
    details: hooks.showDetails,
  };
  const open = opens[action ?? 'details'] ?? hooks.showDetails;
  open?.();
}
