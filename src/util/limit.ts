/** Limits how many tasks run at the same time. */

/**
 * Returns a function that runs the tasks given to it in the order of the calls, at most `concurrency` at a time.
 * Each caller gets the result or the error of its own task. A failed task does not affect the others.
 */
export function createLimit(concurrency: number): <T>(task: () => T | Promise<T>) => Promise<T> {
  if (!Number.isInteger(concurrency) || concurrency < 1)
    throw new Error(`createLimit: concurrency must be a positive integer, got ${concurrency}`);
  let running = 0;
  const waiting: (() => void)[] = [];
  return async (task) => {
    if (running < concurrency) {
      running += 1;
      await null; // so that a task never starts before the call returns
    } else {
      await new Promise<void>((resolve) => waiting.push(resolve));
    }
    try {
      return await task();
    } finally {
      const next = waiting.shift();
      // The first waiting task takes over the slot, so that a new task cannot start before it.
      if (next) next();
      else running -= 1;
    }
  };
}

/**
 * Calls `work` for every item in their order, with at most `concurrency` calls at a time. For long lists: unlike
 * `createLimit`, it keeps no queue of waiting tasks in memory.
 */
export async function forEachLimited<T>(
  items: Iterable<T>,
  concurrency: number,
  work: (item: T) => Promise<void>,
): Promise<void> {
  const rest = items[Symbol.iterator]();
  const workThrough = async () => {
    for (let next = rest.next(); !next.done; next = rest.next()) await work(next.value);
  };
  await Promise.all(Array.from({ length: concurrency }, workThrough));
}
