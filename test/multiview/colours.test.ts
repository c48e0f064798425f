/** Tests every published frame while the channel of a tile changes quickly. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TileFrame } from '../../household/publishedTiles.js';
import { PublishedTiles } from '../../household/publishedTiles.js';
import { FLASHING_CHANNELS } from '../../household/tuner/channels.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';
import { endMultiview } from './end.js';

/** Luma and chroma. The programmes are of one colour, and flash white. */
const COLOURS = {
  black: [16, 128, 128],
  white: [235, 128, 128],
  red: [81, 90, 240],
  green: [81, 91, 81],
  blue: [41, 240, 110],
  grey: [126, 128, 128],
} as const;
/** How far the encoders change a value. */
const TOLERANCE = 8;
const CHANGES = 20;

let home: Household;
beforeAll(async () => {
  home = await startHousehold({ tuners: 4 });
  home.box.channels = FLASHING_CHANNELS;
});
afterAll(async () => {
  await endMultiview();
  await home?.close();
});

test('twenty quick changes of a tile never show a torn picture or a wrong colour, and leave the other tile alone', async () => {
  const multiview = await import('../../src/services/multiview/compositor.js');
  const published = new PublishedTiles(multiview.getCompositeDir);
  const status = () => {
    multiview.touchComposite();
    return multiview.getCompositeStatus();
  };
  const [changing = '', ...others] = FLASHING_CHANNELS.map(({ number }) => number);
  const steady = others.pop() ?? '';
  multiview.startComposite('2sym', [changing, steady]);
  for (let change = 0; change < CHANGES; change++) {
    // Changes at different moments, so that some interrupt the feeder in the middle of a frame.
    const bytes = 1 + (change % 5) * 5_000_000;
    await until(() => (status().slots[0]?.videoBytes ?? 0) >= bytes);
    multiview.assignSlot(0, [...others, changing][change % 3] ?? '');
  }
  await until(() => (status().slots[0]?.videoBytes ?? 0) > 0);
  const changedAt = Date.now();
  await until(() => published.latestAt() > changedAt + 4000);
  published.stop();
  const [tile, other] = await Promise.all(status().slots.map((slot) => published.frames(slot, 0)));
  expect(coloursOf(tile)).toEqual(['blue', 'green', 'red']);
  expect(coloursOf(other)).toEqual(['grey']);
  const tunes = home.box.log.filter(({ kind, path }) => kind === 'connect' && path.endsWith(steady));
  expect(tunes).toHaveLength(1);
});

/** Returns the colours that the tile had, apart from the black before a picture and the white of the flashes. */
function coloursOf(frames: readonly TileFrame[] = []): string[] {
  return [...new Set(frames.map(colourOf))]
    .filter((colour) => colour !== 'black' && colour !== 'white')
    .sort();
}

/** Returns the colour of the whole frame. Of a frame with several colours, returns its values. */
function colourOf({ y, u, v }: TileFrame): string {
  const isNear = (range: readonly [number, number], value: number) =>
    range.every((end) => Math.abs(end - value) <= TOLERANCE);
  const found = Object.entries(COLOURS).find(
    ([, [luma, blue, red]]) => isNear(y, luma) && isNear(u, blue) && isNear(v, red),
  );
  return found?.[0] ?? JSON.stringify({ y, u, v });
}
