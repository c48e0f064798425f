/** Decides which web pages may send requests to the local server. */
import type { IncomingMessage } from 'node:http';
import { PRODUCTION_DASHBOARD_URL } from '../../config.js';
import { isLoopbackHost } from './callerGate.js';
import { firstHeader } from './streamPath.js';

export const PROD_ORIGINS: readonly string[] = [new URL(PRODUCTION_DASHBOARD_URL).origin];
/** The origins of a dashboard that runs on a developer's computer. */
export const DEV_ORIGINS: readonly string[] = ['http://localhost:3000', 'http://127.0.0.1:3000'];

export type OriginVerdict = 'none' | 'allowed' | 'foreign';

/** Returns the allowed origins: the dashboard's, those of `extraUrls`, and in development those of a local dashboard. */
export function localServerOrigins(extraUrls: readonly string[], isDev: boolean): Set<string> {
  const allowed = new Set([...PROD_ORIGINS, ...(isDev ? DEV_ORIGINS : [])]);
  for (const url of extraUrls) if (URL.canParse(url)) allowed.add(new URL(url).origin);
  allowed.delete('null'); // the origin of a URL without "https://", and also what every sandboxed page sends
  return allowed;
}

/** Sandboxed frames and local files send the origin "null", which is never allowed. */
export function originVerdict(origin: string | undefined, allowed: ReadonlySet<string>): OriginVerdict {
  if (!origin) return 'none';
  return allowed.has(origin) ? 'allowed' : 'foreign';
}

/**
 * Returns whether a request without an Origin header may come from another site, such as from its media element or link.
 * Browsers mark such requests with `Sec-Fetch-Site`, but only for hosts that they trust, such as localhost. Without the
 * header, a request to another name of this computer counts as cross-site.
 */
export function crossSiteWithoutOrigin(req: IncomingMessage): boolean {
  const site = firstHeader(req, 'sec-fetch-site');
  if (site === undefined) return !isLoopbackHost(firstHeader(req, 'host'));
  return site === 'cross-site' || site === 'same-site';
}
