/**
 * Returns the relays that this agent may use, in the order in which to try them. They come from the environment, from
 * the backend, or from the backend's list in an earlier run.
 */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { appHome, config } from '../../config.js';
import { asRecord } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';

const MAX_HOSTS = 16;

/** Null until the backend has sent a list in this run. An empty list means that there is no relay. */
let backendHosts: string[] | null = null;

/** The latest list of the backend that was not empty. */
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

/** Returns where the list comes from, for the log. */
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

/** Stores the list of a heartbeat reply, if it has one. Returns whether the relays or their order have changed. */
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

/** Returns null for a value that is not a list. */
function sanitize(value: unknown): string[] | null {
  if (!Array.isArray(value)) return null;
  const hosts = value.map((host) => (typeof host === 'string' ? host.trim() : '')).filter(Boolean);
  return [...new Set(hosts)].slice(0, MAX_HOSTS);
}

/** Stores the list for a start without the backend. An empty list does not replace the stored one. */
function cacheHosts(hosts: string[]): void {
  if (hosts.length === 0 || (isCached && isDeepStrictEqual(hosts, cache.load()))) return;
  isCached = cache.save(hosts);
  if (isCached) console.log(`[relay] cached ${hosts.length} host(s) for the next cold start`);
}
