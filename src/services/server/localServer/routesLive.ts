/** Serves live channels: playlists, segments, and the messages that players send while watching. */
import { getLiveBreaks } from '../../analysis/liveBreaks.js';
import type { QualityName } from '../../live/streamer.js';
import {
  clampQualityForPath,
  getStartupStatus,
  getStreamAudioInfo,
  getStreamOutputDir,
  HOME_SEGMENT_SEC,
  isLivePlaylistReady,
  isPrewarmQuery,
  isSurroundQuery,
  parseReleaseReason,
  QUALITY_RANK,
  releaseStream,
  remoteLiveWindow,
  streamSegmentSec,
  streamWindowMaxSec,
  touchStream,
} from '../../live/streamer.js';
import { noteRemoteProgress } from '../../viewers/remoteSessions.js';
import { answerFailure, json, notFound, playlistNotReady } from './answers.js';
import { denyIfOverRemoteLimit } from './awayViewers.js';
import { lineupSource } from './channelSource.js';
import { SEGMENT_TYPE, serveFile, serveFileWithRange, servePlaylistOnce } from './files.js';
import { isStreamingOrRetrying, serveLivePlaylist } from './livePlaylist.js';
import { containedPath } from './paths.js';
import { denyPlaylistSource, denyUnreadyNetwork } from './playlistSources.js';
import type { RouteRequest } from './route.js';

/** Starts or joins a channel. All checks that may refuse the request come before a tuner is used. */
export async function livePlaylist(request: RouteRequest): Promise<void> {
  const { res, params, query, path, viewer, consumer } = request;
  const [channel = ''] = params;
  const prewarm = isPrewarmQuery(query);
  if (prewarm && path !== 'lan') {
    const error = 'Pre-warm is only available on the home network';
    return json(res, 403, { error, code: 'prewarm_lan_only' });
  }
  const asked = qualityOf(query);
  const quality = clampQualityForPath(asked, path);
  if (quality !== asked) {
    console.log(
      `[localServer] ${channel}: ${asked} asked for over ${path}; serving ${quality}, the most that path carries`,
    );
  }
  if (await denyIfOverRemoteLimit(res, path, 'live', channel)) return;
  try {
    const source = await lineupSource(res, channel);
    if (source === null || denyPlaylistSource(res, path, !source.consumesTuner)) return;
    if (!isStreamingOrRetrying(channel) && (await denyUnreadyNetwork(res, source))) return;
    // Only peer-to-peer viewers can be told apart, so only they can lower the quality alone.
    const isDownshift = query.get('reason') === 'downshift' && viewer !== null;
    const downshiftFor = isDownshift ? consumer : null;
    const surround = isSurroundQuery(query);
    await serveLivePlaylist(res, {
      channel,
      quality,
      path,
      consumer,
      source,
      downshiftFor,
      prewarm,
      surround,
    });
  } catch (error) {
    answerFailure(res, `live tune of ${channel} failed`, error, 'Stream failed to start');
  }
}

/**
 * Serves a running stream's media playlists. A request for one does not prove a viewer, because paused
 * players keep asking.
 */
export async function variantPlaylist({ res, params, path }: RouteRequest): Promise<void> {
  const [channel = '', name = ''] = params;
  const file = streamFile(channel, name);
  if (file === null) return notFound(res);
  touchStream(channel, 'poll');
  const isLong = path !== 'lan' && streamSegmentSec(channel) === HOME_SEGMENT_SEC;
  const outcome = await servePlaylistOnce(res, file, (text) => {
    if (!isLivePlaylistReady(text)) return null;
    return isLong ? remoteLiveWindow(text) : text;
  });
  if (outcome === 'missing') notFound(res);
  else if (outcome === 'torn') playlistNotReady(res);
}

export async function segment({ req, res, params }: RouteRequest): Promise<void> {
  const [channel = '', name = ''] = params;
  const file = streamFile(channel, name);
  if (file === null) return notFound(res);
  touchStream(channel);
  if (req.headers.range) return serveFileWithRange(req, res, file, SEGMENT_TYPE);
  return serveFile(res, file, SEGMENT_TYPE);
}

/**
 * The viewer has left. The stream is kept for a while, because it may have other viewers or this one may
 * return.
 */
export function stop({ res, params, query, consumer }: RouteRequest): void {
  const [channel = ''] = params;
  const reason = parseReleaseReason(query.get('reason'));
  releaseStream(channel, reason, consumer);
  json(res, 200, { stopped: true, channel, reason });
}

/** The player regularly reports that it is still playing, and at which position. */
export function progress({ res, params, query, path }: RouteRequest): void {
  const [channel = ''] = params;
  const isViewer = !isPrewarmQuery(query);
  if (isViewer) touchStream(channel);
  const reported = query.get('position')?.trim();
  const position = reported ? Number(reported) : -1;
  const isTold = isViewer && path !== 'lan' && Number.isFinite(position) && position >= 0;
  const tracked = isTold && noteRemoteProgress(path, 'live', channel, position);
  json(res, 200, { tracked, ...(isTold && { position }) });
}

export async function startupStatus({ res, params }: RouteRequest): Promise<void> {
  const [channel = ''] = params;
  json(res, 200, await getStartupStatus(channel));
}

/** Asking for the commercial breaks does not prove a viewer: players ask about channels that they do not show. */
export function breakState({ res, params }: RouteRequest): void {
  const [channel = ''] = params;
  const breaks = getLiveBreaks(channel);
  if (breaks === null) {
    json(res, 404, { error: 'no live stream on this channel', code: 'no_stream' });
    return;
  }
  const windowMaxSec = streamWindowMaxSec(channel);
  const audio = getStreamAudioInfo(channel);
  const body = { ...breaks, ...(windowMaxSec && { windowMaxSec }), ...(audio && { audio }) };
  json(res, 200, body, { 'Cache-Control': 'no-store' });
}

/**
 * Returns the path of a stream's file, or null when the channel is not streaming: "5_1" would lead to the folder of "5.1"
 * and bypass the rules for that channel.
 */
function streamFile(channel: string, name: string): string | null {
  return isStreamingOrRetrying(channel) ? containedPath(getStreamOutputDir(channel), name) : null;
}

function qualityOf(query: URLSearchParams): QualityName {
  const asked = query.get('quality');
  const names = Object.keys(QUALITY_RANK) as QualityName[];
  return names.find((name) => name === asked) ?? 'auto';
}
