/**
 * Serves the multiview: its control, its playlists and its segments. All commands are GET, because the tunnel carries
 * nothing else.
 */
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { nextPossibleRelease } from '../../live/streamer.js';
import type { CompositeSources, CompositeStatus } from '../../multiview/compositor.js';
import {
  assignSlot,
  CompositeBadRequestError,
  CompositeDrmError,
  CompositeTunersBusyError,
  CompositeTveError,
  changeLayout,
  compositeHasM3uSlot,
  getCompositeDir,
  getCompositeStatus,
  isCompositeActive,
  isCompositePlaylistReady,
  lookupCompositeSources,
  refuseEncryptedSources,
  rewriteCompositeMaster,
  sourcesIncludeM3u,
  startComposite,
  stopComposite,
  touchComposite,
  warmTveSources,
} from '../../multiview/compositor.js';
import { readTunerOccupancy } from '../../tuners/tunerChoice.js';
import type { StreamPath } from '../../viewers/streamPath.js';
import { answerFailure, json, notFound, playlistNotReady } from './answers.js';
import { SEGMENT_TYPE, serveFile, servePlaylistOnce } from './files.js';
import { denyPlaylistSource } from './playlistSources.js';
import type { RouteRequest } from './route.js';
import { deviceForViewers } from './viewersDevice.js';

interface Command {
  /** The channels that the command adds. */
  channels: readonly string[];
  /** True when the running session continues, so that its tiles matter, too. */
  sessionCounts: boolean;
  run(sources: CompositeSources): CompositeStatus | Promise<CompositeStatus>;
  /** The answer if the command fails for an unforeseen reason. */
  failure: string;
}

const READY_POLL_MS = 200;
const READY_POLLS = 150;
const TUNERS_BUSY_RETRY_SEC = 10;
/**
 * The responses to commands that are still being prepared, in the order in which they came. A request to stop ends these
 * commands, too.
 */
const preparing = new Set<ServerResponse>();
const NO_SESSION = { error: 'No composite session is running' };

export function compositeStatus({ res }: RouteRequest): void {
  touchComposite();
  json(res, 200, getCompositeStatus());
}

export function compositeStart({ res, query, path }: RouteRequest): Promise<void> {
  const channels = channelsIn(query) ?? [];
  return runCommand(res, path, {
    channels,
    sessionCounts: false,
    run: (sources) => {
      const status = startComposite(query.get('layout') ?? '', channels, sources);
      endCommandsBefore(res);
      return status;
    },
    failure: 'Multiview request failed',
  });
}

export function compositeLayout({ res, query, path }: RouteRequest): Promise<void> {
  const channels = channelsIn(query);
  return runCommand(res, path, {
    channels: channels ?? [],
    sessionCounts: true,
    run: (sources) => changeLayout(query.get('layout') ?? '', channels, sources),
    failure: 'Layout change failed',
  });
}

export async function compositeAssign({ res, query, path }: RouteRequest): Promise<void> {
  const slot = query.get('slot')?.trim() ?? '';
  const channel = query.get('channel') ?? '';
  if (!/^\d+$/.test(slot) || channel === '')
    return json(res, 400, { error: 'assign needs ?slot=<n>&channel=<ch>' });
  return runCommand(res, path, {
    channels: [channel],
    sessionCounts: true,
    run: (sources) => assignSlot(Number(slot), channel, sources),
    failure: 'Multiview request failed',
  });
}

export function compositeStop({ res }: RouteRequest): void {
  preparing.clear();
  stopComposite('client request');
  json(res, 200, { stopped: true });
}

/** Waits until the session can be played, and answers at once when it cannot. */
export async function compositeMaster({ res }: RouteRequest): Promise<void> {
  if (!isCompositeActive()) return json(res, 404, NO_SESSION);
  for (let polls = 0; polls <= READY_POLLS; polls += 1) {
    if (res.destroyed) return;
    touchComposite(); // the wait can take longer than a session lives without a viewer
    const dir = getCompositeDir();
    if (dir === null) return json(res, 502, { error: 'Composite session ended before producing output' });
    const master = join(dir, 'master.m3u8');
    if (
      isCompositePlaylistReady() &&
      (await servePlaylistOnce(res, master, rewriteCompositeMaster)) === 'served'
    )
      return;
    const status = getCompositeStatus();
    if (!status.healthy) return json(res, 503, { error: status.error, status });
    await delay(READY_POLL_MS);
  }
  const status = getCompositeStatus();
  const error = status.error ?? 'Composite did not produce a playable playlist within 30 s';
  json(res, 504, { error, status });
}

export async function compositePlaylist({ res, params }: RouteRequest): Promise<void> {
  const dir = getCompositeDir();
  if (dir === null) return json(res, 404, NO_SESSION);
  touchComposite();
  const outcome = await servePlaylistOnce(res, join(dir, params[0] ?? ''));
  if (outcome === 'missing') notFound(res);
  else if (outcome === 'torn') playlistNotReady(res);
}

export async function compositeSegment({ res, params }: RouteRequest): Promise<void> {
  const dir = getCompositeDir();
  if (dir === null) return json(res, 404, NO_SESSION);
  touchComposite();
  await serveFile(res, join(dir, params[0] ?? ''), SEGMENT_TYPE);
}

/** Runs a command after checking the channels that it adds. */
async function runCommand(res: ServerResponse, path: StreamPath, command: Command): Promise<void> {
  // A line break could forge log lines.
  if (command.channels.some((channel) => /\p{Cc}/u.test(channel)))
    return json(res, 400, { error: 'A channel number has no control characters' });
  const isWanted = () => preparing.has(res) && !res.destroyed;
  preparing.add(res);
  try {
    await withCompositeSources(res, path, command, async (sources) =>
      json(res, 200, await run(command, sources, isWanted)),
    );
  } catch (error) {
    if (!serveCompositeError(res, error))
      answerFailure(res, 'composite request failed', error, command.failure);
  } finally {
    preparing.delete(res);
  }
}

/** Ends the earlier commands that are still being prepared. They must not change the session that has just started. */
function endCommandsBefore(res: ServerResponse): void {
  for (const earlier of preparing) {
    if (earlier === res) return;
    preparing.delete(earlier);
  }
}

async function run(
  command: Command,
  sources: CompositeSources,
  isWanted: () => boolean,
): Promise<CompositeStatus> {
  if (!isWanted()) return getCompositeStatus();
  try {
    return await command.run(sources);
  } catch (error) {
    // The tuner of a channel that somebody has just left may become free.
    const release = error instanceof CompositeTunersBusyError ? nextPossibleRelease() : null;
    if (release === null) throw error;
    await release;
    return run(command, sources, isWanted);
  }
}

async function withCompositeSources(
  res: ServerResponse,
  path: StreamPath,
  { channels, sessionCounts }: Command,
  next: (sources: CompositeSources) => Promise<void>,
): Promise<void> {
  const sources = await lookupCompositeSources(channels);
  const usesPlaylist = sourcesIncludeM3u(sources) || (sessionCounts && compositeHasM3uSlot());
  if (denyPlaylistSource(res, path, usesPlaylist)) return;
  await refuseEncryptedSources(sources);
  await warmTveSources(sources);
  // The feeders that start now use this reading to choose their tuners.
  const needsTuner = [...sources.values()].some(({ consumesTuner }) => consumesTuner);
  const device = needsTuner ? deviceForViewers() : null;
  if (device !== null) await readTunerOccupancy(device.ip);
  await next(sources);
}

/** Returns false when the error is not one of the multiview's. */
function serveCompositeError(res: ServerResponse, error: unknown): boolean {
  if (error instanceof CompositeBadRequestError) json(res, 400, { error: error.message });
  else if (error instanceof CompositeDrmError) json(res, 403, { error: error.message, code: 'drm' });
  else if (error instanceof CompositeTveError) json(res, 503, { error: error.message, code: error.code });
  else if (error instanceof CompositeTunersBusyError)
    json(
      res,
      503,
      { error: error.message, code: 'tuners_busy', retryAfterSec: TUNERS_BUSY_RETRY_SEC },
      { 'Retry-After': String(TUNERS_BUSY_RETRY_SEC) },
    );
  else return false;
  return true;
}

function channelsIn(query: URLSearchParams): string[] | undefined {
  return query
    .get('channels')
    ?.split(',')
    .filter((channel) => channel !== '');
}
