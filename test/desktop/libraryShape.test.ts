/*
 * Checks the pure functions that turn a list of recordings into the library's folders, summary
 * line, posters, captions and stripe colours. Recordings made by one small factory go into the
 * shape builder, and the summary line is then made from that shape. The folder art functions are
 * called directly with literal values, so no test shares state with another or depends on order.
 */
import { expect, test } from 'vitest';
import {
  captionContrastOverWorstPoster,
  folderStripeColour,
  planFolderArt,
  spoilerSafeGameCount,
  TEXT_OVER_ART_MIN_CONTRAST,
} from '../../src/services/desktop/folderArt.js';
import { buildLibraryShape, librarySummaryLine } from '../../src/services/desktop/libraryShape.js';

/**
 * Later fields win, so a test names only what differs from a finished 2 GB recording without a
 * duration.
 */
const recording = (title: string, atMs: number, more: { durationSec?: number; failed?: boolean } = {}) => ({
  ...{ title, atMs, sizeBytes: 2e9, failed: false },
  ...more,
});

test('shows the folders with the latest recordings, and counts all but the failed ones', () => {
  // The index serves as the time, so "e" at 5 is newer than "a" at 0. The extra "B" at 9 lifts
  // that folder to the top with 2 × 2 GB, while "b" stays a folder of its own and drops out with
  // "a" after the fourth place.
  const recordings = ['a', 'B', 'b', 'c', 'd', 'e'].map((title, atMs) => recording(title, atMs));
  const shape = buildLibraryShape(
    [...recordings, recording('B', 9), recording('failed', 10, { failed: true })],
    { freeText: '950.2 GB' },
  );
  expect(shape.folders.map(({ title, count, sizeText }) => `${title} ${count} ${sizeText}`)).toEqual([
    'B 2 4.0 GB',
    'e 1 2.0 GB',
    'd 1 2.0 GB',
    'c 1 2.0 GB',
  ]);
  expect(librarySummaryLine(shape)).toBe('7 recordings · 14.0 GB recordings · 950.2 GB free');
  expect(librarySummaryLine(buildLibraryShape([]))).toBe('0 recordings · 0 MB recordings');
});

// Eight measured recordings of 5400 seconds make 43,200 seconds, which is 12 hours, and the two
// unmeasured ones add nothing. With only seven of ten measured the sum is withheld as null.
test.each([
  [8, 12],
  [7, null],
])('with the duration of %i recordings out of 10, the hours are %s', (measured, hours) => {
  const recordings = Array.from({ length: 10 }, (_, n) =>
    recording('Show', n, n < measured ? { durationSec: 5400 } : {}),
  );
  expect(buildLibraryShape(recordings).hoursRecorded).toBe(hours);
});

// Empty and repeated posters are dropped before the choice. One distinct poster gives a stack
// however often it occurs, and a mosaic takes the first four distinct ones in order, so "e" is
// left out.
test.each<[string[], number, object]>([
  [[], 1, { kind: 'single', poster: null }],
  [['', 'a', 'a'], 3, { kind: 'stack', poster: 'a' }],
  [['a', 'a', 'a', 'a', 'a'], 5, { kind: 'stack', poster: 'a' }],
  [['a', '', 'b', 'a', 'c', 'd', 'e'], 7, { kind: 'mosaic', posters: ['a', 'b', 'c', 'd'] }],
])('draws the posters %o of %i recordings as %o', (posters, count, plan) => {
  expect(planFolderArt(posters, count)).toEqual(plan);
});

test('captions are readable over any poster, and sports folders give no result away', () => {
  const white = { r: 255, g: 255, b: 255 };
  expect(captionContrastOverWorstPoster(white)).toBeCloseTo(4.79, 2);
  expect(captionContrastOverWorstPoster(white)).toBeGreaterThan(TEXT_OVER_ART_MIN_CONTRAST);
  // Fractions are cut off and negative counts become zero: 2.7 gives 2 and -3 gives 0.
  expect([1, 2.7, -3].map(spoilerSafeGameCount)).toEqual(['1 game', '2 games', '0 games']);
  // Five hex digits are no valid colour, so the league's own colour is used. With six digits the
  // given colour wins.
  expect(folderStripeColour('NBA', '#12345')).toBe('#E0392B');
  expect(folderStripeColour('NBA', '#12345f')).toBe('#12345f');
  expect(folderStripeColour('chess', null)).toBeNull();
});
