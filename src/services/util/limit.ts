/** Work of which only so much may run at the same time. */

/**
 * Returns a function that runs at most `concurrency` of the tasks given to it at a time, in the order of the calls.
 * Each caller gets its own task's outcome; a failure holds up nobody.
 */
export function createLimit(concurrency: number): <T>(task: () => T | Promise<T>) => Promise<T> {
  if (!Number.isInteger(concurrency) || concurrency < 1)
    throw new Error(`createLimit: concurrency must be a positive integer, got ${concurrency}`);
  let running = 0;
  const waiting: (() => void)[] = [];
  return async (task) => {
    if (running < concurrency) {
      running += 1;
      await null; // no task starts inside its caller's call
    } else {
      await new Promise<void>((resolve) => waiting.push(resolve));
    }
    try {
      return await task();
    } finally {
      const next = waiting.shift();
      // The place goes straight to the first that waits, so that a new task cannot overtake it.
      if (next) next();
      else running -= 1;
    }
  };
}
