/** The words of the tray: its tooltip, the menu's status row and the unread alerts. */
import type { AgentState } from '../core/agentState.js';

export interface TrayStatusInput {
  unread: number;
  authDead: boolean;
  state: AgentState;
  activeRecordings: number;
  /** Who records instead, when another agent of the household does. */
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
  { authDead, state, standby }: Omit<TrayStatusInput, 'unread'>,
  recording: string,
  error: string,
): string {
  if (authDead) return 'Sign in required';
  if (standby !== null && state !== 'recording') return standby;
  return { recording, error, online: 'Online' }[state];
}
