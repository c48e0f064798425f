/**
 * Forwards the unchanged transport stream of antenna channels, for players at home that decode it themselves.
 * A channel has one session with one tuner for all its readers, including the channel's own encoder.
 */
import type { ServerResponse } from 'node:http';
import { LOCAL_PORT } from '../core/localPort.js';
import type { TunerUser } from '../tuners/tunerUse.js';
import { RawSession } from './rawPassthrough/session.js';

export interface RawStreamInfo {
  channel: string;
  tuner: number | null;
  startedAt: number;
  bytes: number;
  /** All readers, including feeds. */
  clients: number;
  /** The readers that are the agent's own encoder of this channel. */
  feeds: number;
  warm: boolean;
  prewarm: boolean;
}

export interface RawTuneOptions {
  /** Returns true when another tuner may be used. Only called when the channel has no session yet. */
  admit(): boolean;
}

const sessions = new Map<string, RawSession>();

/** Resolves when the response receives the stream, has been refused, or its client has left. */
export async function serveRawStream(
  response: ServerResponse,
  channel: string,
  deviceIp: string,
  { admit, feed = false }: RawTuneOptions & { feed?: boolean },
): Promise<'started' | 'busy' | 'client_gone' | 'tuner_error'> {
  if (response.destroyed) return 'client_gone';
  // An encoder whose session has ended in the meantime is refused. It starts again with a tuner of its own.
  const session = sessions.get(channel) ?? (feed ? null : openSession(channel, deviceIp, admit));
  if (session === null) {
    refuse(response, 'All tuners are busy', 'tuners_busy');
    return 'busy';
  }
  const outcome = await session.serve({ response, feed });
  if (outcome === 'tuner_error') refuse(response, 'The tuner could not start this channel', 'tuner_busy');
  return outcome;
}

/**
 * Tunes a channel before the viewer has chosen it. Returns without waiting for the tuner. The player repeats
 * the call while the choice is open.
 */
export function prewarmRawStream(
  channel: string,
  deviceIp: string,
  { admit }: RawTuneOptions,
): 'live' | 'warm' | 'warming' | 'busy' {
  const session = sessions.get(channel) ?? openSession(channel, deviceIp, admit);
  if (session === null) return 'busy';
  if (!session.prewarm()) return 'live';
  return session.answered ? 'warm' : 'warming';
}

export function hasRawSession(channel: string): boolean {
  return sessions.has(channel);
}

/** Returns true when somebody other than the channel's encoder reads the session. */
export function rawSessionViewed(channel: string): boolean {
  return getRawStreamsInfo().some((info) => info.channel === channel && info.clients > info.feeds);
}

/**
 * Returns the address at which the channel's encoder reads the session, so that it needs no tuner of its own.
 */
export function rawFeedUrl(channel: string): string {
  return `http://127.0.0.1:${LOCAL_PORT}/stream/${encodeURIComponent(channel)}/raw.ts?feed=hls`;
}

/**
 * Tells the session which stream its encoder serves. While only the encoder reads the session, that stream
 * decides whether the tuner is still needed.
 */
export function feedEncoder(channel: string, stream: TunerUser): void {
  sessions.get(channel)?.feed(stream);
}

/**
 * Disconnects the channel's encoder at once. The session is then idle or has ended, and its tuner can be
 * reclaimed.
 */
export function dropRawFeeds(channel: string): void {
  sessions.get(channel)?.dropFeeds();
}

export function getRawStreamsInfo(): RawStreamInfo[] {
  return [...sessions.values()].map((session) => ({
    channel: session.channel,
    tuner: session.tuner,
    startedAt: session.startedAt,
    bytes: session.bytes,
    clients: session.clients.size,
    feeds: [...session.clients].filter(({ feed }) => feed).length,
    warm: session.warmSince !== null,
    prewarm: session.prewarmSince !== null,
  }));
}

function openSession(channel: string, deviceIp: string, admit: () => boolean): RawSession | null {
  if (!admit()) return null;
  const session = new RawSession(channel, deviceIp, () => sessions.delete(channel));
  sessions.set(channel, session);
  return session;
}

function refuse(response: ServerResponse, error: string, code: string): void {
  const body = JSON.stringify({ error, code });
  const headers = { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) };
  response.writeHead(503, headers).end(body);
}
