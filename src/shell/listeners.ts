/** Calls listeners one after the other. */
import { errorText } from '../services/util/records.js';

/** A listener that throws must not keep the others from running, nor the process from ending. */
export function runAll<A extends unknown[], R>(
  what: string,
  listeners: ((...args: A) => R)[],
  ...args: A
): R[] {
  return listeners.flatMap((listener) => {
    try {
      return [listener(...args)];
    } catch (error) {
      console.error(`[shell] a ${what} listener failed: ${errorText(error)}`);
      return [];
    }
  });
}
