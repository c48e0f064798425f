/** Plays the evenings of `household/evenings/` as tests. */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Evening } from '../household/evenings/evening.js';
import { draw, play } from '../household/evenings/play.js';
import { shorten, writeEvening } from '../household/evenings/shortest.js';

interface Options {
  kind: Evening['kind'];
  /** Holds the evenings that once showed a fault. Those in its folder `open` still do, so faults of their kinds are known. */
  folder: string;
  /** How many random evenings are played, the same in each run. */
  random: number;
}

export function testEvenings({ kind, folder, random }: Options): void {
  const names = readdirSync(folder).filter((name) => name.endsWith('.json'));
  const read = (name: string): Evening => JSON.parse(readFileSync(join(folder, name), 'utf8'));

  test.each(names)('the household has nothing to complain about: %s', async (name) => {
    expect(await play(read(name))).toEqual([]);
  });

  test(`the household has nothing to complain about after ${random} random evenings`, async () => {
    const known = new Set<string>();
    const open = existsSync(join(folder, 'open')) ? readdirSync(join(folder, 'open')) : [];
    for (const name of open) for (const { what } of await play(read(join('open', name)))) known.add(what);
    for (let seed = 1; seed <= random; seed += 1) {
      const evening = draw[kind](seed);
      const fault = (await play(evening)).find(({ what }) => !known.has(what));
      if (fault === undefined) continue;
      const shortest = writeEvening(await shorten(evening, fault.what));
      throw new Error(
        `${fault.what}. Store this, and read its story with "npm run evenings -- FILE":\n${shortest}`,
      );
    }
  });
}
