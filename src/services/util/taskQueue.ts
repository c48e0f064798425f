/** Work that must not overlap. */

/** Answers a function that runs what it is given one after the other, in the order of the calls; a failure holds up nobody. */
export function createTaskQueue(): <T>(work: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const result = last.then(work);
    last = result.catch(() => {});
    return result;
  };
}
