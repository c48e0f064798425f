/** Stand in for the two kinds of ffmpeg that make the multiview. */
import { EventEmitter } from 'node:events';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import type { Surroundings } from './ffmpeg.js';
import { Ffmpeg } from './ffmpeg.js';

const CONNECT_MS = 150;
const TUNE_MS = 1500;
const SILENCE_MS = 10_000;
const PART_MS = 1000;
const PART = Buffer.alloc(1000);
const SEGMENT_MS = 2000;
const LISTED = 6;

/** Receives the channel of one tile. */
export class Feeder extends Ffmpeg {
  static pids = 70_000;
  readonly channel: string;
  readonly stdout = new Readable({ read() {} });
  readonly stdio = [null, this.stdout, null, new Readable({ read() {} })];
  #heardMs = 0;

  constructor(home: Surroundings, args: readonly string[], onErrorLine: (line: string) => void) {
    super(home, Feeder.pids++, args, onErrorLine);
    const { clock, box } = home;
    this.channel = this.url.slice(this.url.lastIndexOf('/v') + 2);
    this.after(CONNECT_MS, () => {
      const connection = box.open(this.url, () => this.end(0));
      if (connection === 'busy') return this.fail('Server returned 5XX Server Error reply');
      if (connection === 'off') return this.after(SILENCE_MS, () => this.fail('Connection timed out'));
      this.connection = connection;
      if (box.refused.has(this.channel)) return this.refuseLater();
      this.#heardMs = clock.now;
      this.after(TUNE_MS, () => this.#send());
    });
  }

  kill(signal = 'SIGTERM'): boolean {
    if (this.isFrozen) return true;
    if (signal === 'SIGKILL') this.home.clock.after(5, () => this.end(null, signal));
    else if (!this.home.box.silent.has(this.channel)) this.after(100, () => this.end(255));
    return true;
  }

  #send(): void {
    const { clock, box } = this.home;
    if (!box.silent.has(this.channel)) {
      this.#heardMs = clock.now;
      for (const output of [this.stdio[1], this.stdio[3]]) output?.emit('data', PART);
    } else if (clock.now - this.#heardMs >= SILENCE_MS) this.fail('Input/output error');
    this.after(PART_MS, () => this.#send());
  }
}

/** Draws the tiles. */
export class Composite extends Ffmpeg {
  static pids = 80_000;
  readonly stdout = new EventEmitter();
  #written = 0;

  constructor(home: Surroundings, args: readonly string[], onErrorLine: (line: string) => void) {
    super(home, Composite.pids++, args, onErrorLine);
    this.after(SEGMENT_MS, () => this.#write());
  }

  kill(signal = 'SIGTERM'): boolean {
    if (this.isFrozen) return true;
    if (signal === 'SIGKILL') this.home.clock.after(5, () => this.end(null, signal));
    else this.after(100, () => this.end(255));
    return true;
  }

  #write(): void {
    const folder = dirname(this.path);
    const { fs } = this.home.disk;
    this.#written += 1;
    const count = Math.min(this.#written, LISTED);
    if (fs.existsSync(folder)) {
      fs.writeFileSync(join(folder, 'stream_0.m3u8'), `#EXTM3U\n${'#EXTINF:2,\nseg.ts\n'.repeat(count)}`);
      fs.writeFileSync(join(folder, 'master.m3u8'), '#EXTM3U\n');
    }
    this.after(SEGMENT_MS, () => this.#write());
  }
}
