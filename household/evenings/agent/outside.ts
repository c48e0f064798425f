/** What the simulated home gives the agent in place of other programs and computers. */
import type { ChildProcess } from 'node:child_process';

export interface Outside {
  /** Starts a simulated ffmpeg. */
  startFfmpeg(args: readonly string[], onErrorLine: (line: string) => void): ChildProcess;
  /** Ends the ffmpeg processes that a crash has left running. */
  endOrphans(): void;
  /** Returns the JSON of a page of the tuner box. Rejects when the box does not answer in time. */
  askBox(url: string, timeoutMs: number): Promise<unknown>;
  /** The agent keeps a connection to the backend from now on. */
  openTunnel(): void;
}

declare const givenOutside: Outside;

/** Only for the modules in `standIns/`. `program.ts` gives each run of the agent its own. */
export const outside: Outside = givenOutside;
