/** Keeps a channel tuned for break detection, even if nobody watches it. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { finished } from 'node:stream/promises';
import type { JsonRecord } from '../../../util/records.js';
import { asRecord } from '../../../util/records.js';
import {
  canStartBreakWatchStream,
  clampBreakWatchSec,
  clearBreakWatch,
  isTunerShortage,
  setBreakWatch,
  startStream,
} from '../../live/streamer.js';
import { getPrimaryDevice } from '../../tuners/deviceClient.js';
import { readTunerOccupancy } from '../../tuners/tunerChoice.js';
import type { StreamPath } from '../../viewers/streamPath.js';
import { answerFailure, CORS, json, methodNotAllowed } from './answers.js';
import { lineupSource } from './channelSource.js';
import { homeStartTuning, isStreamingOrRetrying } from './livePlaylist.js';
import { denyUnreadyNetwork } from './playlistSources.js';
import type { RouteRequest } from './route.js';
import { startRefusal } from './startRefusal.js';

const MAX_BODY_BYTES = 4096;
const UNREAD_BODY_MS = 2000;

export async function breakWatch({ req, res, params, query, path }: RouteRequest): Promise<void> {
  const [channel = '', verb] = params;
  const methods = verb === 'watch' ? ['GET', 'POST', 'DELETE'] : ['GET'];
  if (!methods.includes(req.method ?? '')) return methodNotAllowed(res, methods.join(', '));
  if (verb === 'unwatch' || req.method === 'DELETE') {
    clearBreakWatch(channel);
    res.writeHead(204, CORS).end();
    return;
  }
  let asked: unknown = query.get('ttlSec');
  if (req.method === 'POST') {
    try {
      asked = (await readSmallJsonBody(req)).ttlSec;
    } catch {
      return refuseBody(req, res);
    }
  }
  try {
    await watchBreaks(res, channel, clampBreakWatchSec(asked), path);
  } catch (error) {
    answerFailure(res, `break watch on ${channel} failed`, error, 'Break watch failed');
  }
}

/** Extends a running stream, or starts one if that leaves a tuner for a viewer. */
async function watchBreaks(
  res: ServerResponse,
  channel: string,
  ttlSec: number,
  path: StreamPath,
): Promise<void> {
  const watching = () => json(res, 200, { watching: true, ttlSec });
  const noTuner = () => json(res, 409, { error: 'no_tuner' });
  if (setBreakWatch(channel, ttlSec)) return watching();
  const source = await lineupSource(res, channel);
  if (source === null) return;
  const device = source.consumesTuner ? getPrimaryDevice() : null;
  const mayStart = () => !source.consumesTuner || (device !== null && canStartBreakWatchStream());
  if (!mayStart()) return noTuner();
  if (await denyUnreadyNetwork(res, source)) return;
  const deviceBusy = device && (await readTunerOccupancy(device.ip));
  if (setBreakWatch(channel, ttlSec)) return watching(); // a viewer has started the channel in the meantime
  if (!mayStart()) return noTuner();
  let started: string | null;
  try {
    const isWanted = () => !res.destroyed && !isStreamingOrRetrying(channel) && mayStart();
    const tuning = { deviceBusy, isWanted, ...homeStartTuning(path) };
    started = await startStream(channel, device?.ip ?? '', 'auto', path === 'lan', source, tuning);
  } catch (error) {
    if (isTunerShortage(error)) return noTuner();
    const { status, body } = startRefusal(error);
    return json(res, status, body);
  }
  if (started === null) return setBreakWatch(channel, ttlSec) ? watching() : noTuner();
  console.log(`[localServer] break watch tuned ${channel} for ${ttlSec}s (no viewer)`);
  setBreakWatch(channel, ttlSec, { noViewer: true });
  watching();
}

/**
 * Refuses a body immediately, but continues reading for a moment before closing the connection. Otherwise the
 * client might lose the response (RFC 9112, section 9.6).
 */
async function refuseBody(req: IncomingMessage, res: ServerResponse): Promise<void> {
  const body = JSON.stringify({ error: 'body must be JSON like {"ttlSec":900}' });
  const headers = { 'Content-Type': 'application/json', 'Content-Length': body.length, Connection: 'close' };
  res.writeHead(400, { ...CORS, ...headers }).write(body);
  await finished(req.resume(), { signal: AbortSignal.timeout(UNREAD_BODY_MS) }).catch(() => {});
  res.end();
}

/**
 * Reads a small JSON body. Rejects when it is too long or no JSON, and leaves the request open for the error
 * response.
 */
async function readSmallJsonBody(req: IncomingMessage): Promise<JsonRecord> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of req.iterator({ destroyOnReturn: false })) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new Error('body too large');
    chunks.push(chunk);
  }
  const text = Buffer.concat(chunks).toString().trim();
  return text === '' ? {} : asRecord(JSON.parse(text));
}
