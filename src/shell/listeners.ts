/** Calls listeners one after the other. */
import { errorText } from '../util/records.js';

/** Calls every listener, even after one has thrown, and returns their results. */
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
