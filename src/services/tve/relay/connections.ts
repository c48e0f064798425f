/**
 * Carries playlist channels that are plain transport streams. Many providers allow a household only one connection. So everybody
 * who receives a channel shares its connection, and when the provider refuses another one, the less important ones give way.
 */
import type { ServerResponse } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import { PLAYER_HEADERS } from '../../../util/webSource.js';
import type { UpstreamFetch, UpstreamResponse } from '../tveSession.js';
import { channelFile, MASTER_FILE } from './addresses.js';
import { endPadding, importanceOf, PADDING, precedes, UNWATCHED, WATCHED } from './precedence.js';
import type { Programs } from './samePids.js';
import { passOn } from './sharedStream.js';

interface Connection {
  readonly url: string;
  readonly fetch: UpstreamFetch;
  /** The responses to the agent's ffmpeg processes that receive the channel. */
  readonly readers: Set<ServerResponse>;
  /** The PIDs with which the stream began, also if the provider sends it with others after an interruption. */
  readonly programs: Programs;
  readonly end: AbortController;
  /** When it was last requested, in epoch ms. */
  requestedAt: number;
  /** When data last arrived, in epoch ms. */
  receivedAt: number;
  /**
   * `waiting`: the provider has refused it so far, and others give way. `answered`: the provider has refused it, or has sent something
   * else than a stream.
   */
  state: 'requested' | 'waiting' | 'answered' | 'open';
}

/** What readers get that have not received anything yet. */
interface Answer {
  status: number;
  location?: string;
}

/** How long a refused request is repeated. ffmpeg waits 10 s for live TV, and 30 s for a recording. */
const VIEWER_PATIENCE_MS = 8000;
const RECORDING_PATIENCE_MS = 25_000;
const REPEAT_MS = 1000;
/** Most providers notice the end of a connection within this time. Until then, no viewer has to give way. */
const NOTICED_MS = 5000;
/** Some providers count a connection for this long after its end. */
const COUNTED_MS = 20_000;
/** Some providers accept every connection, and then close the oldest one within this time. */
const REPLACED_MS = 5000;
/** A stream that ends sooner is not requested again by itself: it may be a short film which says that the account has expired. */
const SHORTEST_STREAM_MS = 10_000;
/**
 * A reader that leaves after such a silence has given the connection up. The others then need a new one, too: each of them would only
 * wait for the old one again, and so keep it open for the next.
 */
const SILENT_MS = 25_000;
/** How long a provider counts as full. This is only a guess: the connection that it closed may have broken off by itself. */
const FULL_MS = 600_000;
/** The channel itself is missing. All other failures can mean that the provider allows no further connection. */
const MISSING_STATUS = [404, 410];
/** ffmpeg can answer with the password in the address, also where it must not be sent as it is. */
const NEEDS_PASSWORD = 401;
const TOO_MANY = 429;
const NO_DATA = 504;

const connections = new Map<string, Connection>();
/** When the last connection to each provider ended, in epoch ms. */
const lastEndedAt = new Map<string, number>();
/**
 * When each provider last closed a connection because a more important one began, in epoch ms. It would also close that one if the
 * other began again.
 */
const fullSince = new Map<string, number>();

/** Sends the channel to one of the agent's ffmpeg processes, until one side ends the connection. */
export function carryStream(fetch: UpstreamFetch, url: string, reader: ServerResponse): void {
  const running = connections.get(url);
  const connection: Connection = running ?? {
    url,
    fetch,
    readers: new Set(),
    programs: { video: null, audio: null },
    end: new AbortController(),
    requestedAt: 0,
    receivedAt: 0,
    state: 'requested',
  };
  connection.readers.add(reader);
  reader.on('error', () => {}); // data can arrive just after a reader has been ended
  reader.once('close', () => {
    connection.readers.delete(reader);
    if (connection.readers.size > 0 && !isSilent(connection)) return;
    endReaders(connection, { status: NO_DATA });
    close(connection);
  });
  if (running !== undefined) return;
  connections.set(url, connection);
  void receive(connection);
}

async function receive(connection: Connection): Promise<void> {
  const { url, end } = connection;
  // Some servers do not keep to the rules of HTTP, and only ffmpeg understands them.
  const answer = await receiveStream(connection).catch(() => ({ status: 302, location: url }));
  if (end.signal.aborted) return;
  const isReplaced = connection.state !== 'answered' && wasReplaced(connection);
  endReaders(connection, isReplaced ? { status: TOO_MANY } : answer);
  close(connection);
  if (isReplaced) fullSince.set(providerOf(connection), Date.now());
}

/**
 * Resolves when the provider has refused the connection, or ended it for good. Many providers end each one after a while. The channel
 * then goes on with a new one, because a recording would have to continue in another file.
 */
async function receiveStream(connection: Connection): Promise<Answer> {
  const response = await request(connection);
  if (response?.status !== 200) {
    connection.state = 'answered';
    response?.body.destroy();
    if (response?.status === NEEDS_PASSWORD) return { status: 302, location: connection.url };
    return { status: response?.status ?? TOO_MANY };
  }
  connection.state = 'open';
  const openedAt = Date.now();
  const content = await passOn(response, connection);
  if (content === 'stream') {
    const isOver = connection.end.signal.aborted || wasReplaced(connection);
    if (isOver || Date.now() - openedAt < SHORTEST_STREAM_MS) return { status: 200 };
    lastEndedAt.set(providerOf(connection), Date.now());
    connection.state = 'requested';
    return receiveStream(connection);
  }
  connection.state = 'answered';
  // The addresses of many playlists do not say that they lead to one.
  const location = content === 'playlist' ? channelFile(MASTER_FILE, connection.url) : response.url;
  return { status: 302, location };
}

function isSilent({ requestedAt, receivedAt }: Connection): boolean {
  return Date.now() - Math.max(requestedAt, receivedAt) > SILENT_MS;
}

function endReaders({ readers }: Connection, { status, ...headers }: Answer): void {
  for (const reader of readers) {
    if (!reader.headersSent) reader.writeHead(status, headers);
    reader.end();
  }
}

function close(connection: Connection): void {
  if (connections.get(connection.url) !== connection) return;
  connections.delete(connection.url);
  if (connection.state === 'open') {
    lastEndedAt.set(providerOf(connection), Date.now());
    fullSince.delete(providerOf(connection));
  }
  connection.end.abort();
}

/** Returns the provider's response, or null when a more important connection needs the only one that the provider allows. */
async function request(connection: Connection): Promise<UpstreamResponse | null> {
  const { url, fetch, end } = connection;
  const isRecorded = importanceOf(url) >= PADDING;
  const lastAt = Date.now() + (isRecorded ? RECORDING_PATIENCE_MS : VIEWER_PATIENCE_MS) - REPEAT_MS;
  for (;;) {
    const isFull = Date.now() - (fullSince.get(providerOf(connection)) ?? 0) < FULL_MS;
    const needsIt = (other: Connection) => (isFull || other.state === 'waiting') && precedes(other.url, url);
    if (othersOf(connection).some(needsIt)) return null;
    connection.requestedAt = Date.now();
    const response = await fetch(url, PLAYER_HEADERS, end.signal).catch((error: unknown) => {
      const isInterrupted = connection.receivedAt > 0 && !end.signal.aborted;
      if (isInterrupted && Date.now() <= lastAt) return null; // the provider's server may be restarting
      throw error;
    });
    if (response !== null) {
      if (!mayBeFull(response) || Date.now() > lastAt || !(await makeRoom(connection))) return response;
      response.body.destroy();
      connection.state = 'waiting';
    }
    await delay(REPEAT_MS, undefined, { ref: false });
  }
}

function mayBeFull({ status }: UpstreamResponse): boolean {
  return status >= 400 && !MISSING_STATUS.includes(status);
}

/** Makes others give way to a refused connection. Returns true if the provider may accept it in a moment. */
async function makeRoom(connection: Connection): Promise<boolean> {
  const { url, fetch, end } = connection;
  const others = othersOf(connection)
    .filter((other) => other.state === 'open' && importanceOf(other.url) < importanceOf(url))
    .sort((one, other) => importanceOf(one.url) - importanceOf(other.url));
  for (const other of others) if (importanceOf(other.url) === UNWATCHED) giveWay(other);
  const endedMs = Date.now() - (lastEndedAt.get(providerOf(connection)) ?? 0);
  const next = others.find((other) => importanceOf(other.url) >= WATCHED);
  if (next === undefined || endedMs < NOTICED_MS) return endedMs < COUNTED_MS;
  // The channel itself may be at fault. A provider that allows no further connection also refuses the one that is being watched.
  const again = await fetch(next.url, PLAYER_HEADERS, end.signal);
  again.body.destroy();
  if (!mayBeFull(again)) return false;
  giveWay(next);
  return true;
}

function giveWay(connection: Connection): void {
  endPadding(connection.url);
  console.log(
    '[tve] A playlist channel gives its connection to another one, because the provider allows no more',
  );
  endReaders(connection, { status: TOO_MANY });
  close(connection);
}

/** Returns true if the provider has probably closed the connection for a more important one. */
function wasReplaced(connection: Connection): boolean {
  const isNewer = ({ requestedAt }: Connection) =>
    requestedAt > connection.requestedAt && Date.now() - requestedAt < REPLACED_MS;
  return othersOf(connection).some((other) => isNewer(other) && precedes(other.url, connection.url));
}

/** Returns the other connections to the same provider. */
function othersOf(connection: Connection): Connection[] {
  const provider = providerOf(connection);
  return [...connections.values()].filter((other) => other !== connection && providerOf(other) === provider);
}

function providerOf({ url }: Connection): string {
  return new URL(url).host;
}
