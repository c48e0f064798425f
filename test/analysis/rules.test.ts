/** The rules that decide where a recording's commercial breaks are. */
import { describe, expect, test } from 'vitest';
import { computeMarkers } from '../../src/services/analysis/blackSilenceBreaks.js';
import {
  logoBreaks,
  logoTimeline,
  partPresence,
  presenceThreshold,
  runsOf,
  smoothPresence,
} from '../../src/services/analysis/logoBreaks.js';
import type { TimeSpan } from '../../src/services/analysis/markers.js';
import type { EdgeBits } from '../../src/services/analysis/stationLogo.js';
import {
  FRAME_BYTES,
  FRAME_W,
  isEdge,
  LogoLearner,
  learnParts,
  packedEdges,
} from '../../src/services/analysis/stationLogo.js';
import { StderrSignals } from '../../src/services/analysis/stderrSignals.js';

/**
 * Checks step by step how the breaks of a finished recording are found. Pictures become edge maps,
 * edges that stay in place become the parts of a logo, and the scores of these parts become a
 * timeline of the logo, whose gaps are the breaks. Without a logo, moments that are both black and
 * silent decide instead. The last test covers the reader that takes times and loudness from the
 * output of ffmpeg. The inputs are synthetic and sit close to the limits, so a changed limit shows
 * up as a failed case.
 */
type Rect = [x: number, y: number, w: number, h: number];

/**
 * Lists the pixel indexes of a rectangle row by row. For [20, 20, 2, 10], i = 3 is row 21 and
 * column 21.
 */
const pixelsOf = ([x, y, w, h]: Rect) =>
  Array.from({ length: w * h }, (_, i) => (y + Math.floor(i / w)) * FRAME_W + x + (i % w));

describe('the edges of a picture', () => {
  const pictureWith = (step: number) => {
    const frame = new Uint8Array(FRAME_BYTES).fill(100);
    for (const pixel of pixelsOf([100, 0, 50, 180])) frame[pixel] = 100 + step;
    // A far stronger step than the tested one, but at the left border, where it must not count.
    for (const pixel of pixelsOf([0, 0, 3, 180])) frame[pixel] = 255;
    return packedEdges(frame);
  };

  test('are steps of at least 18, except at the border', () => {
    const row = 90 * FRAME_W;
    expect(isEdge(pictureWith(18), row + 100)).toBe(true);
    // Not one bit may be set in the whole picture, which also proves that the bright strip at the
    // border is ignored.
    expect(pictureWith(17).every((byte) => byte === 0)).toBe(true);
  });
});

describe('learning a logo', () => {
  /** Each graphic is an edge in this share of 100 pictures. */
  const learn = (...graphics: [Rect, number][]) => {
    const counts = new Uint16Array(FRAME_BYTES);
    for (const [rect, share] of graphics) for (const pixel of pixelsOf(rect)) counts[pixel] = share * 100;
    return learnParts({ frames: 100, counts });
  };

  // The limits behind the cases: 0.63 is nine tenths of 0.7 and stays, 0.61 is less and goes. A
  // strip of 29 by 1 has one pixel too few. The three wide bars are 2 pixels apart and count as
  // one graphic about 200 pixels wide. The two strokes have 20 pixels each, too few alone, but
  // with 3 columns between them they are joined and have 40.
  test.each<[string, [Rect, number][], number[]]>([
    [
      'two graphics that are equally steady',
      [
        [[20, 20, 10, 10], 0.7],
        [[200, 20, 10, 10], 0.63],
      ],
      [0.7, 0.63],
    ],
    [
      'only the steadier one when the other is often away',
      [
        [[20, 20, 10, 10], 0.61],
        [[200, 20, 10, 10], 0.7],
      ],
      [0.7],
    ],
    ['no graphic with fewer than 30 pixels', [[[20, 20, 29, 1], 0.9]], []],
    [
      'no graphic that is too wide',
      [
        [[20, 20, 79, 3], 0.9],
        [[101, 20, 79, 3], 0.9],
        [[182, 20, 40, 3], 0.9],
      ],
      [],
    ],
    ['no line across the picture', [[[20, 20, 80, 5], 0.9]], []],
    [
      'the strokes of one graphic together',
      [
        [[20, 20, 2, 10], 0.9],
        [[25, 20, 2, 10], 0.9],
      ],
      [0.9],
    ],
  ])('finds %s', (_, graphics, stabilities) => {
    expect(learn(...graphics).map(({ stability }) => Math.round(stability * 100) / 100)).toEqual(stabilities);
  });

  test('finds a logo that is only shown in one part of a long recording', () => {
    const learner = new LogoLearner();
    // Packs one bit per pixel, lowest bit first: pixel 10 is bit 2 of byte 1.
    const bits = (rect?: Rect) => {
      const map: EdgeBits = new Uint8Array(FRAME_BYTES / 8);
      for (const pixel of rect ? pixelsOf(rect) : [])
        map[pixel >> 3] = (map[pixel >> 3] ?? 0) | (1 << (pixel & 7));
      return map;
    };
    // A learner that has seen no pictures has no logo to offer.
    expect(new LogoLearner().finish()).toBeNull();
    // The logo is in 600 of 1800 pictures. A third of the whole would be too little, so the
    // learner must not judge by the share in the entire recording.
    for (let i = 0; i < 1800; i += 1) learner.add(bits(i < 600 ? [20, 20, 10, 10] : undefined));
    const mask = learner.finish();
    // The square covers 20 to 29 in both directions. The box adds 2 pixels on each side, and its
    // end is exclusive: 30 + 2 = 32.
    expect(mask?.parts.map(({ box }) => box)).toEqual([{ x0: 18, y0: 18, x1: 32, y1: 32 }]);
    const [part] = mask?.parts ?? [];
    if (!part) throw new Error('no part');
    expect(partPresence(bits([20, 20, 10, 10]), part)).toBe(1);
    expect(partPresence(bits([0, 0, 60, 60]), part)).toBe(0); // clutter lights the background as well
  });
});

describe('the presence of a logo', () => {
  // The first half of the scores is `off`, the second half is `on`, so 60 each make 120.
  const scores = (off: number, on: number, each = 60) =>
    Float32Array.from({ length: each * 2 }, (_, i) => (i < each ? off : on));

  test('needs two distinct groups of at least 60 scores', () => {
    expect(presenceThreshold(scores(0.05, 0.45))).toBeGreaterThan(0.05);
    // The groups are only 0.24 apart, too close to be told from each other, while 0.4 in the line
    // above is enough.
    expect(presenceThreshold(scores(0.05, 0.29))).toBeNull();
    expect(presenceThreshold(scores(0.5, 0.5))).toBeNull();
    // 29 scores each are 58 in all, below the 60 that are needed.
    expect(presenceThreshold(scores(0.05, 0.45, 29))).toBeNull();
  });

  test('follows only the parts that are sometimes away', () => {
    const timeline = logoTimeline([scores(0.4, 0.4), scores(0, 0.4)]);
    // The first part has the same score throughout and says nothing about breaks, so the second
    // decides alone. The indexes serve as times here: the logo is on from 60 to 119, and the run
    // ends half a second after its last sample.
    expect(timeline && runsOf(timeline, [...timeline.keys()], 1)).toEqual([{ start: 60, end: 119.5 }]);
    // If no part is ever away, there is no timeline, rather than one that says the logo is on
    // throughout.
    expect(logoTimeline([scores(0.4, 0.4)])).toBeNull();
  });

  test('is smoothed by a majority, and a tie counts as absent', () => {
    expect(smoothPresence(Uint8Array.from([1, 1, 0, 1, 1]), 1)).toEqual(Uint8Array.from([1, 1, 1, 1, 1]));
    // At the ends the neighbourhood is cut off. The first value sees itself and one neighbour, 1
    // and 0, which is a tie and becomes 0.
    expect(smoothPresence(Uint8Array.from([1, 0, 0]), 1)).toEqual(Uint8Array.from([0, 0, 0]));
  });
});

describe('breaks by logo', () => {
  const DURATION = 1800;
  const find = (
    absent: TimeSpan[],
    others: { black?: TimeSpan[]; scenes?: number[]; durationSec?: null } = {},
  ) => {
    const times = Array.from({ length: DURATION * 2 }, (_, i) => i / 2);
    const isAbsent = (time: number) => absent.some(({ start, end }) => time >= start && time < end);
    const logoOn = Uint8Array.from(times, (time) => (isAbsent(time) ? 0 : 1));
    // The case's own signals come last, so they replace the empty defaults.
    const signals = { times, logoOn, black: [], silence: [], scenes: [], durationSec: DURATION, ...others };
    return logoBreaks(signals)?.map(({ start_sec, end_sec }) => [start_sec, end_sec]);
  };
  // One cut every 2 s, without one at `to`: from 300 to 400 the last cut is at 398.
  const fastCuts = (from: number, to: number) =>
    Array.from({ length: (to - from) / 2 }, (_, i) => from + i * 2);

  // Some cases sit at their limit: 60 s count and 59 s do not, a gap of 10 s is bridged, and 481 s
  // are over 8 minutes. The absence of 11 s is only 6 s before the next one and is still not
  // joined. The break moves to the start of the black moment at 296, but not to the one at 404.
  // With the last fast cut at 398, it ends at 399 and not at 420. The two long absences are 850 of
  // 1800 s together.
  test.each<[string, TimeSpan[], Parameters<typeof find>[1], number[][]]>([
    [
      'a break inside the recording lasts at least a minute',
      [
        { start: 300, end: 360 },
        { start: 600, end: 659 },
      ],
      {},
      [[300, 360]],
    ],
    [
      'a break at the start or end may be cut off',
      [
        { start: 5, end: 30 },
        { start: 1780, end: 1800 },
      ],
      {},
      [
        [0, 30],
        [1780, 1800],
      ],
    ],
    [
      'absences with up to 10 s between them are one break',
      [
        { start: 300, end: 340 },
        { start: 350, end: 390 },
      ],
      {},
      [[300, 390]],
    ],
    [
      'a short absence does not lengthen a break',
      [
        { start: 283, end: 294 },
        { start: 300, end: 400 },
      ],
      {},
      [[300, 400]],
    ],
    ['an absence of over 8 minutes is no break', [{ start: 300, end: 781 }], {}, []],
    [
      'the edges move to black moments that are near',
      [{ start: 300, end: 400 }],
      {
        black: [
          { start: 296, end: 297 },
          { start: 404, end: 404.5 },
        ],
      },
      [[296, 400]],
    ],
    [
      'a slow stretch at the edge belongs to the programme',
      [{ start: 300, end: 420 }],
      { scenes: [...fastCuts(300, 400), 410] },
      [[300, 399]],
    ],
    [
      'breaks that cover almost half of the recording are withdrawn',
      [
        { start: 100, end: 550 },
        { start: 700, end: 1100 },
      ],
      {},
      [],
    ],
  ])('%s', (_, absent, others, markers) => {
    expect(find(absent, others)).toEqual(markers);
  });
});

test('without a logo, a long black and silent moment begins a break and the next one ends it', () => {
  const at = (start: number, length = 0.5) => ({ start, end: start + length });
  // Unless a case says otherwise, the silence lies exactly where the picture is black.
  const find = (black: TimeSpan[], silence = black, duration: number | null = 1800) =>
    computeMarkers(black, silence, duration).map(({ start_sec, end_sec }) => [start_sec, end_sec]);
  // 1.75 s are long enough to begin a break. The moment at 500 is followed by another long one
  // only 30 s later, so the break begins at 530. The end includes the closing moment: 200 + 0.5.
  expect(find([at(100, 1.75), at(200), at(500, 2), at(530, 2), at(600)])).toEqual([
    [100, 200.5],
    [530, 600.5],
  ]);
  expect(find([at(100, 1.7), at(200)])).toEqual([]);
  // The black ends at 102, just where the silence begins. They only touch, so this is no moment
  // that is both.
  expect(find([at(100, 2), at(200)], [at(102, 5), at(200)])).toEqual([]);
  expect(find([at(100, 2), at(300)], undefined, 400)).toEqual([]); // covers half of the recording
  // 200.5 s are too much of 400 s, but when the length is unknown, that rule cannot be applied and
  // the break stays.
  expect(find([at(100, 2), at(300)], undefined, null)).toEqual([[100, 300.5]]);
});

test('reads what the filters of ffmpeg print', () => {
  const signals = new StderrSignals();
  const lines = `
[Parsed_ebur128_14 @ 0x55] Summary:
Integrated loudness:
I:         -70.0 LUFS
[Parsed_metadata_8 @ 0x55] frame:0    pts:0       pts_time:0
[scdet @ 0x55] lavfi.scd.score: 21.312, lavfi.scd.time: 4.5
[blackdetect @ 0x55] black_start:10 black_end:10.5 black_duration:0.5
[blackdetect @ 0x55] black_start:12 black_end:12 black_duration:0
[silencedetect @ 0x55] silence_end: 3 | silence_duration: 3
[silencedetect @ 0x55] silence_start: -0.02
[silencedetect @ 0x55] silence_end: 2.5 | silence_duration: 2.52
[silencedetect @ 0x55] silence_start: 20
[Parsed_metadata_8 @ 0x55] frame:1    pts:45045   pts_time:0.5005
Integrated loudness:
I:         -25.1 LUFS
Threshold: -35.4 LUFS`;
  for (const line of lines.split('\n')) signals.push(line);
  // The black moment without length is dropped, and so is the silence whose start was never seen.
  // A start slightly below 0 becomes 0, and a silence that has not ended is left out. Loudness is
  // printed twice, and the later value replaces the first.
  expect(signals).toMatchObject({
    frameTimes: [0, 0.5005],
    scenes: [4.5],
    black: [{ start: 10, end: 10.5 }],
    silence: [{ start: 0, end: 2.5 }],
    integratedLufs: -25.1,
  });
});
