/**
 * Returns how many milliseconds each variant takes. They run alternately, and the fastest round counts, because other
 * programs only slow it down.
 */
export async function fastest(
  rounds: number,
  variants: readonly (() => Promise<unknown>)[],
): Promise<number[]> {
  const ms = variants.map(() => Infinity);
  for (let round = 0; round < rounds; round++) {
    for (const [index, run] of variants.entries()) {
      const startedAt = performance.now();
      await run();
      ms[index] = Math.min(ms[index] ?? Infinity, performance.now() - startedAt);
    }
  }
  return ms;
}
