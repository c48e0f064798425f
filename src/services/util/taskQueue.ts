/** Tasks that must not overlap. */
import { createLimit } from './limit.js';

/** Returns a function that runs the tasks given to it one after the other. A task that fails does not stop the next. */
export function createTaskQueue(): ReturnType<typeof createLimit> {
  return createLimit(1);
}
