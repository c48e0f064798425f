/** Stands in for an ffmpeg that copies a channel into a file. It looks like a child process. */
import { EventEmitter } from 'node:events';
import type { Media } from './disk.js';
import { LOOK_MS } from './disk.js';
import type { Surroundings } from './ffmpeg.js';
import { Ffmpeg } from './ffmpeg.js';

const CONNECT_MS = 150;
const TUNE_MS = 1500;
const GIVE_UP_MS = 30_000;
const PROGRESS_MS = 20_000;

export class Capture extends Ffmpeg {
  static pids = 100;
  readonly stdout: EventEmitter | null;
  #media: Media | null = null;

  constructor(home: Surroundings, args: readonly string[], onErrorLine: (line: string) => void) {
    super(home, Capture.pids++, args, onErrorLine);
    const webChannel = home.web.channelAt(this.url);
    const output = Object.assign(new EventEmitter(), { setEncoding: () => output });
    this.stdout = webChannel === null ? null : output;
    this.after(CONNECT_MS, () => (webChannel === null ? this.#tune(this.url) : this.#load(webChannel)));
  }

  /** While a drive is silent, the system cannot even end a program that writes to it. */
  kill(signal = 'SIGTERM'): boolean {
    if (this.isFrozen) return true;
    if (signal === 'SIGKILL') this.end(null, signal);
    else this.after(100, () => this.end(255));
    return true;
  }

  override freeze(): void {
    this.#endFile();
    super.freeze();
  }

  override end(code: number | null, signal: string | null = null): void {
    if (!this.isOver) this.#endFile();
    super.end(code, signal);
  }

  #tune(url: string): void {
    const { box } = this.home;
    const connection = box.open(url, () => this.end(0));
    if (connection === 'busy') this.fail('Server returned 5XX Server Error reply');
    else if (connection === 'off') this.after(GIVE_UP_MS, () => this.fail('Connection timed out'));
    else {
      this.connection = connection;
      this.home.recorderConnections.push(connection);
      const channel = url.slice(url.lastIndexOf('/v') + 2);
      if (box.refused.has(channel)) this.refuseLater();
      else if (box.silent.has(channel)) this.after(GIVE_UP_MS, () => this.fail('Input/output error'));
      else this.after(TUNE_MS, () => this.#record(channel));
    }
  }

  #load(channel: string): void {
    const { down, restarts } = this.home.web;
    const restart = restarts.get(channel);
    const report = () => {
      if (down.has(channel)) this.end(0);
      // After a restart of the stream, ffmpeg waits for higher numbers than the new ones.
      else if (restarts.get(channel) !== restart) this.#endFile();
      else {
        this.stdout?.emit('data', `out_time=${this.home.clock.now}\n`);
        this.after(PROGRESS_MS, report);
      }
    };
    if (down.has(channel)) this.fail('Server returned 5XX Server Error reply');
    else
      this.after(TUNE_MS, () => {
        this.#record(channel);
        report();
      });
  }

  #record(channel: string): void {
    const { disk } = this.home;
    try {
      const waitMs = disk.change(this.path);
      if (waitMs >= LOOK_MS) this.after(waitMs, () => this.#record(channel));
      else this.#media = disk.record(this.path, channel);
    } catch (error) {
      this.fail(`Error opening output: ${error}`);
    }
  }

  #endFile(): void {
    if (this.#media !== null) this.home.disk.endRecord(this.#media);
  }
}
