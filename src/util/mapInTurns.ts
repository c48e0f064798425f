import { setImmediate } from 'node:timers/promises';

const TURN_MS = 10;

/** Like `items.map(map)`, but regularly lets other work continue. For long lists. */
export async function mapInTurns<T, Result>(
  items: readonly T[],
  map: (item: T) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  let turnEnds = 0; // the caller has used up its turn
  for (const item of items) {
    if (performance.now() >= turnEnds) {
      await setImmediate();
      turnEnds = performance.now() + TURN_MS;
    }
    results.push(map(item));
  }
  return results;
}
