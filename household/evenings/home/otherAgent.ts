/** Another agent of the household. While the backend lets it use the tuner box, it records what is on. */
import type { Backend, Row } from './backend.js';
import type { Clock } from './clock.js';
import type { Box, Connection } from './tunerBox.js';
import { WEB_CHANNELS } from './webChannels.js';

const POLL_MS = 60_000;

interface Surroundings {
  clock: Clock;
  backend: Backend;
  box: Box;
  recorderConnections: Connection[];
}

export class OtherAgent {
  readonly #recorderConnections: Connection[];
  readonly #clock: Clock;
  readonly #backend: Backend;
  readonly #box: Box;
  /** A channel from the web needs no connection to the tuner box. */
  #recordings: { row: Row; connection: Connection | null }[] = [];

  constructor({ clock, backend, box, recorderConnections }: Surroundings) {
    this.#recorderConnections = recorderConnections;
    this.#clock = clock;
    this.#backend = backend;
    this.#box = box;
  }

  start(): void {
    this.#backend.recorder = 'another';
    this.#poll();
  }

  stop(crashes = false): void {
    this.#backend.recorder = 'this';
    for (const { row, connection } of this.#recordings) {
      if (!crashes) this.#end(row);
      row.endedMs = this.#clock.now;
      connection?.close();
    }
    if (crashes) this.#recordings = [];
  }

  #poll(): void {
    const { now } = this.#clock;
    if (this.#backend.recorder !== 'another') return;
    for (const { row } of this.#recordings) if (now > row.programme.endMs) this.#end(row);
    for (const programme of this.#backend.pending()) {
      const isOn = programme.startMs <= now && now < programme.endMs;
      // Both agents record a channel from the web. What disturbs this one need not disturb the other.
      const isWeb = WEB_CHANNELS.includes(programme.channel);
      const isRecorded = this.#backend.rows.some(
        (row) => row.programme === programme && row.status === 'recording' && !(isWeb && row.by === 'this'),
      );
      if (!isOn || isRecorded) continue;
      const connection = isWeb ? null : this.#box.open(`/auto/v${programme.channel}`, () => {});
      if (typeof connection === 'string') continue;
      if (connection !== null) this.#recorderConnections.push(connection);
      this.#recordings.push({ row: this.#backend.addRow(programme, 'another'), connection });
    }
    this.#clock.after(POLL_MS, () => this.#poll());
  }

  #end(row: Row): void {
    const ended = this.#recordings.find((recording) => recording.row === row);
    ended?.connection?.close();
    this.#recordings = this.#recordings.filter((recording) => recording !== ended);
    row.endedMs = this.#clock.now;
    if (row.status !== 'recording') return; // this agent has reported its end, because it took the row for its own
    row.status = this.#clock.now > row.programme.endMs ? 'completed' : 'partial';
  }
}
