/** Stands in for an ffmpeg that turns a channel into a live stream. It looks like a child process. */
import { EventEmitter } from 'node:events';
import { dirname, join } from 'node:path';
import { LOOK_MS } from './disk.js';
import type { Surroundings } from './ffmpeg.js';
import { Ffmpeg } from './ffmpeg.js';

const CONNECT_MS = 150;
const TUNE_MS = 1500;
/** ffmpeg's own limit for an input that sends nothing. */
const SILENCE_MS = 10_000;
/** The real list has thousands, which would only cost time here. */
const LISTED = 20;

export class Encoder extends Ffmpeg {
  static pids = 50_000;
  readonly channel: string;
  readonly stdout = Object.assign(new EventEmitter(), {
    setEncoding() {
      return this;
    },
  });
  readonly #startNumber: number;
  /** The short segments at the beginning of some streams are left out. */
  readonly #segmentMs: number;
  /** The numbers of the segments in the playlist; null before the first output. */
  #list: number[] | null = null;
  #next = 0;
  #heardMs = 0;
  /** When the raw session last sent something; null when the encoder has a tuner of its own. */
  #fedMs: number | null = null;
  readonly #startedMs: number;

  constructor(home: Surroundings, args: readonly string[], onErrorLine: (line: string) => void) {
    super(home, Encoder.pids++, args, onErrorLine);
    const { clock, box } = home;
    const { url } = this;
    this.#startedMs = clock.now;
    this.channel = url.slice(url.lastIndexOf('/v') + 2);
    this.#segmentMs = 1000 * Math.max(1, Number(args[args.indexOf('-hls_time') + 1]));
    this.#startNumber = Number(args[args.indexOf('-start_number') + 1]);
    if (url.includes('/raw.ts')) {
      this.channel = /stream\/([^/]+)/.exec(url)?.[1] ?? '';
      this.after(CONNECT_MS, () => this.#readFeed());
      return;
    }
    this.after(CONNECT_MS, () => {
      const connection = box.open(url, () => this.end(0));
      if (connection === 'busy') return this.fail('Server returned 5XX Server Error reply');
      if (connection === 'off') return this.after(SILENCE_MS, () => this.fail('Connection timed out'));
      this.connection = connection;
      if (box.refused.has(this.channel)) return this.refuseLater();
      this.#heardMs = clock.now;
      this.after(TUNE_MS, () => this.#encode());
    });
  }

  /** Reads the channel's raw session in place of a tuner. */
  #readFeed(): void {
    const { clock } = this.home;
    this.#fedMs = clock.now;
    let isStarted = false;
    const feed = this.home.readFeed(
      this.url,
      () => {
        this.#fedMs = clock.now;
        if (!isStarted) this.after(TUNE_MS, () => this.#encode());
        isStarted = true;
      },
      (status) => {
        if (this.isOver || this.isFrozen) return;
        if (status === 200) this.end(0);
        else this.fail(`Server returned ${status >= 500 ? '5XX Server Error reply' : status}`);
      },
    );
    if (feed === null) this.fail('Connection refused');
    else this.connection = { close: () => feed.destroy() };
  }

  kill(signal = 'SIGTERM'): boolean {
    if (this.isFrozen) return true;
    if (signal === 'SIGKILL') this.home.clock.after(5, () => this.end(null, signal));
    else
      this.after(this.pid % 10 === 7 ? 3000 : 100, () => {
        if (this.#list !== null) this.#write(); // the unfinished segment
        this.end(255);
      });
    return true;
  }

  #encode(hasWaited = false): void {
    const { disk, clock } = this.home;
    const { now } = clock;
    const waitMs = hasWaited && !disk.isSilent ? 0 : disk.change(this.path);
    if (waitMs >= LOOK_MS) {
      this.after(waitMs, () => this.#encode(true));
      return;
    }
    const isSilent = this.#fedMs === null ? this.home.box.silent.has(this.channel) : now - this.#fedMs > 2000;
    if (isSilent && now - this.#heardMs >= SILENCE_MS) this.fail('Input/output error');
    if (!isSilent) {
      this.#heardMs = now;
      if (this.#list === null) this.#open();
      else this.#write();
      const microseconds = 1000 * (now - this.#startedMs); // ffmpeg calls them "ms"
      if (!this.isOver) this.stdout.emit('data', `out_time_ms=${microseconds}\n`);
    }
    this.after(this.#segmentMs, () => this.#encode());
  }

  /** Continues the playlist in the folder, as ffmpeg does with `append_list`. */
  #open(): void {
    const { fs } = this.home.disk;
    const text = fs.existsSync(this.path) ? fs.readFileSync(this.path) : '';
    this.#list = [...text.matchAll(/stream(\d+)\.ts/g)].map(([, number]) => Number(number));
    this.#next = Math.max(this.#startNumber, this.#list[0] ?? 0) + this.#list.length;
    this.#try(() =>
      fs.writeFileSync(
        join(dirname(this.path), 'master.m3u8'),
        '#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nstream.m3u8\n',
      ),
    );
  }

  #write(): void {
    const { fs } = this.home.disk;
    const list = this.#list ?? [];
    const nameOf = (number: number) => join(dirname(this.path), `stream${number}.ts`);
    this.#try(() => {
      fs.writeFileSync(nameOf(this.#next), '');
      list.push(this.#next++);
      if (list.length > LISTED) fs.rmSync(nameOf(list.shift() ?? 0), { force: true });
      const entries = list.map((number) => `#EXTINF:${this.#segmentMs / 1000},\nstream${number}.ts\n`);
      fs.writeFileSync(this.path, `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:${list[0]}\n${entries.join('')}`);
    });
  }

  #try(write: () => void): void {
    try {
      write();
    } catch (error) {
      this.fail(`Failed to open file: ${error}`);
    }
  }
}
