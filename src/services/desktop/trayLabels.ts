/** Returns the texts of the tray's tooltip and of the status in its menu. */
import type { AgentState } from '../core/agentState.js';

export interface TrayStatusInput {
  unread: number;
  authDead: boolean;
  /** True while the stored sign-in cannot be read. */
  isKeyringLocked?: boolean;
  state: AgentState;
  /** True while the backend cannot be reached. */
  isOffline?: boolean;
  activeRecordings: number;
  /** The text that names the other agent which records for the household, or null. */
  standby: string | null;
}

export function unreadLabel(count: number): string {
  return `${count} unread alert${count === 1 ? '' : 's'}`;
}

export function unreadMenuLabel(count: number): string | null {
  return count > 0 ? `${unreadLabel(count)}…` : null;
}

export function trayTooltip(input: TrayStatusInput): string {
  const { unread, activeRecordings } = input;
  const prefix = unread > 0 ? `KORVA — ${unreadLabel(unread)} · ` : 'KORVA — ';
  return prefix + statusWords(input, `Recording (${activeRecordings} active)`, 'Error (check agent status)');
}

export function trayStatusLabel(input: Omit<TrayStatusInput, 'unread'>): string {
  return `● ${statusWords(input, `Recording — ${input.activeRecordings} active`, 'Error')}`;
}

function statusWords(
  { authDead, isKeyringLocked, state, standby, isOffline }: Omit<TrayStatusInput, 'unread'>,
  recording: string,
  error: string,
): string {
  if (isKeyringLocked && state !== 'recording') return 'Keyring is locked';
  if (authDead && !isKeyringLocked) return 'Sign in required';
  if (standby !== null && state !== 'recording') return standby;
  return { recording, error, online: isOffline ? 'Offline' : 'Online' }[state];
}
