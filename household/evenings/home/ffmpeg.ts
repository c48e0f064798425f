/** What the stand-ins for ffmpeg have in common. They look like child processes. */
import { EventEmitter } from 'node:events';
import type { Clock } from './clock.js';
import type { Disk } from './disk.js';
import type { Box, Connection } from './tunerBox.js';
import type { WebChannels } from './webChannels.js';

const SIGNAL_SEARCH_MS = 2000;

/** The parts of the simulated home that ffmpeg uses. */
export interface Surroundings {
  readonly clock: Clock;
  readonly disk: Disk;
  readonly box: Box;
  readonly web: WebChannels;
  readonly recorderConnections: Connection[];
  readFeed(url: string, onPart: () => void, onEnd: (status: number) => void): { destroy(): void } | null;
}

export class Ffmpeg extends EventEmitter {
  readonly pid: number;
  readonly path: string;
  exitCode: number | null = null;
  signalCode: string | null = null;
  isFrozen = false;
  protected readonly home: Surroundings;
  protected readonly url: string;
  connection: Pick<Connection, 'close'> | null = null;
  readonly #onErrorLine: (line: string) => void;

  constructor(home: Surroundings, pid: number, args: readonly string[], onErrorLine: (line: string) => void) {
    super();
    this.home = home;
    this.pid = pid;
    this.#onErrorLine = onErrorLine;
    this.url = args[args.indexOf('-i') + 1] ?? '';
    this.path = args.at(-1) ?? '';
  }

  get isOver(): boolean {
    return this.exitCode !== null || this.signalCode !== null;
  }

  /** Called when the computer falls asleep or the drive falls silent. ffmpeg notices afterwards that the box has hung up. */
  freeze(): void {
    this.isFrozen = true;
    this.connection?.close();
  }

  end(code: number | null, signal: string | null = null): void {
    if (this.isOver) return;
    this.exitCode = code;
    this.signalCode = signal;
    this.connection?.close();
    this.emit('exit', code, signal);
    this.emit('close', code, signal);
  }

  /** Ends ffmpeg as if the box had searched for a signal, found none, and refused the channel. */
  protected refuseLater(): void {
    this.after(SIGNAL_SEARCH_MS, () => this.fail('Server returned 5XX Server Error reply'));
  }

  protected fail(line: string): void {
    this.#onErrorLine(line);
    this.end(1);
  }

  /** Calls `act` after this time, unless ffmpeg has ended or stands still by then. */
  protected after(ms: number, act: () => void): void {
    this.home.clock.after(ms, () => {
      if (!this.isOver && !this.isFrozen) act();
    });
  }
}
