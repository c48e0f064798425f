/** Which web pages may call this recorder from a browser. */
import type { IncomingMessage } from 'node:http';
import { PRODUCTION_DASHBOARD_URL } from '../../config.js';
import { isLoopbackHost } from './callerGate.js';
import { firstHeader } from './streamPath.js';

export const PROD_ORIGINS: readonly string[] = [new URL(PRODUCTION_DASHBOARD_URL).origin];
/** A dashboard that a developer runs on this computer. */
export const DEV_ORIGINS: readonly string[] = ['http://localhost:3000', 'http://127.0.0.1:3000'];

export type OriginVerdict = 'none' | 'allowed' | 'foreign';

/** The release's own origins, in a development build those of a local dashboard, and the extra addresses' origins. */
export function localServerOrigins(extraUrls: readonly string[], isDev: boolean): Set<string> {
  const allowed = new Set([...PROD_ORIGINS, ...(isDev ? DEV_ORIGINS : [])]);
  for (const url of extraUrls) if (URL.canParse(url)) allowed.add(new URL(url).origin);
  allowed.delete('null'); // what an address without "https://" parses to, and what every sandboxed page sends
  return allowed;
}

/** Sandboxed frames and local files send the word "null": foreign like any other stranger. */
export function originVerdict(origin: string | undefined, allowed: ReadonlySet<string>): OriginVerdict {
  if (!origin) return 'none';
  return allowed.has(origin) ? 'allowed' : 'foreign';
}

/**
 * A media element or a link of another site: browsers send no Origin with it, but say where it came from. They say so
 * only to names that are this computer's for certain; "0.0.0.0" and its host name lead here too, and tell nothing.
 */
export function crossSiteWithoutOrigin(req: IncomingMessage): boolean {
  const site = firstHeader(req, 'sec-fetch-site');
  if (site === undefined) return !isLoopbackHost(firstHeader(req, 'host'));
  return site === 'cross-site' || site === 'same-site';
}
