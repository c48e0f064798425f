/** Keeps the account's list of networks with a verdict for each, and reports the verdicts to the backend. */
import { getApiClient } from '../../session/api.js';
import { failedStatus } from '../../session/http.js';
import type { JsonRecord } from '../../util/records.js';
import { errorText, isRecord, textOrNull } from '../../util/records.js';
import { tveNetworkIdOf } from '../tuners/channelSourceMap.js';
import type { HarvestFailureReason, HarvestResult, HarvestTarget } from './harvestResult.js';
import { readStateFile, removeStateFile, writeStateFile } from './tveFiles.js';

export interface TveNetwork {
  id: string;
  name: string;
  /** The https address of the network's live player page. */
  liveUrl: string;
  group: string | null;
  /** Lower comes first. */
  priority: number;
}

export type TveStatus =
  | 'available'
  | 'needs_sign_in'
  | 'not_entitled'
  | 'drm'
  | 'dash_only'
  | 'no_stream'
  /** The network showed a bot check. */
  | 'blocked'
  | 'error'
  /** Not judged yet. */
  | 'unknown';

export interface TveVerdict {
  id: string;
  status: TveStatus;
  /** Null unless the network is available. */
  encryption: 'none' | 'aes128' | null;
  /** A fixed sentence for the household. */
  detail: string | null;
  /** ISO 8601; empty for a network that was not judged yet. */
  checkedAt: string;
}

const DEFAULT_PRIORITY = 100;
const MAX_NAME_LENGTH = 80;
const MAX_DETAIL_LENGTH = 200;
const PUSH_DELAY_MS = 5000;
const BLOCKED_VERDICT_TTL_MS = 24 * 60 * 60 * 1000;

const STATUS_OF_FAILURE: Record<HarvestFailureReason, TveStatus> = {
  needs_sign_in: 'needs_sign_in',
  not_entitled: 'not_entitled',
  drm: 'drm',
  dash_only: 'dash_only',
  no_stream: 'no_stream',
  bot_defense: 'blocked',
  rate_limited: 'error',
  load_failed: 'error',
};

let catalog: TveNetwork[] = [];
let enabled = false;
let account: string | null = null;
const verdicts = new Map<string, TveVerdict>();
let pendingPush: NodeJS.Timeout | null = null;
let probing: Promise<void> | null = null;

/** Asks the backend for the account's networks. Returns whether the feature is on afterwards. */
export async function refreshCatalog(): Promise<boolean> {
  try {
    const { data } = await getApiClient().get('/api/tve/catalog');
    // A proxy's error page is not a list. Treated as an empty one, it would remove all networks for hours.
    if (!isRecord(data)) throw new Error('something other than the backend answered');
    setCatalog(parseCatalog(data.networks).sort(byPriority), true);
    writeStateFile('catalog.json', { networks: catalog });
  } catch (error) {
    const status = failedStatus(error);
    if (status === 404 || status === 403) {
      setCatalog([], false);
    } else {
      const { networks } = readStateFile('catalog.json');
      const cached = parseCatalog(networks);
      if (Array.isArray(networks) && networks.length > 0) setCatalog(cached, cached.length > 0);
    }
  }
  return enabled;
}

/** Returns true if the backend has a list of networks for the account. */
export function isTveEnabled(): boolean {
  return enabled;
}

export function tveCatalog(): readonly TveNetwork[] {
  return catalog;
}

/** Returns one verdict for each network, in the order of the catalog. */
export function tveVerdicts(): TveVerdict[] {
  return catalog.map(
    ({ id }) => verdicts.get(id) ?? { id, status: 'unknown', encryption: null, detail: null, checkedAt: '' },
  );
}

export function targetFor(id: string): HarvestTarget | null {
  const network = catalog.find((network) => network.id === id);
  return network ? { id, liveUrl: network.liveUrl } : null;
}

/** Loads the stored verdicts, unless they are another account's. */
export function initTveState(): void {
  const { account: storedFor, networks } = readStateFile('status.json');
  // While nobody is signed in, the file must continue to name the account that the provider sign-in belongs to.
  account ??= textOrNull(storedFor);
  if (textOrNull(storedFor) !== null && storedFor !== account) return;
  if (!Array.isArray(networks)) return;
  for (const verdict of networks.filter(isVerdict)) verdicts.set(verdict.id, verdict);
}

/** Returns the account that the stored verdicts belong to. */
export function tveStoredAccount(): string | null {
  return textOrNull(readStateFile('status.json').account);
}

export function bindTveAccount(id: string): void {
  account = id;
  const stored = readStateFile('status.json');
  if (stored.account === id) return;
  // Verdicts from before accounts were recorded belong to whoever is signed in.
  const adopted =
    textOrNull(stored.account) === null && Array.isArray(stored.networks) ? stored.networks : [];
  writeStateFile('status.json', {
    account: id,
    networks: verdicts.size > 0 ? [...verdicts.values()] : adopted,
  });
}

/** Turns the feature off until the next catalog is read. */
export function turnTveOff(): void {
  setCatalog([], false);
}

/** Forgets the networks and verdicts of the account, because another account has signed in. */
export function forgetTveAccountState(): void {
  verdicts.clear();
  turnTveOff();
  account = null;
  if (pendingPush !== null) clearTimeout(pendingPush);
  pendingPush = null;
  removeStateFile('status.json');
  removeStateFile('catalog.json');
}

export function noteHarvest(id: string, result: HarvestResult): void {
  if (result.ok) noteVerdict(id, 'available', null, result.encryption);
  else noteVerdict(id, statusOfHarvest(result), result.detail);
}

export function noteVerdict(
  id: string,
  status: TveStatus,
  detail: string | null,
  encryption?: 'none' | 'aes128',
): void {
  const previous = verdicts.get(id);
  verdicts.set(id, {
    id,
    status,
    encryption: status === 'available' ? (encryption ?? previous?.encryption ?? null) : null,
    detail,
    checkedAt: new Date().toISOString(),
  });
  if (status !== previous?.status) console.log(`[tve] ${id}: ${previous?.status ?? 'unknown'} → ${status}`);
  schedulePush();
}

/** Called after a provider sign-out. Verdicts that do not depend on the sign-in stay as they are. */
export function markAllSignedOut(): void {
  for (const { id, status } of tveVerdicts()) {
    if (!['unknown', 'available', 'not_entitled'].includes(status)) continue;
    noteVerdict(id, 'needs_sign_in', 'Signed out of the TV provider on this recorder.');
  }
}

/** Reports the verdicts to the backend. Returns whether the backend took them. */
export async function pushStatus(): Promise<boolean> {
  if (!enabled) return false;
  const networks = tveVerdicts()
    .filter(({ status }) => status !== 'unknown')
    .map((verdict) => ({ ...verdict, detail: scrubDetail(verdict.detail) }));
  try {
    await getApiClient().post('/api/tve/status', { networks });
    return true;
  } catch (error) {
    console.warn(`[tve] status push failed (${failedStatus(error) ?? errorText(error)})`);
    return false;
  }
}

/**
 * Checks one network after the other, since each check loads a page on the household's provider account. If a
 * check is already running, returns that one.
 */
export function probeNetworks(harvest: (id: string) => Promise<unknown>): Promise<void> {
  probing ??= probe(harvest).finally(() => {
    probing = null;
  });
  return probing;
}

export function isProbing(): boolean {
  return probing !== null;
}

/** Returns true for a verdict that another check would not change. */
export function isSettledRefusal(verdict: TveVerdict | undefined, now: number): boolean {
  if (verdict === undefined) return false;
  const { status, checkedAt } = verdict;
  const isRecent = now - Date.parse(checkedAt) < BLOCKED_VERDICT_TTL_MS;
  return status === 'drm' || status === 'dash_only' || (status === 'blocked' && isRecent);
}

export function statusOfHarvest(result: HarvestResult): TveStatus {
  return result.ok ? 'available' : STATUS_OF_FAILURE[result.reason];
}

/** Returns null for a row that cannot be used. Only https pages are accepted, because the browser opens them. */
export function parseCatalogRow(row: JsonRecord): TveNetwork | null {
  const name = typeof row.name === 'string' ? row.name.trim() : '';
  const address = [row.live_url, row.liveUrl].find((value) => typeof value === 'string') ?? '';
  const { id, group, priority } = row;
  // The reference "tve:<id>" stands for the id elsewhere, so the id itself must be the bare form.
  if (typeof id !== 'string' || tveNetworkIdOf(id) !== id || name === '' || !URL.canParse(address))
    return null;
  const { protocol, href } = new URL(address);
  if (protocol !== 'https:') return null;
  return {
    id,
    name: name.slice(0, MAX_NAME_LENGTH),
    liveUrl: href,
    group: typeof group === 'string' ? group : null,
    priority: typeof priority === 'number' && Number.isFinite(priority) ? priority : DEFAULT_PRIORITY,
  };
}

/** Removes all addresses from a detail before it is sent to the backend. */
export function scrubDetail(detail: string | null): string | null {
  return detail?.replace(/\b[a-z][a-z0-9+.-]*:\/\/\S*/gi, '[address]').slice(0, MAX_DETAIL_LENGTH) ?? null;
}

async function probe(harvest: (id: string) => Promise<unknown>): Promise<void> {
  const now = Date.now();
  for (const { id } of catalog.filter(({ id }) => !isSettledRefusal(verdicts.get(id), now))) {
    try {
      await harvest(id);
    } catch (error) {
      console.warn(`[tve] check of ${id} failed`, error);
    }
  }
}

function setCatalog(networks: TveNetwork[], on: boolean): void {
  catalog = networks;
  enabled = on;
}

function parseCatalog(rows: unknown): TveNetwork[] {
  if (!Array.isArray(rows)) return [];
  return rows
    .filter(isRecord)
    .map(parseCatalogRow)
    .filter((network) => network !== null);
}

function byPriority(one: TveNetwork, other: TveNetwork): number {
  return one.priority - other.priority || one.name.localeCompare(other.name);
}

/** Writes all verdicts to the file at once, and sends them to the backend a few seconds later, together with later ones. */
function schedulePush(): void {
  writeStateFile('status.json', { ...(account !== null && { account }), networks: [...verdicts.values()] });
  pendingPush ??= setTimeout(() => {
    pendingPush = null;
    void pushStatus();
  }, PUSH_DELAY_MS).unref();
}

function isVerdict(value: unknown): value is TveVerdict {
  return isRecord(value) && typeof value.id === 'string';
}
