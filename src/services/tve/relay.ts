/**
 * Gives the agent's own ffmpeg processes one lasting address for each TV network, while the tokens in the network's real
 * addresses expire within minutes.
 */
import { randomBytes } from 'node:crypto';
import type { Server } from 'node:http';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTveRelayBase } from '../tuners/channelSourceMap.js';
import { setPlaylistRelay } from '../tuners/webInput.js';
import type { RelayEntry } from './relay/entries.js';
import { allEntries, clearHarvest, dropEntry, hasGoodHarvest, isPlaying } from './relay/entries.js';
import { isPersisted, runningFreeze } from './relay/freezes.js';
import { relayAddress } from './relay/playlistChannels.js';
import { answer } from './relay/serve.js';
import type { RelayDeps } from './relay/state.js';
import { relay } from './relay/state.js';

export { harvestNetwork } from './relay/harvests.js';
export type { PrepareResult } from './relay/prepare.js';
export { prepareNetwork } from './relay/prepare.js';
export type { RelayDeps } from './relay/state.js';

const IDLE_DROP_MS = 300_000;
const SWEEP_MS = 60_000;

let server: Server | null = null;
/** Resolves to the relay's base address when it listens. Null while nobody needs the relay. */
let listening: Promise<string> | null = null;
let sweep: NodeJS.Timeout | undefined;
let carriesPlaylists = false;

/**
 * Starts the relay for the TV networks or joins it, and returns its base address. Rejects when it cannot listen or is stopped
 * meanwhile.
 */
export async function startTveRelay(deps: RelayDeps): Promise<string> {
  relay.deps = deps;
  listening ??= listen();
  const base = await listening;
  if (relay.deps === null) throw stoppedWhileStarting();
  setTveRelayBase(base);
  return base;
}

/** Resolves when the networks are no longer served. */
export async function stopTveRelay(): Promise<void> {
  setTveRelayBase(null); // first, so that no new ffmpeg gets the old address
  for (const entry of networks()) dropEntry(entry);
  relay.epoch += 1;
  relay.deps = null;
  await closeIfUnused();
}

/** Starts the relay for playlist channels. Until then, ffmpeg reads them without it. */
export async function startPlaylistRelay(): Promise<void> {
  carriesPlaylists = true;
  listening ??= listen();
  const base = await listening;
  if (carriesPlaylists) setPlaylistRelay((url) => relayAddress(base, url));
}

export async function stopPlaylistRelay(): Promise<void> {
  setPlaylistRelay(null);
  carriesPlaylists = false;
  await closeIfUnused();
}

async function closeIfUnused(): Promise<void> {
  if (carriesPlaylists || relay.deps !== null) return;
  clearInterval(sweep);
  for (const entry of allEntries()) dropEntry(entry);
  listening = null;
  const closing = server;
  server = null;
  if (closing === null) return;
  await new Promise<void>((resolve) => {
    closing.close(() => resolve());
    closing.closeAllConnections();
  });
}

/**
 * Called after the provider sign-in has changed. Forgets all streams and freezes, except freezes after a bot check or a
 * request to slow down. With `keepPlaying`, a network that is playing keeps its stream, because ffmpeg would stop without
 * it.
 */
export function resetRelayState({ keepPlaying }: { keepPlaying: boolean }): void {
  relay.epoch += 1;
  const now = relay.deps?.now() ?? Date.now();
  for (const entry of networks()) {
    const freeze = runningFreeze(entry, now);
    const isFrozen = freeze !== null && isPersisted(freeze.reason);
    if (!(keepPlaying && isPlaying(entry, now))) clearHarvest(entry);
    if (!isFrozen) {
      entry.lastFailure = null;
      entry.frozenUntil = 0;
    }
    entry.lastResult = null;
    entry.lastHarvestStart = 0;
    // Keep an entry whose harvest is running, so that callers still share it. The harvest sees the new epoch and repeats.
    if (!isFrozen && entry.inflight === null && !hasGoodHarvest(entry)) dropEntry(entry);
  }
}

async function listen(): Promise<string> {
  relay.secret = randomBytes(18).toString('base64url');
  const created = createServer((req, res) => {
    answer(req, res).catch((error: unknown) => {
      console.error('[tve] relay request failed', error);
      if (!res.headersSent) res.writeHead(500).end();
    });
  });
  server = created;
  try {
    await new Promise<void>((resolve, reject) => {
      created.once('error', reject).once('close', resolve).listen(0, '127.0.0.1', resolve);
    });
  } catch (error) {
    if (server === created) listening = server = null;
    throw error;
  }
  if (server !== created) {
    created.close();
    throw stoppedWhileStarting();
  }
  const base = `http://127.0.0.1:${(created.address() as AddressInfo).port}/tve/${relay.secret}`;
  sweep = setInterval(sweepIdle, SWEEP_MS).unref();
  console.log('[tve] relay listening on loopback');
  return base;
}

function stoppedWhileStarting(): Error {
  return new Error('TV provider relay stopped while starting');
}

function networks(): RelayEntry[] {
  return allEntries().filter(({ address }) => address === null);
}

/** Drops networks that have not been used for a while. Running freezes stay. */
function sweepIdle(): void {
  const now = relay.deps?.now() ?? Date.now();
  for (const entry of allEntries()) {
    if (entry.inflight !== null || entry.lastUse === 0 || now - entry.lastUse <= IDLE_DROP_MS) continue;
    if (runningFreeze(entry, now) === null) dropEntry(entry);
    else clearHarvest(entry);
  }
}
