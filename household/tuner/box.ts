/** A simulated network tuner. It answers discovery, serves its pages on port 80, and streams channels on port 5004. */

import type { Socket as UdpSocket } from 'node:dgram';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { createServer } from 'node:http';
import { clearInterval, clearTimeout, setInterval, setTimeout } from 'node:timers'; // tests may fake the global ones
import { crc32 } from 'node:zlib';
import type { Broadcast } from './broadcast.js';
import type { BoxChannel } from './channels.js';
import { CHANNELS, lineupRow } from './channels.js';
import { loadProgramme } from './programmes.js';
import { announce } from './stationTables.js';
import { tunerPage } from './tunerPage.js';

const DISCOVERY_PORT = 65_001;
/** How late a change appears on the status page. */
const STATUS_LAG_MS = 1000;
const SEND_EVERY_MS = 40;
const TABLES_EVERY_SEC = 0.5;
/** How much data is buffered for a slow viewer. It loses packets beyond that, as with a real tuner. */
const MAX_UNREAD_BYTES = 4 * 1024 * 1024;

const GOOD_SIGNAL = { SignalStrengthPercent: 92, SignalQualityPercent: 88, SymbolQualityPercent: 100 };
const WEAK_SIGNAL = { SignalStrengthPercent: 47, SignalQualityPercent: 31, SymbolQualityPercent: 62 };

const monotonicMs = performance.now.bind(performance); // saved here, because tests may fake it later
/** The broadcasts began an hour before this process, so that a stream can start with data of the past. */
const onAirSec = () => 3600 + monotonicMs() / 1000;

export interface TunerBoxOptions {
  ip: string;
  tunerCount?: number;
  deviceId?: string;
  model?: string;
  channels?: readonly BoxChannel[];
  /** The tuners that can receive HEVC channels. */
  atsc3Tuners?: readonly number[];
  /** Fields of `discover.json` that differ from the usual ones. An undefined one is left out. */
  description?: Record<string, string | number | undefined>;
  /** Off by default, because all tests in the same network would find this box. */
  answersBroadcasts?: boolean;
}

/** The faults of the box, which can be changed at any time. */
export interface BoxFaults {
  /** How many of the next requests for the lineup fail. */
  lineupFailures: number;
  /** Streams are answered with status 200, but contain no data. */
  silent: boolean;
  /** The numbers of channels that are not received at the moment. Their streams stay open without data. */
  lostChannels: string[];
  /** How long streams wait before they send data. With a delay below zero, they start with data of the past, all at once. */
  startDelayMs: number;
  /** How long the pages on port 80 wait before they answer. */
  answerDelayMs: number;
  /** How long a tuner stays busy after its viewer has left. */
  releaseMs: number;
  /** Keeps a tuner busy after its viewer has left. The tuner becomes free when the box has refused a request. */
  refusesFirst: boolean;
  /** The pages that are answered with 404, as by devices without them. */
  missingPages: string[];
}

export interface BoxEvent {
  atMs: number;
  kind: 'page' | 'connect' | 'refuse' | 'close';
  path: string;
  /** The number of the stream's tuner. */
  tuner?: number;
}

export interface TunerState {
  channel?: BoxChannel;
  target?: string;
}

export class TunerBox {
  readonly deviceId: string;
  readonly faults: BoxFaults = {
    lineupFailures: 0,
    silent: false,
    lostChannels: [],
    startDelayMs: 0,
    answerDelayMs: 0,
    releaseMs: 300,
    refusesFirst: false,
    missingPages: [],
  };
  readonly #afterRefusal: (() => void)[] = [];
  /** All requests to the box, oldest first. */
  readonly log: BoxEvent[] = [];
  channels: readonly BoxChannel[];
  /** The real device changes this from time to time. */
  deviceAuth = 'household-auth-1';
  #ip: string;
  readonly #options: TunerBoxOptions;
  readonly #tuners: TunerState[];
  /** The state of the tuners on the status page, which is one second old. */
  readonly #reported: TunerState[];
  readonly #timers = new Set<NodeJS.Timeout>();
  #servers: Server[] = [];
  #sockets: UdpSocket[] = [];

  constructor(options: TunerBoxOptions) {
    this.#options = options;
    this.#ip = options.ip;
    this.deviceId = options.deviceId ?? idFrom(options.ip);
    this.channels = options.channels ?? CHANNELS;
    this.#tuners = Array.from({ length: options.tunerCount ?? 2 }, () => ({}));
    this.#reported = this.#tuners.map(() => ({}));
  }

  get ip(): string {
    return this.#ip;
  }

  /** Returns the numbers of the tuners that are busy now, even if the status page does not show it yet. */
  busyTuners(): number[] {
    return this.#tuners.flatMap((state, index) => (state.target === undefined ? [] : [index]));
  }

  /** Returns the number of open streams. */
  openStreams(): number {
    const count = (kind: BoxEvent['kind']) => this.log.filter((event) => event.kind === kind).length;
    return count('connect') - count('close');
  }

  /** Makes a tuner busy, as if another program at home used it. Returns the function that frees it. */
  occupy(index: number, channelNumber: string, target = '192.168.1.77'): () => void {
    const state = { channel: this.channels.find((channel) => channel.number === channelNumber), target };
    this.#setTuner(index, state);
    return () => {
      if (this.#tuners[index] === state) this.#setTuner(index, {});
    };
  }

  async powerOn(): Promise<void> {
    if (this.#servers.length > 0) return;
    // Load the programmes first, so that no stream has to wait until ffmpeg has created them.
    await Promise.all(this.channels.map((channel) => loadProgramme(channel.programme)));
    this.#servers = [
      createServer((request, response) => this.#answerPage(request, response)),
      createServer((request, response) => void this.#answerStream(request, response)),
    ];
    await Promise.all(
      this.#servers.map((server, index) => listen(server, index === 0 ? 80 : 5004, this.#ip)),
    );
    await this.#listenForDiscovery();
  }

  /** Switches the box off: closes all connections and stops answering. */
  async powerOff(): Promise<void> {
    const servers = this.#servers.splice(0);
    for (const socket of this.#sockets.splice(0)) socket.close();
    await Promise.all(
      servers.map(async (server) => {
        const closed = once(server, 'close');
        server.close();
        server.closeAllConnections();
        await closed;
      }),
    );
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers.clear();
    for (const index of this.#tuners.keys()) this.#tuners[index] = this.#reported[index] = {};
  }

  /** Gives the box another address, as a router can do. */
  async moveTo(ip: string): Promise<void> {
    await this.powerOff();
    this.#ip = ip;
    await this.powerOn();
  }

  close(): Promise<void> {
    return this.powerOff();
  }

  #note(kind: BoxEvent['kind'], path: string, tuner?: number): void {
    this.log.push({ atMs: Date.now(), kind, path, ...(tuner === undefined ? {} : { tuner }) });
  }

  #later(ms: number, action: () => void): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      action();
    }, ms);
    this.#timers.add(timer);
  }

  #setTuner(index: number, state: TunerState): void {
    this.#tuners[index] = state;
    this.#later(STATUS_LAG_MS, () => {
      this.#reported[index] = state;
    });
  }

  #answerPage(request: IncomingMessage, response: ServerResponse): void {
    const path = request.url ?? '/';
    this.#note('page', path);
    const answer = () => {
      const page = this.faults.missingPages.includes(path) ? null : this.#page(path);
      response.writeHead(page === null ? 404 : 200, {
        'Content-Type': path.endsWith('.json') ? 'application/json' : 'text/html',
        Connection: 'close',
      });
      response.end(page);
    };
    if (this.faults.answerDelayMs > 0) this.#later(this.faults.answerDelayMs, answer);
    else answer();
  }

  #page(path: string): string | null {
    if (path === '/discover.json') return JSON.stringify(this.#description());
    if (path === '/lineup.json') {
      if (this.faults.lineupFailures === 0)
        return JSON.stringify(this.channels.map((channel) => lineupRow(channel, this.#ip)));
      this.faults.lineupFailures -= 1;
      return null;
    }
    if (path === '/status.json') return JSON.stringify(this.#reported.map(statusItem));
    const index = /^\/tuners\.html\?page=tuner(\d+)$/.exec(path)?.[1];
    const state = index === undefined ? undefined : this.#reported[Number(index)];
    return state === undefined ? null : tunerPage(state.channel);
  }

  #description(): Record<string, string | number | undefined> {
    return {
      FriendlyName: 'Household tuner',
      ModelNumber: this.#options.model ?? 'HOME-2T',
      FirmwareName: 'household',
      FirmwareVersion: '20260101',
      DeviceID: this.deviceId,
      DeviceAuth: this.deviceAuth,
      BaseURL: `http://${this.#ip}`,
      LineupURL: `http://${this.#ip}/lineup.json`,
      TunerCount: this.#tuners.length,
      ...this.#options.description,
    };
  }

  async #answerStream(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url ?? '/';
    const choice = this.#tune(path);
    if ('refusal' in choice) {
      this.#note('refuse', path);
      response.writeHead(choice.status, { 'X-HDHomeRun-Error': choice.refusal, Connection: 'close' }).end();
      for (const release of this.#afterRefusal.splice(0)) release();
      return;
    }
    const { index, channel } = choice;
    const state = { channel, target: request.socket.remoteAddress ?? 'unknown' };
    this.#setTuner(index, state); // without an `await` since the choice, so that two viewers never get the same tuner
    this.#note('connect', path, index);
    const connectedAtMs = Date.now();
    let stopSending = () => {};
    response.on('close', () => {
      stopSending();
      this.#note('close', path, index);
      const release = () => {
        if (this.#tuners[index] === state) this.#setTuner(index, {});
      };
      const hasRefused = this.log.some(({ kind, atMs }) => kind === 'refuse' && atMs >= connectedAtMs);
      if (this.faults.refusesFirst && !hasRefused) this.#afterRefusal.push(release);
      else this.#later(this.faults.releaseMs, release);
    });
    response.useChunkedEncodingByDefault = false; // the real device sends without chunked encoding until the connection closes
    response.writeHead(200, { 'Content-Type': 'video/mpeg', Connection: 'close' }).flushHeaders();
    const broadcast = await loadProgramme(channel.programme);
    if (response.closed || this.faults.silent) return;
    // For a request by frequency, the whole signal is sent, including the tables of the stations.
    const neighbours = this.channels.filter(({ frequencyHz }) => frequencyHz === channel.frequencyHz);
    const tables = path.includes('/ch') ? announce(neighbours) : null;
    const isReceived = () => !this.faults.lostChannels.includes(channel.number);
    stopSending = send(broadcast, response, this.faults.startDelayMs, tables, isReceived);
  }

  /** Returns the tuner for a stream request, or why there is none. */
  #tune(path: string): { index: number; channel: BoxChannel } | { status: number; refusal: string } {
    const [, source, kind, name] = /^\/(auto|tuner\d+)\/(v|ch)([\d.]+)(?:[-?].*)?$/.exec(path) ?? [];
    const channel = this.channels.find((one) =>
      kind === 'v' ? one.number === name : String(one.frequencyHz) === name,
    );
    if (source === undefined) return { status: 404, refusal: '' };
    if (channel === undefined && kind === 'v') return { status: 404, refusal: '801 Unknown Channel' };
    if (channel === undefined || channel.reception === 'none')
      return { status: 503, refusal: '807 No Video Data' };
    if (channel.drm) return { status: 403, refusal: '811 Content Protection Required' };
    const suits = (index: number) =>
      channel.programme !== 'hevc' || (this.#options.atsc3Tuners ?? [0, 1]).includes(index);
    const free = (index: number) => index < this.#tuners.length && !this.busyTuners().includes(index);
    if (source !== 'auto') {
      const index = Number(source.slice('tuner'.length));
      if (!free(index)) return { status: 503, refusal: '804 Tuner In Use' };
      return suits(index) ? { index, channel } : { status: 503, refusal: '806 Tune Failed' };
    }
    // Choose the last free tuner, so that tests can see whether the agent or the device has chosen it.
    const index = [...this.#tuners.keys()].findLast((one) => free(one) && suits(one));
    return index === undefined ? { status: 503, refusal: '805 All Tuners In Use' } : { index, channel };
  }

  async #listenForDiscovery(): Promise<void> {
    const direct = await openUdp(this.#ip);
    // A socket on the box's own address receives no broadcasts.
    const broadcasts = ['255.255.255.255', this.#ip.replace(/\d+$/, '255')];
    const others = this.#options.answersBroadcasts ? await Promise.all(broadcasts.map(openUdp)) : [];
    this.#sockets = [direct, ...others];
    for (const socket of this.#sockets)
      socket.on('message', (message, sender) => {
        if (isDiscoverRequest(message))
          direct.send(discoverReply(this.deviceId), sender.port, sender.address, () => {});
      });
  }
}

export async function startTunerBox(options: TunerBoxOptions): Promise<TunerBox> {
  const box = new TunerBox(options);
  await box.powerOn();
  return box;
}

/**
 * Sends the programme in real time from the current position, and its tables twice a second. Returns the function
 * that stops it.
 */
function send(
  broadcast: Broadcast,
  response: ServerResponse,
  delayMs: number,
  tables: (() => Buffer) | null,
  isReceived: () => boolean,
): () => void {
  let sentUntil = onAirSec() + delayMs / 1000;
  let tablesDueAt = sentUntil;
  const timer = setInterval(() => {
    const now = onAirSec();
    if (now <= sentUntil) return;
    if (isReceived() && response.writableLength < MAX_UNREAD_BYTES)
      response.write(broadcast.between(sentUntil, now));
    sentUntil = now;
    if (tables === null || now < tablesDueAt) return;
    response.write(tables());
    tablesDueAt = now + TABLES_EVERY_SEC;
  }, SEND_EVERY_MS);
  return () => clearInterval(timer);
}

function statusItem(state: TunerState, index: number): Record<string, string | number> {
  const { channel, target } = state;
  return {
    Resource: `tuner${index}`,
    ...(channel && {
      VctNumber: channel.number,
      VctName: channel.name,
      Frequency: channel.frequencyHz,
      ...(channel.reception === 'weak' ? WEAK_SIGNAL : GOOD_SIGNAL),
    }),
    ...(target !== undefined && { TargetIP: target, NetworkRate: 5_000_000 }),
  };
}

function isDiscoverRequest(message: Buffer): boolean {
  const body = message.subarray(0, -4);
  return (
    message.length >= 8 && message.readUInt16BE(0) === 2 && message.readUInt32LE(body.length) === crc32(body)
  );
}

/** Builds the reply to a discovery request: type 3, the type and id of the device, and the checksum. */
function discoverReply(deviceId: string): Buffer {
  const body = Buffer.from(`0003000c0104000000010204${deviceId}`, 'hex');
  const checksum = Buffer.alloc(4);
  checksum.writeUInt32LE(crc32(body));
  return Buffer.concat([body, checksum]);
}

function idFrom(ip: string): string {
  return Buffer.from(ip.split('.').map(Number)).toString('hex').toUpperCase();
}

async function listen(server: Server, port: number, ip: string): Promise<void> {
  server.listen(port, ip);
  await once(server, 'listening');
}

async function openUdp(address: string): Promise<UdpSocket> {
  const socket = createSocket({ type: 'udp4', reuseAddr: true });
  socket.bind(DISCOVERY_PORT, address);
  await once(socket, 'listening');
  return socket;
}
