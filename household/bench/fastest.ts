/**
 * Returns the milliseconds that each way of doing the same takes. The ways take turns, and the fastest round of each
 * counts: whatever else runs on the computer only adds.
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
