/** Decides when a network is harvested, and keeps the result. */
import { createLimit } from '../../../util/limit.js';
import type { HarvestResult, HarvestSuccess, HarvestTarget } from '../harvestResult.js';
import { CHECK_FAILED, failure, PAGE_GONE } from '../harvestResult.js';
import type { HlsVariant, MasterPlaylist } from '../hlsPlaylist.js';
import { isMasterPlaylist, parseMasterPlaylist, pickAudio, pickVariant } from '../hlsPlaylist.js';
import type { RelayEntry } from './entries.js';
import { entryOf } from './entries.js';
import { adoptPersistedFreeze, freeze, isPersisted, runningFreeze } from './freezes.js';
import { depsOf } from './playlistChannels.js';
import type { RelayDeps } from './state.js';
import { relay } from './state.js';

const MIN_REHARVEST_SPACING_MS = 20_000;
const MAX_HARVESTS_PER_FLIGHT = 3;

const NOT_RUNNING = failure('load_failed', 'TV provider channels are not running on this recorder.');
const NOT_LISTED = failure('no_stream', 'This network is not in the TV provider channel list.');

/** Each harvest of a network is a page of the browser, which can take minutes. */
const inSlot = createLimit(2);

/**
 * Harvests the network. Callers share a running harvest. For a frozen network, and for one that was harvested a moment
 * ago, returns the last result. `why` is for the log. Never rejects.
 */
export async function harvestNetwork(id: string, why: string): Promise<HarvestResult> {
  const entry = entryOf(id);
  const deps = depsOf(entry);
  if (deps === null) return NOT_RUNNING;
  if (entry.inflight !== null) return entry.inflight;
  const now = deps.now();
  adoptPersistedFreeze(entry, now);
  const frozen = runningFreeze(entry, now);
  if (frozen !== null) return frozen;
  const sinceLastMs = Math.abs(now - entry.lastHarvestStart); // negative if the clock was set back
  if (entry.lastResult !== null && sinceLastMs < MIN_REHARVEST_SPACING_MS) return entry.lastResult;
  const target = deps.target(id);
  if (target === null) return NOT_LISTED;
  // There must be no `await` before this line, so that a second caller finds the running harvest.
  entry.lastHarvestStart = now;
  const run = () => harvestAndAdopt(deps, entry, target, why);
  entry.inflight = (entry.address === null ? inSlot(run) : run()).finally(() => {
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
  const result = await harvestInOneSession(deps, entry, target, why);
  if (depsOf(entry) !== deps) return result; // the relay was stopped meanwhile
  const adopted = adopt(entry, result, deps.now());
  if (!adopted.ok) freeze(entry, adopted, deps.now());
  entry.lastResult = adopted;
  deps.onVerdict(entry.id, adopted);
  return adopted;
}

/**
 * Repeats the harvest if the sign-in has changed or the page has ended in the meantime. Never returns a stream that was
 * found with an earlier sign-in.
 */
async function harvestInOneSession(
  deps: RelayDeps,
  entry: RelayEntry,
  target: HarvestTarget,
  why: string,
): Promise<HarvestResult> {
  let result: HarvestResult = CHECK_FAILED;
  let reason = why;
  for (let attempt = 1; attempt <= MAX_HARVESTS_PER_FLIGHT && depsOf(entry) === deps; attempt += 1) {
    const { epoch } = relay;
    console.log(`[tve] harvesting ${target.id} (${reason})`);
    try {
      result = await deps.harvest(target);
    } catch (error) {
      console.warn(`[tve] ${target.id}: the harvest failed`, error);
      result = CHECK_FAILED;
    }
    if (!result.ok && isPersisted(result.reason)) break; // a bot check does not depend on the sign-in
    if (epoch !== relay.epoch) {
      result = CHECK_FAILED;
      reason = 'again, the TV provider sign-in changed';
    } else if (result === PAGE_GONE) reason = 'again, its page ended';
    else break;
  }
  return result;
}

/** Stores the stream in the entry. Returns the failure if there is no stream, or if its playlist cannot be used. */
function adopt(entry: RelayEntry, result: HarvestResult, now: number): HarvestResult {
  const { id } = entry;
  if (!result.ok) {
    console.warn(`[tve] ${id}: ${result.reason} — ${result.detail}`);
    return result;
  }
  try {
    install(entry, result);
    entry.lastGoodAt = { video: now, audio: now };
    console.log(`[tve] ${id}: stream found (${result.encryption === 'none' ? 'clear' : 'AES-128'})`);
    return result;
  } catch (error) {
    console.warn(`[tve] ${id}: the master playlist cannot be used`, error);
    return CHECK_FAILED;
  }
}

function install(
  entry: RelayEntry,
  { masterUrl, masterBase, masterText, headers, cookies }: HarvestSuccess,
): void {
  if (isMasterPlaylist(masterText)) {
    const master = parseMasterPlaylist(masterText, masterBase);
    const video = matchVariant(master, entry.renditions.video);
    entry.renditions = { video, audio: video && pickAudio(master, video) };
    entry.variants = master.variants;
  } else {
    const unknown = { bandwidth: 0, width: null, height: null, codecs: null, audioGroup: null };
    entry.renditions = { video: { uri: masterUrl, ...unknown }, audio: null };
    entry.variants = [];
  }
  entry.olderPlaylists = { ...entry.lastPlaylists };
  entry.headers = headers;
  entry.cookies = cookies;
  entry.lastFailure = null;
}

/** Returns the variant that is most similar to the previous one, so that a recording does not change its picture size. */
function matchVariant({ variants }: MasterPlaylist, previous: HlsVariant | null): HlsVariant | null {
  if (previous === null) return pickVariant(variants);
  const distance = ({ bandwidth }: HlsVariant) => Math.abs(bandwidth - previous.bandwidth);
  const [nearest] = variants
    .filter(({ height }) => height === previous.height)
    .sort((one, other) => distance(one) - distance(other));
  return nearest ?? pickVariant(variants);
}
