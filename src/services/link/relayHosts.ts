/**
 * Which relays this agent may use, in the order to try them: the operator's list, else the backend's, else the one
 * that the backend gave before the last start.
 */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { appHome, config } from '../../config.js';
import { asRecord } from '../util/records.js';
import { createStateFile } from '../util/stateFile.js';

const MAX_HOSTS = 16;

/** Null until the backend has been heard from in this run; an empty list is its word that there is no relay. */
let backendHosts: string[] | null = null;

/** The newest list of the backend that was not empty. */
const cache = createStateFile<string[]>({
  path: () => join(appHome(), '.trevik', 'relay-hosts.json'),
  parse: (content) => sanitize(asRecord(content).hosts) ?? [],
  toText: (hosts) => JSON.stringify({ hosts, savedAt: new Date().toISOString() }, null, 2),
  onWriteError: (error) => console.warn('[relay] could not cache the host list', error),
});
let isCached = true;

export function resolveRelayHosts(): string[] {
  const operatorHosts = envRelayHosts();
  return operatorHosts.length > 0 ? operatorHosts : (backendHosts ?? cache.load());
}

/** For the log alone. */
export function relayHostsSource(): 'env' | 'backend' | 'cache' | 'none' {
  if (envRelayHosts().length > 0) return 'env';
  if (resolveRelayHosts().length === 0) return 'none';
  return backendHosts === null ? 'cache' : 'backend';
}

export function envRelayHosts(): string[] {
  return config.relayHosts
    .split(',')
    .map((host) => host.trim())
    .filter(Boolean);
}

/** Takes the list of a heartbeat reply, if it is one. Answers whether other relays count now, or in another order. */
export function setServerRelayHosts(offered: unknown): boolean {
  const hosts = sanitize(offered);
  if (hosts === null) return false;
  const before = resolveRelayHosts();
  backendHosts = hosts;
  cacheHosts(hosts);
  const now = resolveRelayHosts();
  if (isDeepStrictEqual(now, before)) return false;
  console.log(`[relay] host list → ${now.join(', ') || '(none)'} (${relayHostsSource()})`);
  return true;
}

/** Null for what is no list at all, which says less than an empty one. */
function sanitize(value: unknown): string[] | null {
  if (!Array.isArray(value)) return null;
  const hosts = value.map((host) => (typeof host === 'string' ? host.trim() : '')).filter(Boolean);
  return [...new Set(hosts)].slice(0, MAX_HOSTS);
}

/** Remembers the list for a start without the backend. An empty list is not kept, so that the last relays are tried. */
function cacheHosts(hosts: string[]): void {
  if (hosts.length === 0 || (isCached && isDeepStrictEqual(hosts, cache.load()))) return;
  isCached = cache.save(hosts);
  if (isCached) console.log(`[relay] cached ${hosts.length} host(s) for the next cold start`);
}
