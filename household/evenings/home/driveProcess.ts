/** Stands in for the process that does the agent's file work on the drive for recordings. */
import { EventEmitter } from 'node:events';
import type { Answer, Question } from '../../../src/services/core/drives/messages.js';
import { errorCode, errorText } from '../../../src/util/records.js';
import type { Disk } from './disk.js';

export class DriveProcess extends EventEmitter {
  readonly channel = { unref() {} };
  readonly #disk: Disk;

  constructor(disk: Disk) {
    super();
    this.#disk = disk;
  }

  unref(): void {}
  disconnect(): void {}

  send(question: Question): void {
    void this.#answer(question).then((answer) => this.emit('message', answer));
  }

  async #answer({ id, call, args }: Question): Promise<Answer> {
    try {
      await this.#disk.whenReady(call, String(args[0]));
      const value = await this.#disk.promises[call]?.(...args);
      return { id, value };
    } catch (error) {
      return { id, error: { message: errorText(error), code: errorCode(error) } };
    }
  }
}
