/** Runs tasks one after the other. */
import { createLimit } from './limit.js';

/** Returns a function that queues a task and resolves with its result. A failed task does not stop the next one. */
export function createTaskQueue(): ReturnType<typeof createLimit> {
  return createLimit(1);
}
