/** Decides when a network is harvested, and keeps what was found. */

import { adoptPersistedFreeze, freeze, isPersisted } from '../freezes.js';
import type { HarvestResult, HarvestSuccess, HarvestTarget } from '../harvestResult.js';
import { BROWSER_GONE, CHECK_FAILED, failure } from '../harvestResult.js';
import type { HlsVariant, MasterPlaylist } from '../hlsPlaylist.js';
import { isMasterPlaylist, parseMasterPlaylist, pickAudio, pickVariant } from '../hlsPlaylist.js';
import type { RelayEntry } from './entries.js';
import { entryOf, runningFreeze } from './entries.js';
import type { RelayDeps } from './state.js';
import { relay } from './state.js';

const MIN_REHARVEST_SPACING_MS = 20_000;
const MAX_CONCURRENT_HARVESTS = 2; // each one is a page of the browser
const MAX_HARVESTS_PER_FLIGHT = 3;

const NOT_RUNNING = failure('load_failed', 'TV provider channels are not running on this recorder.');
const NOT_LISTED = failure('no_stream', 'This network is not in the TV provider channel list.');

let harvesting = 0;
const waiting: (() => void)[] = [];

/**
 * Harvests the network, or returns why not. Callers share a harvest under way; a frozen network, and one harvested a
 * moment ago, answers with its last result. `why` is for the log. Never rejects.
 */
export async function harvestNetwork(id: string, why: string): Promise<HarvestResult> {
  const { deps } = relay;
  if (deps === null) return NOT_RUNNING;
  const entry = entryOf(id);
  if (entry.inflight !== null) return entry.inflight;
  const now = deps.now();
  adoptPersistedFreeze(entry, now);
  const frozen = runningFreeze(entry, now);
  if (frozen !== null) return frozen;
  if (entry.lastResult !== null && now - entry.lastHarvestStart < MIN_REHARVEST_SPACING_MS)
    return entry.lastResult;
  const target = deps.target(id);
  if (target === null) return NOT_LISTED;
  // Nothing is awaited up to here: a second caller finds this harvest under way.
  entry.lastHarvestStart = now;
  entry.inflight = inSlot(() => harvestAndAdopt(deps, entry, target, why)).finally(() => {
    entry.inflight = null;
  });
  return entry.inflight;
}

async function harvestAndAdopt(
  deps: RelayDeps,
  entry: RelayEntry,
  target: HarvestTarget,
  why: string,
): Promise<HarvestResult> {
  const result = await harvestInOneSession(deps, target, why);
  if (relay.deps !== deps) return result; // the relay was stopped meanwhile
  const adopted = adopt(entry, result);
  if (!adopted.ok) freeze(entry, adopted, deps.now());
  entry.lastResult = adopted;
  deps.onVerdict(entry.id, adopted);
  return adopted;
}

/** Harvests again when the sign-in changed while the page loaded, and when the browser ended under it. */
async function harvestInOneSession(
  deps: RelayDeps,
  target: HarvestTarget,
  why: string,
): Promise<HarvestResult> {
  let result: HarvestResult = CHECK_FAILED;
  let reason = why;
  for (let attempt = 1; attempt <= MAX_HARVESTS_PER_FLIGHT && relay.deps === deps; attempt += 1) {
    const { epoch } = relay;
    console.log(`[tve] harvesting ${target.id} (${reason})`);
    try {
      result = await deps.harvest(target);
    } catch (error) {
      console.warn(`[tve] ${target.id}: the harvest failed`, error);
      result = CHECK_FAILED;
    }
    if (!result.ok && isPersisted(result.reason)) break; // a bot check stands whoever is signed in
    if (epoch !== relay.epoch) reason = 'again, the TV provider sign-in changed';
    else if (result === BROWSER_GONE) reason = 'again, the browser ended';
    else break;
  }
  return result;
}

/** Takes the stream over. Returns the failure when there is none, or when it cannot be read. */
function adopt(entry: RelayEntry, result: HarvestResult): HarvestResult {
  const { id } = entry;
  if (!result.ok) {
    console.warn(`[tve] ${id}: ${result.reason} — ${result.detail}`);
    return result;
  }
  try {
    install(entry, result);
    console.log(`[tve] ${id}: stream found (${result.encryption === 'none' ? 'clear' : 'AES-128'})`);
    return result;
  } catch (error) {
    console.warn(`[tve] ${id}: the master playlist cannot be used`, error);
    return CHECK_FAILED;
  }
}

function install(entry: RelayEntry, { masterUrl, masterBase, masterText, headers }: HarvestSuccess): void {
  if (isMasterPlaylist(masterText)) {
    const master = parseMasterPlaylist(masterText, masterBase);
    const video = matchVariant(master, entry.renditions.video);
    entry.renditions = { video, audio: video && pickAudio(master, video) };
  } else {
    const unknown = { bandwidth: 0, width: null, height: null, codecs: null, audioGroup: null };
    entry.renditions = { video: { uri: masterUrl, ...unknown }, audio: null };
  }
  entry.headers = headers;
  entry.lastFailure = null;
}

/** A recording stays on the rendition that it began on, as near as the new playlist allows. */
function matchVariant({ variants }: MasterPlaylist, previous: HlsVariant | null): HlsVariant | null {
  if (previous === null) return pickVariant(variants);
  const distance = ({ bandwidth }: HlsVariant) => Math.abs(bandwidth - previous.bandwidth);
  const [nearest] = variants
    .filter(({ height }) => height === previous.height)
    .sort((one, other) => distance(one) - distance(other));
  return nearest ?? pickVariant(variants);
}

async function inSlot<T>(work: () => Promise<T>): Promise<T> {
  if (harvesting < MAX_CONCURRENT_HARVESTS) harvesting += 1;
  else await new Promise<void>((resolve) => waiting.push(resolve)); // it takes over the slot of the one that ends
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else harvesting -= 1;
  }
}
