/**
 * Starts or joins a channel's stream for a player, and answers when there is a playlist that the player can
 * start with.
 */

import type { ServerResponse } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import { config } from '../../../config.js';
import { driveAnswers } from '../../core/driveState.js';
import type { QualityName, StreamTuning } from '../../live/streamer.js';
import {
  declareCaptions,
  getRecentStartFailure,
  getStreamOutputDir,
  HOME_SEGMENT_SEC,
  isLivePlaylistReady,
  isStartRetryPending,
  isStreamActive,
  isTunerShortage,
  nextPossibleRelease,
  pathMayCarryBest,
  releaseStart,
  resolveReadyPlaylist,
  startStream,
  stopStream,
  streamRungCount,
  touchStream,
  waitForStart,
} from '../../live/streamer.js';
import type { StreamSource } from '../../tuners/channelSourceMap.js';
import { isTveSourceType } from '../../tuners/channelSourceMap.js';
import { probeStreamEncryption } from '../../tuners/playlistEncryption.js';
import { readTunerOccupancy } from '../../tuners/tunerChoice.js';
import type { StreamPath } from '../../viewers/streamPath.js';
import { json } from './answers.js';
import { servePlaylistOnce } from './files.js';
import { startRefusal } from './startRefusal.js';
import { deviceForViewers } from './viewersDevice.js';

export interface LiveRequest {
  channel: string;
  quality: QualityName;
  path: StreamPath;
  /** The viewer's consumer key. */
  consumer: string;
  source: StreamSource;
  /** Set when a viewer asks for a lower quality because the connection is slow: the viewer's consumer key. */
  downshiftFor: string | null;
  prewarm: boolean;
  surround: boolean;
}

const READY_POLL_MS = 200;
const READY_POLLS = 150;

export async function serveLivePlaylist(res: ServerResponse, request: LiveRequest): Promise<void> {
  const { channel, consumer, prewarm } = request;
  const closed = new Promise<void>((resolve) => res.once('close', resolve));
  const isServed = startAndServe(res, request, closed);
  if (prewarm) return void (await isServed); // nobody has chosen the channel yet
  const endWait = waitForStart(channel, consumer);
  let player: Parameters<typeof endWait>[0] = 'refused';
  try {
    // A viewer who has left may already be starting another channel, which needs the tuner at once.
    await Promise.race([isServed, closed]);
    if (!res.headersSent) player = 'left';
    else if (await isServed) player = 'plays';
  } finally {
    endWait(player);
  }
  if (player === 'left') releaseStart(channel);
}

/** Returns true while the channel streams or a failed start is about to be retried. */
export function isStreamingOrRetrying(channel: string): boolean {
  return isStreamActive(channel) || isStartRetryPending(channel);
}

/** Returns the settings for players at home: shorter segments, for a faster start. */
export function homeStartTuning(path: StreamPath): StreamTuning {
  return path === 'lan' ? { segmentSec: HOME_SEGMENT_SEC, warmupStart: config.lanWarmup } : {};
}

/** Returns true when it has sent the playlist. */
async function startAndServe(
  res: ServerResponse,
  request: LiveRequest,
  closed: Promise<void>,
): Promise<boolean> {
  const { channel, source } = request;
  const refuse = (status: number, body: object, headers = {}) => {
    json(res, status, body, headers);
    return false;
  };
  const device = source.consumesTuner ? deviceForViewers() : null;
  if (source.consumesTuner && device === null) return refuse(503, { error: 'No HDHomeRun device available' });
  await stopStuckStream(channel);
  // A running stream needs no further checks.
  if (!isStreamActive(channel) && (await isEncrypted(source))) {
    const error = "This channel is encrypted by its provider and can't be streamed";
    return refuse(403, { error, code: 'drm' });
  }
  try {
    await startOrJoin(res, request, device?.ip ?? '', closed);
  } catch (error) {
    const { status, body, headers } = startRefusal(error);
    return refuse(status, body, headers);
  }
  return servePlayable(res, request);
}

/** Throws when the start is refused. Does nothing when the viewer has left before the start. */
async function startOrJoin(
  res: ServerResponse,
  request: LiveRequest,
  deviceIp: string,
  closed: Promise<void>,
): Promise<void> {
  const { channel, quality, path, source, downshiftFor, prewarm, surround } = request;
  const isJoin = isStreamActive(channel);
  const deviceBusy = isJoin || !source.consumesTuner ? null : await readTunerOccupancy(deviceIp);
  if (res.destroyed) return;
  const viewer = { capped: !pathMayCarryBest(path), downshiftFor, prewarm, surround };
  const isWanted = () => !res.destroyed;
  const tuning = { deviceBusy, isWanted, ...viewer, ...homeStartTuning(path) };
  try {
    // Only viewers at home may raise the quality of a running stream, because away from home it also needs
    // more bandwidth.
    await startStream(channel, deviceIp, quality, path === 'lan', source, tuning);
  } catch (error) {
    const release = isTunerShortage(error) ? nextPossibleRelease() : null;
    if (release === null) throw error;
    await Promise.race([release, closed]);
    await startOrJoin(res, request, deviceIp, closed);
  }
}

/** Stops a stream whose drive no longer answers, so that the next one writes to another drive. */
async function stopStuckStream(channel: string): Promise<void> {
  if (!isStreamActive(channel)) return;
  const folder = getStreamOutputDir(channel);
  // Another viewer may have replaced the stream in the meantime.
  if (!(await driveAnswers(folder)) && getStreamOutputDir(channel) === folder) stopStream(channel);
}

/** Returns true when a playlist channel is encrypted. TV-provider channels are checked by their relay. */
async function isEncrypted({
  channelNumber,
  sourceType,
  consumesTuner,
  url,
}: StreamSource): Promise<boolean> {
  if (consumesTuner || url === null || isTveSourceType(sourceType)) return false;
  const verdict = await probeStreamEncryption(url);
  if (verdict.state !== 'encrypted') return false;
  console.warn(`[localServer] refusing M3U channel ${channelNumber}: ${verdict.reason}`);
  return true;
}

/** Waits until the stream is playable and sends the playlist. Returns false when it was not sent. */
async function servePlayable(res: ServerResponse, { channel, prewarm }: LiveRequest): Promise<boolean> {
  // The viewer may leave while a slow drive reads the playlist.
  const rewrite = (text: string) => (res.destroyed ? null : forNewPlayer(text));
  for (let polls = 0; polls <= READY_POLLS; polls += 1) {
    const folder = getStreamOutputDir(channel);
    const playlist = await resolveReadyPlaylist(folder, streamRungCount(channel));
    if (res.destroyed) return false;
    if (playlist !== null && (await servePlaylistOnce(res, playlist, rewrite)) === 'served') {
      if (!prewarm) touchStream(channel);
      return true;
    }
    if (!isStreamingOrRetrying(channel)) {
      const ended = `Channel ${channel} unavailable — stream ended before producing output`;
      json(res, 502, { error: getRecentStartFailure(channel)?.reason ?? ended });
      return false;
    }
    await delay(READY_POLL_MS);
  }
  json(res, 504, { error: 'Stream did not produce a playable playlist within 30 s' });
  return false;
}

/** Checks the text being sent, not an earlier read: the encoder may have restarted in between. */
function forNewPlayer(text: string): string | null {
  const isMaster = text.includes('#EXT-X-STREAM-INF');
  return isMaster || isLivePlaylistReady(text) ? declareCaptions(text) : null;
}
