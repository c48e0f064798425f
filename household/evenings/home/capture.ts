/** Stands in for an ffmpeg that copies a channel into a file. It looks like a child process. */
import { EventEmitter } from 'node:events';
import type { Clock } from './clock.js';
import type { Disk, Media } from './disk.js';
import type { Box, Connection } from './tunerBox.js';

const CONNECT_MS = 150;
const TUNE_MS = 1500;
const GIVE_UP_MS = 30_000;

export class Capture extends EventEmitter {
  static pids = 100;
  readonly pid = Capture.pids++;
  readonly path: string;
  readonly stdout = null;
  exitCode: number | null = null;
  signalCode: string | null = null;
  isFrozen = false;
  #connection: Connection | null = null;
  #media: Media | null = null;
  readonly #clock: Clock;

  constructor(
    clock: Clock,
    box: Box,
    disk: Disk,
    args: readonly string[],
    onErrorLine: (line: string) => void,
  ) {
    super();
    this.#clock = clock;
    const url = args[args.indexOf('-i') + 1] ?? '';
    this.path = args.at(-1) ?? '';
    const fail = (line: string) => {
      onErrorLine(line);
      this.end(1);
    };
    this.#after(CONNECT_MS, () => {
      const connection = box.open(url, () => this.end(0));
      if (connection === 'busy') return fail('Server returned 5XX Server Error reply');
      if (connection === 'off') return this.#after(GIVE_UP_MS, () => fail('Connection timed out'));
      this.#connection = connection;
      const channel = url.slice(url.lastIndexOf('/v') + 2);
      if (box.silent.has(channel)) return this.#after(GIVE_UP_MS, () => fail('Input/output error'));
      this.#after(TUNE_MS, () => {
        try {
          this.#media = disk.record(this.path, channel);
        } catch (error) {
          fail(`Error opening output: ${error}`);
        }
      });
    });
  }

  get isOver(): boolean {
    return this.exitCode !== null || this.signalCode !== null;
  }

  kill(signal = 'SIGTERM'): boolean {
    if (signal === 'SIGKILL') this.end(null, signal);
    else this.#after(100, () => this.end(255));
    return true;
  }

  /** The computer falls asleep. The box hangs up, which ffmpeg notices when the computer is awake. */
  freeze(): void {
    this.isFrozen = true;
    this.#endFile();
    this.#connection?.close();
  }

  end(code: number | null, signal: string | null = null): void {
    if (this.isOver) return;
    this.exitCode = code;
    this.signalCode = signal;
    this.#endFile();
    this.#connection?.close();
    this.emit('exit', code, signal);
    this.emit('close', code, signal);
  }

  #endFile(): void {
    if (this.#media !== null) this.#media.toMs ??= this.#clock.now;
  }

  #after(ms: number, act: () => void): void {
    this.#clock.after(ms, () => {
      if (!this.isOver && !this.isFrozen) act();
    });
  }
}
