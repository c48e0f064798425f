/** Somebody with a player, who chooses channels, loses patience, and leaves. */
import type { Agent } from '../agent/program.js';
import type { Home } from '../home/home.js';
import { NEW_CHANNEL } from '../home/home.js';
import type { Caller, Reply } from './request.js';
import { addressOf, sendRequest, viewerId } from './request.js';

export type Quality = 'best' | 'auto' | '720p' | '480p' | 'raw';
/** `stop` and `exit` tell the agent; `late` does so after the next channel; `vanish` only closes the connection. */
export type Leaving = 'stop' | 'exit' | 'vanish' | 'late';

/** A player gives up a stream that brings nothing new for this long, and asks for the channel again. */
const STALL_MS = 8000;
const RETRY_MS = 3000;
/** How often a player away from home says at which position it is. */
const REPORT_MS = 10_000;
const PREWARM_AGAIN_MS = 8000;
/** The segments that a player loads in a second, at home and away. */
const LOADED_AT_HOME = 3;
const LOADED_AWAY = 2;

export class Viewer {
  readonly name: string;
  readonly path: Caller['path'];
  channel: string | null = null;
  isPaused = false;
  /** When the viewer last saw a new picture or, if there has been none yet, chose the channel. */
  brightMs = 0;
  hasPicture = false;
  /** The last time at which something excused a dark screen, and at which all tuners were needed. */
  excusedMs = 0;
  blockedMs = 0;
  /** Called with the reason when the player gets no picture. */
  onTold = (_status: number, _reason: string) => {};
  readonly #home: Home;
  readonly #caller: Caller;
  #quality: Quality = 'auto';
  /** The run of the agent that got the last request. Its connections end with it. */
  #askedAgent: Agent | null = null;
  /** The request for the first playlist, while it waits. */
  #reply: Reply | null = null;
  #isPlaying = false;
  #needsLess = false;
  #position = -1;
  /** Up to this number, the segments may come from an earlier stream of the channel that was just ending. */
  #lastOld = -1;
  #askAtMs = Number.POSITIVE_INFINITY;
  #reportAtMs = 0;

  constructor(home: Home, name: string, path: Caller['path']) {
    this.#home = home;
    this.name = name;
    this.path = path;
    this.#caller = { path, number: name.charCodeAt(0) };
  }

  /** A player that decodes the channel itself reads its raw session. */
  get isRaw(): boolean {
    return this.channel !== null && this.#quality === 'raw';
  }

  /** Only players at home can decode a channel themselves, and none of them can decode `NEW_CHANNEL`. */
  choose(channel: string, asked: Quality, leaving: Leaving): void {
    const quality = asked === 'raw' && (this.path !== 'lan' || channel === NEW_CHANNEL) ? 'auto' : asked;
    const before = this.channel;
    const wasRaw = this.isRaw;
    // A player that changes between the encoded and the raw stream leaves the old one first.
    const isOther = before !== channel || wasRaw !== (quality === 'raw');
    if (before !== null && isOther && leaving !== 'late') this.#hangUp(leaving);
    if (isOther || this.isPaused) {
      this.hasPicture = false;
      this.brightMs = this.#home.clock.now;
    }
    this.#needsLess = this.path === 'p2p' && !isOther;
    this.#quality = quality;
    this.channel = channel;
    this.isPaused = false;
    const old = this.#reply;
    this.#ask();
    old?.destroy();
    if (before !== null && isOther && leaving === 'late' && !wasRaw)
      this.#home.clock.after(
        200,
        () => (this.channel !== before || this.isRaw) && this.#stop(before, 'release'),
      );
  }

  leave(leaving: Leaving): void {
    this.#hangUp(leaving);
    this.channel = null;
    this.hasPicture = false;
    this.isPaused = false;
    this.#askAtMs = Number.POSITIVE_INFINITY;
  }

  pause(lastsMs: number): void {
    if (this.channel === null) return;
    const { clock } = this.#home;
    this.isPaused = true;
    this.brightMs = clock.now;
    if (this.isRaw) this.#closeRaw();
    clock.after(lastsMs, () => {
      if (!this.isPaused) return;
      this.isPaused = false;
      this.brightMs = clock.now;
      this.hasPicture = false;
      if (!this.#isPlaying && this.#reply === null) this.#askAtMs = clock.now;
    });
  }

  /** The player asks for a channel that its viewer may choose next. */
  prewarm(channel: string, patienceMs: number, isRaw = false): void {
    if (this.path !== 'lan') return;
    if (isRaw) return void this.#send(`/stream/${channel}/raw.ts?prewarm=1`);
    const reply = this.#send(`/stream/${channel}/playlist.m3u8?prewarm=1`);
    this.#home.clock.after(patienceMs, () => reply?.destroy());
  }

  /** The player asks the agent to look for commercials on a channel. */
  followBreaks(channel: string, seconds: number, onAnswer: (status: number, body: string) => void): void {
    this.#send(`/stream/${channel}/breaks/watch?ttlSec=${seconds}`, onAnswer);
  }

  /** Called every second. */
  tick(): void {
    const { agent, clock, isAsleep } = this.#home;
    const { channel } = this;
    if (channel === null) return;
    if (agent === null || isAsleep || agent !== this.#askedAgent) {
      this.#askedAgent = agent;
      const reply = this.#reply;
      if (isAsleep && this.isRaw) clock.after(500, () => reply?.destroy(), true); // it notices when it wakes
      this.#reply = null;
      this.#isPlaying = false;
      this.#askAtMs = Math.min(this.#askAtMs, clock.now + RETRY_MS);
      return;
    }
    if (clock.now >= this.#askAtMs) this.#ask();
    if (!this.#isPlaying) return;
    if (this.isRaw) {
      this.#followOwnBreaks();
      if (this.isPaused || clock.now - this.brightMs <= STALL_MS) return;
      this.#closeRaw();
      this.#ask();
      return;
    }
    const isThere = this.#play(agent, channel);
    if (!isThere && this.isPaused) this.#isPlaying = false; // when its viewer goes on, it asks for the channel again
    if (this.path !== 'lan' && clock.now >= this.#reportAtMs) this.#report(channel);
    if (!this.isPaused && clock.now - this.brightMs > (isThere ? STALL_MS : 2000)) this.#ask();
  }

  /**
   * Loads the playlist and new segments. Returns false when there is no playlist. For speed, this only does what the routes
   * for them do with the agent's memory, and sends no requests.
   */
  #play(agent: Agent, channel: string): boolean {
    const { fs } = this.#home.disk;
    const isAtHome = this.path === 'lan';
    const key = agent.consumerKey(this.path, viewerId(this.#caller), addressOf(this.#caller));
    agent.noteStreamConsumer(channel, key);
    const file = `${agent.getStreamOutputDir(channel)}/stream.m3u8`;
    if (!agent.isStreamingOrRetrying(channel) || !fs.existsSync(file)) return false;
    agent.touchStream(channel, 'poll');
    if (this.isPaused) return true;
    const text = fs.readFileSync(file);
    const numbers = [...text.matchAll(/stream(\d+)\.ts/g)].map(([, one]) => Number(one));
    const newest = numbers.at(-1) ?? this.#position;
    if (newest < this.#position) this.onTold(0, 'the segments are numbered anew');
    // Away from home, players begin 6 s before the newest picture.
    if (this.#position === -1) {
      this.#position = newest - (isAtHome || text.includes('EXTINF:2') ? 3 : 6);
      this.#lastOld = newest + 1; // an encoder that is told to end finishes one more segment
    }
    const next = numbers.filter((one) => one > this.#position);
    for (const number of next.slice(0, isAtHome ? LOADED_AT_HOME : LOADED_AWAY)) {
      this.#position = number;
      agent.noteStreamConsumer(channel, key, { segment: `stream${number}.ts` });
      agent.touchStream(channel);
      this.brightMs = this.#home.clock.now;
      this.hasPicture ||= number > this.#lastOld;
    }
    return true;
  }

  /** Some players that read the raw session keep the encoded stream pre-warmed, so that its commercials are found. */
  #followOwnBreaks(): void {
    const { clock } = this.#home;
    if (this.name !== 'A' || clock.now < this.#reportAtMs) return;
    this.#reportAtMs = clock.now + PREWARM_AGAIN_MS;
    this.#send(`/stream/${this.channel}/playlist.m3u8?prewarm=1`);
  }

  #closeRaw(): void {
    const reply = this.#reply;
    this.#reply = null;
    this.#isPlaying = false;
    reply?.destroy();
  }

  /** Reads the channel's raw session, and asks for it again when it ends. */
  #askRaw(): void {
    const { clock } = this.#home;
    const { channel } = this;
    const askedMs = clock.now;
    const onEnd = (status: number, body: string) => {
      if (this.#reply !== reply) return;
      this.#reply = null;
      this.#isPlaying = false;
      this.#askAtMs = clock.now + RETRY_MS;
      this.#home.tell(
        `${this.name} got ${status} for raw ${channel} after ${clock.now - askedMs} ms ${body}`,
      );
      if (status !== 200) this.onTold(status, JSON.parse(body).error);
    };
    const reply = this.#send(`/stream/${channel}/raw.ts`, onEnd);
    this.#reply = reply;
    if (reply === null) {
      this.#askAtMs = clock.now + RETRY_MS;
      return;
    }
    reply.once('close', () => clock.after(10, () => onEnd(200, '')));
    reply.onPart = () => {
      if (this.#reply !== reply) return;
      this.#isPlaying = true;
      this.brightMs = clock.now;
      this.hasPicture = true;
    };
  }

  #ask(): void {
    const { clock } = this.#home;
    const { channel } = this;
    const askedMs = clock.now;
    this.#askedAgent = this.#home.agent;
    this.#isPlaying = false;
    this.#askAtMs = Number.POSITIVE_INFINITY;
    if (this.isRaw) {
      this.#askRaw();
      return;
    }
    const query = `quality=${this.#quality}${this.#needsLess ? '&reason=downshift' : ''}`;
    const reply = this.#send(`/stream/${channel}/playlist.m3u8?${query}`, (status, body) => {
      if (this.#reply !== reply) return;
      this.#reply = null;
      const text = status === 200 ? '' : body;
      this.#home.tell(`${this.name} got ${status} for ${channel} after ${clock.now - askedMs} ms ${text}`);
      if (status === 200) {
        this.#isPlaying = true;
        this.#position = -1;
        clock.after(100, () => this.#isPlaying && this.tick());
        return;
      }
      const { error = '', retryAfterSec = 0 } = body.startsWith('{') ? JSON.parse(body) : { error: body };
      this.onTold(status, error);
      this.#askAtMs = clock.now + Math.max(RETRY_MS, retryAfterSec * 1000);
    });
    this.#reply = reply;
    if (reply === null) this.#askAtMs = clock.now + RETRY_MS;
  }

  #hangUp(leaving: Leaving): void {
    const { channel } = this;
    if (this.isRaw) {
      this.#closeRaw();
      return;
    }
    const reply = this.#reply;
    this.#reply = null;
    this.#isPlaying = false;
    // The stop request and the end of the connection arrive in any order.
    if (leaving === 'vanish' || this.name < 'C') reply?.destroy();
    if (leaving !== 'vanish' && channel !== null)
      this.#stop(channel, leaving === 'exit' ? 'exit' : 'release');
    reply?.destroy();
  }

  #stop(channel: string, reason: 'exit' | 'release'): void {
    this.#send(`/stream/${channel}/stop?reason=${reason}`, undefined, this.#messagePath());
  }

  #report(channel: string): void {
    this.#reportAtMs = this.#home.clock.now + REPORT_MS;
    this.#send(`/stream/${channel}/progress?position=${this.#position}`, undefined, this.#messagePath());
  }

  /** The direct way only carries video, so all messages of such a player come through the tunnel. */
  #messagePath(): Caller['path'] {
    return this.path === 'direct' ? 'cloud' : this.path;
  }

  /** Returns null when the agent cannot be reached. */
  #send(
    url: string,
    onEnd: (status: number, body: string) => void = () => {},
    path = this.path,
  ): Reply | null {
    const { agent, isAsleep } = this.#home;
    return agent === null || isAsleep ? null : sendRequest(agent, { ...this.#caller, path }, url, onEnd);
  }
}
