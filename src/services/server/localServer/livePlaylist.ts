/**
 * Starts or joins a channel's stream for a player, and answers when there is a playlist that the player can
 * start with.
 */

import type { ServerResponse } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import { config } from '../../../config.js';
import { resolveLiveBufferDir } from '../../core/paths.js';
import { driveAnswers } from '../../core/volumes.js';
import type { QualityName, StreamTuning } from '../../live/streamer.js';
import {
  declareCaptions,
  getRecentStartFailure,
  getStreamOutputDir,
  HOME_SEGMENT_SEC,
  isPlayable,
  isStartRetryPending,
  isStreamActive,
  pathMayCarryBest,
  releaseStart,
  resolveReadyPlaylist,
  startStream,
  stopStream,
  streamFolderAnswers,
  streamRungCount,
  touchStream,
  waitForStart,
} from '../../live/streamer.js';
import type { StreamSource } from '../../tuners/channelSourceMap.js';
import { isTveSourceType } from '../../tuners/channelSourceMap.js';
import { getPrimaryDevice } from '../../tuners/deviceClient.js';
import { probeStreamEncryption } from '../../tuners/playlistEncryption.js';
import { readTunerOccupancy } from '../../tuners/tunerChoice.js';
import type { StreamPath } from '../../viewers/streamPath.js';
import { json } from './answers.js';
import { servePlaylistOnce } from './files.js';
import { startRefusal } from './startRefusal.js';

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
  const { channel, quality, path, consumer, source, downshiftFor, prewarm, surround } = request;
  const device = source.consumesTuner ? getPrimaryDevice() : null;
  if (source.consumesTuner && device === null)
    return json(res, 503, { error: 'No HDHomeRun device available' });
  await stopStuckStream(channel);
  const isJoin = isStreamActive(channel); // a running stream needs no further checks
  if (!isJoin && (await isEncrypted(source))) {
    const error = "This channel is encrypted by its provider and can't be streamed";
    return json(res, 403, { error, code: 'drm' });
  }
  if (!isJoin) await driveAnswers(resolveLiveBufferDir()); // otherwise the start could block the agent
  const deviceBusy = isJoin || device === null ? null : await readTunerOccupancy(device.ip);
  // The viewer has already switched channels; the stop request came before the stream started.
  if (res.destroyed) return;
  const viewer = { capped: !pathMayCarryBest(path), downshiftFor, prewarm, surround };
  const tuning = { deviceBusy, ...viewer, ...homeStartTuning(path) };
  try {
    // Only viewers at home may raise the quality of a running stream, because away from home it also needs
    // more bandwidth.
    startStream(channel, device?.ip ?? '', quality, path === 'lan', source, tuning);
  } catch (error) {
    const { status, body, headers } = startRefusal(error);
    return json(res, status, body, headers);
  }
  const endWait = waitForStart(channel, consumer);
  const closed = new Promise((resolve) => res.once('close', resolve));
  try {
    // A viewer who has left may already be starting another channel, which needs the tuner at once.
    await Promise.race([servePlayable(res, channel), closed]);
  } finally {
    endWait();
    if (!res.headersSent) releaseStart(channel, consumer);
  }
}

/** Returns true while the channel streams or a failed start is about to be retried. */
export function isStreamingOrRetrying(channel: string): boolean {
  return isStreamActive(channel) || isStartRetryPending(channel);
}

/** Returns the settings for players at home: shorter segments, for a faster start. */
export function homeStartTuning(path: StreamPath): StreamTuning {
  return path === 'lan' ? { segmentSec: HOME_SEGMENT_SEC, warmupStart: config.lanWarmup } : {};
}

/** Stops a stream whose drive no longer answers, so that the next one writes to another drive. */
async function stopStuckStream(channel: string): Promise<void> {
  if (!isStreamActive(channel)) return;
  const folder = getStreamOutputDir(channel);
  // Another viewer may have replaced the stream in the meantime.
  if (!(await streamFolderAnswers(folder)) && getStreamOutputDir(channel) === folder) stopStream(channel);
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

/** Waits until the stream is playable and sends the playlist. Stops waiting when the viewer has left. */
async function servePlayable(res: ServerResponse, channel: string): Promise<void> {
  for (let polls = 0; polls <= READY_POLLS; polls += 1) {
    const folder = getStreamOutputDir(channel);
    await streamFolderAnswers(folder);
    if (res.destroyed) return;
    const playlist = resolveReadyPlaylist(folder, streamRungCount(channel));
    if (playlist !== null && servePlaylistOnce(res, playlist, forNewPlayer) === 'served')
      return touchStream(channel);
    if (!isStreamingOrRetrying(channel)) {
      const ended = `Channel ${channel} unavailable — stream ended before producing output`;
      return json(res, 502, { error: getRecentStartFailure(channel)?.reason ?? ended });
    }
    await delay(READY_POLL_MS);
  }
  json(res, 504, { error: 'Stream did not produce a playable playlist within 30 s' });
}

/** Checks the text being sent, not an earlier read: the encoder may have restarted in between. */
function forNewPlayer(text: string): string | null {
  const isMaster = text.includes('#EXT-X-STREAM-INF');
  return isMaster || isPlayable(text) ? declareCaptions(text) : null;
}
