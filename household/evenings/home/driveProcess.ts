/** Stands in for the process that does the agent's file work on the drive for recordings. */
import { EventEmitter } from 'node:events';
import type { Answer, Question } from '../../../src/services/core/drives/messages.js';
import { errorCode, errorText } from '../../../src/util/records.js';
import type { Clock } from './clock.js';
import type { Disk } from './disk.js';

const ANSWER_MS = 1;

export class DriveProcess extends EventEmitter {
  readonly channel = { unref() {} };
  readonly #clock: Clock;
  readonly #disk: Disk;

  constructor(clock: Clock, disk: Disk) {
    super();
    this.#clock = clock;
    this.#disk = disk;
  }

  unref(): void {}
  disconnect(): void {}

  send(question: Question): void {
    const answer = () => void this.#answer(question).then((reply) => this.emit('message', reply));
    this.#clock.after(ANSWER_MS, answer, true);
  }

  async #answer({ id, call, args }: Question): Promise<Answer> {
    try {
      const value = await this.#disk.promises[call]?.(...args);
      return { id, value };
    } catch (error) {
      return { id, error: { message: errorText(error), code: errorCode(error) } };
    }
  }
}
