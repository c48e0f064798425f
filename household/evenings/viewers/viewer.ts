/** Somebody with a player, who asks for channels, loses patience, and leaves. */
import { EventEmitter } from 'node:events';
import type { Agent } from '../agent/program.js';
import type { Home } from '../home/home.js';

export type Quality = 'best' | 'auto' | '720p' | '480p';
/** `stop` and `exit` tell the agent; `vanish` only closes the connection. */
export type Leaving = 'stop' | 'exit' | 'vanish' | 'late';

/** A player gives up a stream that brings nothing new for this long, and asks for the channel again. */
const STALL_MS = 8000;
const RETRY_MS = 3000;
/** The segments that a player loads in a second, at home and away. */
const LOADED = { lan: 3, p2p: 2, relay: 2 };

/** What the agent gets in place of a response. */
class Reply extends EventEmitter {
  destroyed = false;
  headersSent = false;
  writableEnded = false;
  #status = 0;
  readonly #onEnd: (status: number, body: string) => void;

  constructor(onEnd: (status: number, body: string) => void) {
    super();
    this.#onEnd = onEnd;
  }

  writeHead(status: number): this {
    this.headersSent = true;
    this.#status = status;
    return this;
  }

  end(body = ''): void {
    this.writableEnded = true;
    this.#onEnd(this.#status, body);
    this.destroy();
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.emit('close');
  }
}

export class Viewer {
  readonly key: string;
  readonly path: 'lan' | 'p2p' | 'relay';
  channel: string | null = null;
  quality: Quality = 'auto';
  isPaused = false;
  /** The time of the last new picture, or of the wish for it. */
  brightMs = 0;
  hasPicture = false;
  /** The last time at which something excused a dark screen, and at which all tuners were needed. */
  excusedMs = 0;
  blockedMs = 0;
  readonly name: string;
  readonly #home: Home;
  /** Called with the reason when the player gets no picture. */
  onTold = (_status: number, _reason: string) => {};
  #reply: Reply | null = null;
  #isPlaying = false;
  #downshift = false;
  #position = -1;
  #askAtMs = Number.POSITIVE_INFINITY;

  constructor(home: Home, name: string, path: Viewer['path']) {
    this.#home = home;
    this.name = name;
    this.path = path;
    this.key = path === 'relay' ? path : `${path}:${name}`; // the agent cannot tell viewers over the relay apart
  }

  choose(channel: string, quality: Quality, leaving: Leaving): void {
    const before = this.channel;
    if (before !== null && before !== channel && leaving !== 'late') this.#hangUp(leaving);
    const { now } = this.#home.clock;
    if (before !== channel || this.isPaused) {
      this.hasPicture = false;
      this.brightMs = now;
    }
    this.#downshift = this.path === 'p2p' && before === channel;
    Object.assign(this, { channel, quality, isPaused: false });
    const old = this.#reply;
    this.#ask();
    old?.destroy();
    if (before !== null && before !== channel && leaving === 'late')
      this.#home.clock.after(200, () => this.channel !== before && this.#tell(before, 'release'));
  }

  leave(leaving: Leaving): void {
    this.#hangUp(leaving);
    Object.assign(this, { channel: null, hasPicture: false, isPaused: false });
    this.#askAtMs = Number.POSITIVE_INFINITY;
  }

  pause(lastsMs: number): void {
    if (this.channel === null) return;
    const { clock } = this.#home;
    this.isPaused = true;
    this.brightMs = clock.now;
    clock.after(lastsMs, () => {
      if (!this.isPaused) return;
      this.isPaused = false;
      this.brightMs = clock.now;
      this.hasPicture = false;
    });
  }

  /** The player asks for a channel that its viewer may choose next. */
  prewarm(channel: string, patienceMs: number): void {
    const { agent, clock, isAsleep } = this.#home;
    if (agent === null || isAsleep || this.path !== 'lan') return;
    const reply = new Reply(() => {});
    this.#request(agent, reply, { channel, quality: 'auto', prewarm: true, downshiftFor: null });
    clock.after(patienceMs, () => reply.destroy());
  }

  /** The player asks the agent to look for commercials on a channel. */
  followBreaks(channel: string, seconds: number): void {
    const { agent, isAsleep } = this.#home;
    if (agent === null || isAsleep) return;
    const res = new Reply((status, body) => this.#home.tell(`break watch of ${channel}: ${status} ${body}`));
    const query = new URLSearchParams({ ttlSec: String(seconds) });
    const request = { req: { method: 'GET' }, res, params: [channel, 'watch'], query, path: this.path };
    void agent.breakWatch(request as never);
  }

  /** Called every second. */
  tick(): void {
    const { agent, clock, disk, isAsleep } = this.#home;
    const { channel, key } = this;
    if (channel === null) return;
    if (agent === null || isAsleep) {
      this.#reply = null;
      this.#isPlaying = false;
      this.#askAtMs = Math.min(this.#askAtMs, clock.now + RETRY_MS);
      return;
    }
    if (clock.now >= this.#askAtMs) this.#ask();
    if (!this.#isPlaying) return;
    agent.noteStreamConsumer(channel, key);
    const folder = agent.getStreamOutputDir(channel);
    const file = `${folder}/stream.m3u8`;
    const isThere = agent.isStreamingOrRetrying(channel) && disk.fs.existsSync(file);
    if (isThere) {
      agent.touchStream(channel, 'poll');
      if (this.isPaused) return;
      const text = disk.fs.readFileSync(file);
      const numbers = [...text.matchAll(/stream(\d+)\.ts/g)].map(([, one]) => Number(one));
      const newest = numbers.at(-1) ?? this.#position;
      if (newest < this.#position) this.onTold(0, 'the segments are numbered anew');
      // Away from home, players begin 6 s before the newest picture.
      const behind = this.path === 'lan' || text.includes('EXTINF:2') ? 3 : 6;
      if (this.#position === -1) this.#position = newest - behind;
      for (const number of numbers.filter((one) => one > this.#position).slice(0, LOADED[this.path])) {
        this.#position = number;
        agent.noteStreamConsumer(channel, key, { segment: `stream${number}.ts` });
        agent.touchStream(channel);
        this.brightMs = clock.now;
        this.hasPicture = true;
      }
    }
    if (!this.isPaused && clock.now - this.brightMs > (isThere ? STALL_MS : 2000)) this.#ask();
  }

  #ask(): void {
    const { agent, clock } = this.#home;
    const { channel, key, quality } = this;
    this.#isPlaying = false;
    this.#askAtMs = Number.POSITIVE_INFINITY;
    if (agent === null || this.#home.isAsleep || channel === null) {
      this.#askAtMs = clock.now + RETRY_MS;
      return;
    }
    const askedMs = clock.now;
    const reply = new Reply((status, body) => {
      if (this.#reply !== reply) return;
      this.#reply = null;
      this.#home.tell(
        `${this.name} got ${status} for ${channel} after ${clock.now - askedMs} ms ${status === 200 ? '' : body}`,
      );
      if (status === 200) {
        this.#isPlaying = true;
        this.#position = -1;
        clock.after(100, () => this.#isPlaying && this.tick());
        return;
      }
      const { error = '', retryAfterSec = 0 } = JSON.parse(body);
      this.onTold(status, error);
      this.#askAtMs = clock.now + Math.max(RETRY_MS, retryAfterSec * 1000);
    });
    this.#reply = reply;
    agent.noteStreamConsumer(channel, key);
    const downshiftFor = this.#downshift ? key : null;
    this.#request(agent, reply, { channel, quality, prewarm: false, downshiftFor });
  }

  #request(
    agent: Agent,
    reply: Reply,
    wish: { channel: string; quality: Quality; prewarm: boolean; downshiftFor: string | null },
  ): void {
    const { path, key } = this;
    const request = {
      ...{ ...wish, path, consumer: key, surround: false, source: agent.otaFallbackSource(wish.channel) },
      quality: path !== 'lan' && wish.quality === 'best' ? ('auto' as const) : wish.quality,
    };
    agent
      .serveLivePlaylist(reply as never, request)
      .catch((error: unknown) => this.#home.tell(`THROWN ${error}`));
  }

  #hangUp(leaving: Leaving): void {
    const { channel } = this;
    const reply = this.#reply;
    this.#reply = null;
    this.#isPlaying = false;
    // The stop request and the end of the connection arrive in any order.
    if (leaving === 'vanish' || this.name < 'C') reply?.destroy();
    if (leaving !== 'vanish' && channel !== null)
      this.#tell(channel, leaving === 'exit' ? 'exit' : 'release');
    reply?.destroy();
  }

  #tell(channel: string, reason: 'exit' | 'release'): void {
    if (!this.#home.isAsleep) this.#home.agent?.releaseStream(channel, reason, this.key);
  }
}
