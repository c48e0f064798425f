/**
 * Serves the unchanged transport stream of antenna channels, for players at home that decode it themselves.
 */
import { hasRawSession, prewarmRawStream, serveRawStream } from '../../live/rawPassthrough.js';
import { admitRawTuner, isPrewarmQuery, nextPossibleRelease } from '../../live/streamer.js';
import { isAtsc3Channel } from '../../tuners/deviceClient.js';
import { isLoopbackPeer } from '../../viewers/streamPath.js';
import { answerFailure, json } from './answers.js';
import { lineupSource } from './channelSource.js';
import type { RouteRequest } from './route.js';
import { deviceForViewers } from './viewersDevice.js';

export async function rawStream(request: RouteRequest): Promise<void> {
  const { res, params, path } = request;
  const [channel = ''] = params;
  const refuse = (status: number, error: string, code?: string) => json(res, status, { error, code });
  if (path !== 'lan') return refuse(403, 'Direct decode plays on your home network only', 'raw_lan_only');
  if (isAtsc3Channel(channel))
    return refuse(409, 'An ATSC 3.0 channel cannot be decoded directly', 'raw_atsc3');
  try {
    const source = await lineupSource(res, channel);
    if (source === null) return;
    if (!source.consumesTuner)
      return refuse(409, 'Only an antenna channel has a tuner stream', 'raw_not_antenna');
    const device = deviceForViewers();
    if (device === null) return refuse(503, 'No HDHomeRun device available');
    await serveFromTuner(request, channel, device.ip);
  } catch (error) {
    answerFailure(res, `raw tune of ${channel} failed`, error, 'Stream failed to start');
  }
}

async function serveFromTuner({ req, res, query }: RouteRequest, channel: string, ip: string): Promise<void> {
  const feed = query.get('feed') === 'hls' && isLoopbackPeer(req);
  const admit = () => admitRawTuner(channel);
  // The tuner of a channel that somebody has just left may become free.
  while (!feed && !hasRawSession(channel) && !admit()) {
    const release = nextPossibleRelease();
    if (release === null) break;
    await release;
  }
  if (!isPrewarmQuery(query)) {
    await serveRawStream(res, channel, ip, { admit, feed });
    return;
  }
  const state = prewarmRawStream(channel, ip, { admit });
  if (state === 'busy') json(res, 503, { error: 'All tuners are busy', code: 'tuners_busy' });
  else json(res, 202, { ok: true, state });
}
