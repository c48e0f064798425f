/** A simulated network tuner: discovery, lineup, status and tuner pages on port 80, programme streams on port 5004. */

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
/** The status page tells of a change only about a second later. */
const STATUS_LAG_MS = 1000;
const SEND_EVERY_MS = 40;
const TABLES_EVERY_SEC = 0.5;
/** A viewer that reads too slowly loses packets, as on the real thing. */
const MAX_UNREAD_BYTES = 4 * 1024 * 1024;

const monotonicMs = performance.now.bind(performance); // taken now: tests may fake it later

export interface TunerBoxOptions {
  ip: string;
  tunerCount?: number;
  deviceId?: string;
  model?: string;
  channels?: readonly BoxChannel[];
  /** Tuners that can receive HEVC channels. */
  atsc3Tuners?: readonly number[];
  /** Off by default: every test in the same network would find this box. */
  answersBroadcasts?: boolean;
}

/** What can go wrong; set and unset at any time. */
export interface BoxFaults {
  /** So many of the next lineup reads fail. */
  lineupFailures: number;
  /** Streams are answered with 200 and never send a byte. */
  silent: boolean;
  /** Streams begin to send only after this time. */
  startDelayMs: number;
  /** The pages on port 80 answer only after this time. */
  answerDelayMs: number;
  /** A tuner stays taken for so long after its viewer has gone. */
  releaseMs: number;
  /** A tuner stays taken until the next request has been refused, however late that comes. */
  refusesFirst: boolean;
  /** These pages are answered with 404, as by devices that lack them. */
  missingPages: string[];
}

export interface BoxEvent {
  atMs: number;
  kind: 'page' | 'connect' | 'refuse' | 'close';
  path: string;
  /** The tuner of a stream. */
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
    startDelayMs: 0,
    answerDelayMs: 0,
    releaseMs: 300,
    refusesFirst: false,
    missingPages: [],
  };
  readonly #afterRefusal: (() => void)[] = [];
  /** Everything that was asked of the box, oldest first. */
  readonly log: BoxEvent[] = [];
  channels: readonly BoxChannel[];
  /** The device draws a new one from time to time. */
  deviceAuth = 'household-auth-1';
  #ip: string;
  readonly #options: TunerBoxOptions;
  readonly #tuners: TunerState[];
  /** What the status page says of each tuner: the truth of a second ago. */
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

  /** The tuners that are taken at this moment, whatever the status page still says. */
  busyTuners(): number[] {
    return this.#tuners.flatMap((state, index) => (state.target === undefined ? [] : [index]));
  }

  /** The streams that were let in and have not closed yet. */
  openStreams(): number {
    const count = (kind: BoxEvent['kind']) => this.log.filter((event) => event.kind === kind).length;
    return count('connect') - count('close');
  }

  /** Another program at home takes a tuner; the answer gives it back. */
  occupy(index: number, channelNumber: string, target = '192.168.1.77'): () => void {
    const state = { channel: this.channels.find((channel) => channel.number === channelNumber), target };
    this.#setTuner(index, state);
    return () => {
      if (this.#tuners[index] === state) this.#setTuner(index, {});
    };
  }

  async powerOn(): Promise<void> {
    if (this.#servers.length > 0) return;
    // No stream should wait for ffmpeg to make its programme first.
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

  /** Cuts every connection; from now on nothing answers at this address. */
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

  /** The router hands out another address. */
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

  #description(): Record<string, string | number> {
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
    this.#setTuner(index, state); // in the same turn as the choice: two viewers never get one tuner
    this.#note('connect', path, index);
    let stopSending = () => {};
    response.on('close', () => {
      stopSending();
      this.#note('close', path, index);
      const release = () => {
        if (this.#tuners[index] === state) this.#setTuner(index, {});
      };
      if (this.faults.refusesFirst) this.#afterRefusal.push(release);
      else this.#later(this.faults.releaseMs, release);
    });
    response.useChunkedEncodingByDefault = false; // the device just sends until somebody hangs up
    response.writeHead(200, { 'Content-Type': 'video/mpeg', Connection: 'close' }).flushHeaders();
    const broadcast = await loadProgramme(channel.programme);
    if (response.closed || this.faults.silent) return;
    // Asked for by its frequency, all that is on it is sent: also the tables of the stations.
    const neighbours = this.channels.filter(({ frequencyHz }) => frequencyHz === channel.frequencyHz);
    const tables = path.includes('/ch') ? announce(neighbours) : null;
    stopSending = send(broadcast, response, this.faults.startDelayMs, tables);
  }

  /** Which tuner serves a stream address, or why none does. */
  #tune(path: string): { index: number; channel: BoxChannel } | { status: number; refusal: string } {
    const [, source, kind, name] = /^\/(auto|tuner\d+)\/(v|ch)([\d.]+)(?:[-?].*)?$/.exec(path) ?? [];
    const channel = this.channels.find((one) =>
      kind === 'v' ? one.number === name : String(one.frequencyHz) === name,
    );
    if (source === undefined) return { status: 404, refusal: '' };
    if (channel === undefined && kind === 'v') return { status: 404, refusal: '801 Unknown Channel' };
    if (channel === undefined || channel.silent) return { status: 503, refusal: '807 No Video Data' };
    if (channel.drm) return { status: 403, refusal: '811 Content Protection Required' };
    const suits = (index: number) =>
      channel.programme !== 'hevc' || (this.#options.atsc3Tuners ?? [0, 1]).includes(index);
    const free = (index: number) => index < this.#tuners.length && !this.busyTuners().includes(index);
    if (source !== 'auto') {
      const index = Number(source.slice('tuner'.length));
      if (!free(index)) return { status: 503, refusal: '804 Tuner In Use' };
      return suits(index) ? { index, channel } : { status: 503, refusal: '806 Tune Failed' };
    }
    // Left to itself the device counts from the top, so that a named tune and its own choice are told apart.
    const index = [...this.#tuners.keys()].findLast((one) => free(one) && suits(one));
    return index === undefined ? { status: 503, refusal: '805 All Tuners In Use' } : { index, channel };
  }

  async #listenForDiscovery(): Promise<void> {
    const direct = await openUdp(this.#ip);
    // A socket bound to the box's own address hears no broadcasts.
    this.#sockets = this.#options.answersBroadcasts ? [direct, await openUdp('255.255.255.255')] : [direct];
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

/** Sends the programme at its true rate from where it stands now, and its tables twice a second; the answer ends that. */
function send(
  broadcast: Broadcast,
  response: ServerResponse,
  delayMs: number,
  tables: (() => Buffer) | null,
): () => void {
  let sentUntil = monotonicMs() / 1000 + delayMs / 1000;
  let tablesDueAt = sentUntil;
  const timer = setInterval(() => {
    const now = monotonicMs() / 1000;
    if (now <= sentUntil) return;
    if (response.writableLength < MAX_UNREAD_BYTES) response.write(broadcast.between(sentUntil, now));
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
      SignalStrengthPercent: 92,
      SignalQualityPercent: 88,
      SymbolQualityPercent: 100,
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

/** Type 3, then the device's kind and id as in the request, then the checksum. */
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
