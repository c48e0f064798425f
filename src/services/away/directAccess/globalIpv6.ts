/** Caches the global IPv6 address of this computer, so that heartbeats do not wait for it. */
import { readStableGlobalIpv6 } from '../directIpv6.js';
import { learned } from './mapping.js';

const REFRESH_MS = 10 * 60_000;

let known: string | null = null;
let readAt = 0;

export function knownGlobalIpv6(): string | null {
  return known;
}

/** Reads the address and updates the cache. */
export async function currentGlobalIpv6(): Promise<string | null> {
  readAt = Date.now();
  known = await readStableGlobalIpv6(learned.lanIp);
  return known;
}

/** Updates the cache in the background when it is old. */
export function refreshGlobalIpv6(): void {
  if (Date.now() - readAt >= REFRESH_MS) void currentGlobalIpv6();
}
