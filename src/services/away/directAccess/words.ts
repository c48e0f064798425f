/** The texts in the user interface about the state of direct access. */
import type { DirectMode } from '../../core/userConfig.js';

export interface StatusContext {
  mode?: DirectMode;
  onDemand?: boolean;
  /** True while the router's port is open. */
  open?: boolean;
  status6?: string | null;
  /** True while the router's IPv6 firewall is open. */
  open6?: boolean;
  port6?: number;
}

export const MANUAL_MODE_NOTE =
  'Your forward keeps the port open all the time. Automatic opens it only while you watch.';

/** Returns the main line. `status` is the backend's result; a value from a newer backend counts as off. */
export function directStatusWords(status: string | null, port: number, context: StatusContext = {}): string {
  const { mode, onDemand, open, status6, open6, port6 = port } = context;
  if (status === 'on') {
    if (mode === 'manual') return `Direct: on (port ${port} stays open: you forwarded it on your router)`;
    if (!onDemand) return 'Direct: on';
    return `Direct: on (${open ? 'open now, someone is watching' : 'opens when you watch'} away from home)`;
  }
  if (status6 === 'on') {
    if (mode === 'manual') return `Direct: on (IPv6, port ${port6} stays open: you opened it on your router)`;
    if (!onDemand) return 'Direct: on (IPv6)';
    const isOpen = open6 || open;
    return `Direct: on (IPv6, ${isOpen ? 'open now, someone is watching' : 'opens when you watch'} away from home)`;
  }
  switch (status) {
    case 'cgnat':
      return 'Direct: blocked by your provider (shared internet address)';
    case 'double_nat':
      return 'Direct: blocked by a second router';
    case 'no_mapping':
      return `Direct: your router did not open the port automatically. Forward port ${port} to this computer, or turn on UPnP`;
    case 'blocked_inbound':
      return `Direct: blocked by your provider or router (port ${port} is not reachable from the internet)`;
    case 'checking':
      return 'Direct: checking…';
    case 'no_certificate':
      return 'Direct: reachable, waiting for a certificate';
    default:
      return 'Direct: off';
  }
}

/** Returns the line about IPv6, or null. `v4On` is true when the main line is about IPv4. */
export function directV6Note(
  status6: string | null,
  port: number,
  { v4On }: { v4On: boolean },
): string | null {
  switch (status6) {
    case 'on':
      return v4On ? 'IPv6: on as well' : null;
    case 'blocked_firewall':
      return `IPv6: blocked by your router's IPv6 firewall. Allow port ${port} to this computer in the router's IPv6 firewall settings`;
    case 'blocked_inbound':
      return `IPv6: port ${port} is not reachable from the internet`;
    case 'no_certificate':
      return 'IPv6: reachable, waiting for a certificate';
    case 'checking':
      return 'IPv6: checking…';
    default:
      return null;
  }
}

export function blockedAttemptsWords(count: number): string | null {
  if (!Number.isInteger(count) || count <= 0) return null;
  return count === 1 ? '1 blocked attempt today' : `${count} blocked attempts today`;
}
