/*
 * Draws the layouts with ffmpeg and compares the brightness of each pixel with a picture painted
 * in memory. Each tile has its own brightness, so a wrong order of overlapping tiles shows as
 * well. Both pictures take their rectangles from `LAYOUTS`, so a wrong rectangle would go
 * unnoticed there; the second test therefore fixes some of them as numbers.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { buildFilter, IN_ORDER } from '../../src/services/multiview/compositeArgs.js';
import type { SlotRect } from '../../src/services/multiview/layouts.js';
import { CANVAS_H, CANVAS_W, LAYOUTS } from '../../src/services/multiview/layouts.js';
import { FRAME_BYTES, TILE_H, TILE_W } from '../../src/services/multiview/tileFormat.js';

const BLACK = 16;
/** The brightness of each tile. */
const TILES = [60, 100, 140, 180];

test('ffmpeg draws every tile of all 52 layouts in its rectangle, later tiles over earlier ones', async () => {
  expect(LAYOUTS.size).toBe(52);
  const folder = mkdtempSync(join(tmpdir(), 'layouts-'));
  const file = (name: string) => join(folder, name);
  // In yuv420p the brightness of all pixels comes first. The colour bytes after it stay 128, which
  // is grey.
  for (const [index, luma] of TILES.entries())
    writeFileSync(file(`${index}.yuv`), Buffer.alloc(FRAME_BYTES, 128).fill(luma, 0, TILE_W * TILE_H));
  // Raw video has no header, so ffmpeg must be told format and size before every input.
  const raw = ['-f', 'rawvideo', '-pix_fmt', 'yuv420p', '-video_size', `${TILE_W}x${TILE_H}`];
  const wrong: string[] = [];
  // One ffmpeg draws many layouts, because starting it takes longer than drawing a picture. It would hang if some of them
  // did not use all inputs.
  for (const tileCount of [1, 2, 3, 4]) {
    const layouts = [...LAYOUTS].filter(([, rects]) => rects.length === tileCount);
    const inputs = TILES.slice(0, tileCount).flatMap((_, index) => [...raw, '-i', file(`${index}.yuv`)]);
    const graphs = layouts.flatMap(([, rects]) => ['-filter_complex', buildFilter(rects)]);
    const picture = ['-map', '[vout]', '-frames:v', '1', '-pix_fmt', 'yuv420p', '-f', 'rawvideo'];
    const outputs = layouts.flatMap(([name]) => [...picture, file(name)]);
    const args = ['-v', 'error', '-nostdin', ...inputs, ...IN_ORDER, ...graphs, ...outputs];
    await promisify(execFile)('ffmpeg', args);
    for (const [name, rects] of layouts) {
      const luma = readFileSync(file(name)).subarray(0, CANVAS_W * CANVAS_H);
      // Collects the names, so that one failure lists every wrong layout.
      if (!luma.equals(painted(rects))) wrong.push(name);
    }
  }
  expect(wrong).toEqual([]);
});

test.each([
  ['2asym-bl-l', 1, [32, 598, 800, 450]],
  ['pip3-b-s', 1, [1112, 834, 344, 192]],
  ['pip4-r-l', 3, [1278, 714, 546, 306]],
  ['pip4-t-l', 1, [96, 54, 560, 314]],
])('%s has tile %i at %j', (layout, tile, [x, y, w, h]) => {
  expect(LAYOUTS.get(layout)?.[tile]).toEqual({ x, y, w, h });
});

/**
 * Paints in the order of the list, so a later tile overwrites an earlier one.
 */
function painted(rects: readonly SlotRect[]): Buffer {
  const canvas = Buffer.alloc(CANVAS_W * CANVAS_H, BLACK);
  for (const [index, { x, y, w, h }] of rects.entries())
    for (let line = 0; line < h; line++) {
      const start = (y + line) * CANVAS_W + x;
      canvas.fill(TILES[index] ?? 0, start, start + w);
    }
  return canvas;
}
