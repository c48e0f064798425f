/**
 * Runs several functions in turns, and returns the duration of the fastest run of each in milliseconds. The fastest run is
 * the most accurate one, because other programs on the computer only make a run slower.
 */
export async function fastest(rounds: number, ways: readonly (() => Promise<unknown>)[]): Promise<number[]> {
  const ms = ways.map(() => Infinity);
  for (let round = 0; round < rounds; round++) {
    for (const [way, run] of ways.entries()) {
      const startedAt = performance.now();
      await run();
      ms[way] = Math.min(ms[way] ?? Infinity, performance.now() - startedAt);
    }
  }
  return ms;
}
