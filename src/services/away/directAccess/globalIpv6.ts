/** Remembers this computer's global IPv6 address, because no heartbeat should wait for reading it. */
import { readStableGlobalIpv6 } from '../directIpv6.js';
import { learned } from './mapping.js';

const REFRESH_MS = 10 * 60_000;

let known: string | null = null;
let readAt = 0;

export function knownGlobalIpv6(): string | null {
  return known;
}

/** Reads the address now. */
export async function currentGlobalIpv6(): Promise<string | null> {
  readAt = Date.now();
  known = await readStableGlobalIpv6(learned.lanIp);
  return known;
}

/** Reads the address in the background when the known one is old. */
export function refreshGlobalIpv6(): void {
  if (Date.now() - readAt >= REFRESH_MS) void currentGlobalIpv6();
}
