/**
 * Which relays this agent may use, in the order to try them: the operator's list, else the backend's, else the one
 * that the backend gave before the last start.
 */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { appHome, config } from '../../config.js';
import { readJsonFile, writeFileAtomic } from '../util/atomicFile.js';
import { asRecord } from '../util/records.js';

const MAX_HOSTS = 16;
const CACHE_FILE = 'relay-hosts.json';

/** Null until the backend has been heard from in this run; an empty list is its word that there is no relay. */
let backendHosts: string[] | null = null;
/** Null until the file has been read; empty when it holds nothing of use. */
let cachedHosts: string[] | null = null;

export function resolveRelayHosts(): string[] {
  const operatorHosts = envRelayHosts();
  return operatorHosts.length > 0 ? operatorHosts : (backendHosts ?? readCache());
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
  writeCache(hosts);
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

function cachePath(): string {
  return join(appHome(), '.trevik', CACHE_FILE);
}

function readCache(): string[] {
  cachedHosts ??= sanitize(asRecord(readJsonFile(cachePath())).hosts) ?? [];
  return cachedHosts;
}

/** An empty list is not kept: a start without the backend tries the last relays there were. */
function writeCache(hosts: string[]): void {
  if (hosts.length === 0 || isDeepStrictEqual(hosts, readCache())) return;
  try {
    const content = { hosts, savedAt: new Date().toISOString() };
    writeFileAtomic(cachePath(), JSON.stringify(content, null, 2));
    cachedHosts = hosts;
    console.log(`[relay] cached ${hosts.length} host(s) for the next cold start`);
  } catch (error) {
    console.warn('[relay] could not cache the host list', error);
  }
}
