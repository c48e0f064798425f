/** What the agent gets in place of `node:http`: the streams of the tuner box, and a server that nobody needs. */
import { EventEmitter } from 'node:events';
import type { Clock } from './clock.js';
import type { Box, Connection } from './tunerBox.js';

const ANSWER_MS = 30;
const TUNE_MS = 500;
const SIGNAL_SEARCH_MS = 2000;
const UNREACHABLE_MS = 3000;
const PART_MS = 500;
/** Whole packets of a transport stream, without a table in them. */
const PART = Buffer.alloc(188 * 4, 255);
for (let at = 0; at < PART.length; at += 188) PART.set([0x47, 0x1f, 0xff, 0x10], at);

class Download extends EventEmitter {
  readonly #clock: Clock;
  readonly #box: Box;
  readonly #channel: string;
  #connection: Connection | null = null;
  #answer: EventEmitter | null = null;
  #isOver = false;

  constructor(clock: Clock, box: Box, url: string, onAnswer: (answer: object) => void, onEnd: () => void) {
    super();
    this.#clock = clock;
    this.#box = box;
    this.#channel = url.slice(url.lastIndexOf('/v') + 2);
    this.on('over', onEnd);
    this.on('error', () => {});
    const answer = (statusCode: number, error?: string) => {
      this.#answer = Object.assign(new EventEmitter(), {
        statusCode,
        headers: error === undefined ? {} : { 'x-hdhomerun-error': error },
        destroy: () => this.destroy(),
      });
      this.#answer.on('error', () => {});
      onAnswer(this.#answer);
    };
    this.#later(ANSWER_MS, () => {
      const connection = box.open(url, () => this.#end('end'));
      if (connection === 'off') this.#later(UNREACHABLE_MS, () => this.#end('error'));
      else if (connection === 'busy') answer(503, '805 All Tuners In Use');
      else {
        this.#connection = connection;
        if (box.refused.has(this.#channel))
          this.#later(SIGNAL_SEARCH_MS, () => answer(503, '807 No Video Data'));
        else
          this.#later(TUNE_MS, () => {
            answer(200);
            this.#send();
          });
      }
    });
  }

  #send(): void {
    if (!this.#box.silent.has(this.#channel)) this.#answer?.emit('data', PART);
    this.#later(PART_MS, () => this.#send());
  }

  /** The computer falls asleep, or the agent ends: the box hangs up, and the agent hears of it when it is awake. */
  cut(): void {
    this.#connection?.close();
    this.#later(PART_MS, () => this.#end('error'));
  }

  forget(): void {
    this.#answer?.removeAllListeners();
    this.#close();
  }

  destroy(): void {
    const isAnswered = this.#answer !== null;
    if (this.#isOver) return;
    this.#close();
    if (!isAnswered) this.#clock.after(0, () => this.emit('error', new Error('socket hang up')), true);
  }

  #end(how: 'end' | 'error'): void {
    if (this.#isOver) return;
    this.#close();
    if (this.#answer === null) this.emit('error', new Error('ECONNRESET'));
    else this.#answer.emit(how, new Error('ECONNRESET'));
  }

  #close(): void {
    this.#isOver = true;
    this.#connection?.close();
    this.emit('over');
  }

  #later(ms: number, act: () => void): void {
    this.#clock.after(ms, () => this.#isOver || act(), true);
  }
}

export class Network {
  readonly #clock: Clock;
  readonly #box: Box;
  readonly #downloads = new Set<Download>();

  constructor(clock: Clock, box: Box) {
    this.#clock = clock;
    this.#box = box;
  }

  get downloads(): number {
    return this.#downloads.size;
  }

  cutAll(): void {
    for (const download of this.#downloads) download.cut();
  }

  /** The agent has ended, and its connections with it. */
  forgetAll(): void {
    for (const download of [...this.#downloads]) download.forget();
  }

  readonly http = {
    get: (url: string, _: object, onAnswer: (answer: object) => void) => {
      const download: Download = new Download(this.#clock, this.#box, url, onAnswer, () =>
        this.#downloads.delete(download),
      );
      this.#downloads.add(download);
      return download;
    },
    createServer: () => {
      const server = Object.assign(new EventEmitter(), {
        listen: () => {
          this.#clock.after(1, () => server.emit('listening'), true);
          return server;
        },
        address: () => ({ port: 4000 }),
        close() {},
        closeAllConnections() {},
      });
      return server;
    },
  };
}
