/** The rules that follow the commercial breaks of a live stream. */
import { describe, expect, test } from 'vitest';
import type { RecentCuts } from '../../src/services/analysis/liveBreakSignals/detector.js';
import { OnlineBreakDetector } from '../../src/services/analysis/liveBreakSignals/detector.js';
import { LiveLogo, OnlinePresence } from '../../src/services/analysis/liveBreakSignals/logo.js';
import { BreakFollower } from '../../src/services/analysis/liveBreakSignals.js';
import { breaksBody } from '../../src/services/analysis/liveBreaksBody.js';
import {
  LiveTimeline,
  PtsMapper,
  parseMediaPlaylist,
  tsFirstVideoPts,
} from '../../src/services/analysis/liveTimeline.js';
import type { LogoMask } from '../../src/services/analysis/stationLogo.js';
import { EDGE_BITS_BYTES } from '../../src/services/analysis/stationLogo.js';

// Checks on made-up data the steps between a live playlist and the list of breaks that players
// get. Segment numbers and time stamps become seconds on one clock, a logo mask turns pictures
// into on or off, and the detector turns those samples, together with cuts and black moments, into
// states and finished breaks. The last step converts the breaks into seconds before the live edge.
// The scenes of a live break run through the detector in half-second steps, so the expected times
// are multiples of 0.5.
describe('the live clock', () => {
  const segments = (first: number, last: number) =>
    Array.from({ length: last - first + 1 }, (_, i) => ({
      seq: first + i,
      uri: `${first + i}.ts`,
      duration: 2,
    }));

  test('reads the segments of a playlist', () => {
    const text =
      '#EXTM3U\r\n#EXT-X-MEDIA-SEQUENCE:100\n#EXTINF:2.5,\na.ts\nwithout-length.ts\n#EXTINF:2,\nb.ts\n';
    // The entry without a length is skipped and uses up no number, so b.ts gets 101 and not 102.
    expect(parseMediaPlaylist(text)).toEqual([
      { seq: 100, uri: 'a.ts', duration: 2.5 },
      { seq: 101, uri: 'b.ts', duration: 2 },
    ]);
    // The header has to be the very first thing in the text; one line break before it makes the
    // whole answer null.
    expect(parseMediaPlaylist(`\n${text}`)).toBeNull();
  });

  test('continues without a gap when a restarted stream skips numbers', () => {
    const timeline = new LiveTimeline();
    timeline.observe(segments(100, 104));
    timeline.observe(segments(103, 110));
    timeline.observe(segments(200, 205));
    // The overlap of the first two lists counts once: 100 to 110 are 11 segments of 2 s, so 200
    // begins at 22 although 89 numbers are skipped.
    expect(timeline.segmentStart(200)).toBe(22);
    // Segment 104 is no longer in the newest list, so it has no start any more.
    expect(timeline.segmentStart(104)).toBeNull();
    expect(timeline.window()).toEqual({ start: 22, edge: 34 });
    timeline.observe(segments(10, 20)); // numbers never go back
    expect(timeline.window()).toBeNull();
  });

  test('places time stamps by the last segment that fits, also when the counter starts again', () => {
    const mapper = new PtsMapper();
    mapper.add(95_443, 100);
    // Time stamps have 33 bits at 90 kHz and wrap after 95,443.7177 s. From 95,443 to the wrap are
    // 0.7177 s, so 0.5 lies 1.2177 s after the segment's start.
    expect(mapper.map(0.5)).toBeCloseTo(100 + 95_443.7177 - 95_443 + 0.5, 3);
    // A picture slightly before the segment's first time stamp is placed at the segment's start,
    // not before it.
    expect(mapper.map(95_442.97)).toBe(100);
    // Counted across the wrap, this would be almost 32 s after the segment's start, which is too
    // far to belong to it.
    expect(mapper.map(31)).toBeNull();
    mapper.add(1, 200);
    // Both segments could explain this time stamp: the first would give 102.7, the later one gives
    // 201 and wins.
    expect(mapper.map(2)).toBe(201);
  });

  test('finds the first picture of a segment between sound, damaged data and wrapped time stamps', () => {
    // Builds one transport stream packet that starts a PES packet with a time stamp. Sound and
    // picture use the same packet identifier here, so the stream id alone tells them apart.
    const packet = (streamId: number, seconds: number) => {
      const ticks = Math.round(seconds * 90_000);
      const data = Buffer.alloc(188, 0xff);
      data.set([0x47, 0x41, 0, 0x10, 0, 0, 1, streamId, 0, 0, 0x80, 0x80, 5]);
      // The 33 bits are spread over five bytes as 3, 15 and 15 bits, each group followed by a
      // marker bit. The upper groups are divided out first because bit operators keep just 32
      // bits, and 95,443 s are more ticks than that.
      data.writeUInt8(0x21 | (Math.floor(ticks / 2 ** 30) << 1), 13);
      data.writeUInt16BE(((Math.floor(ticks / 2 ** 15) & 0x7fff) << 1) | 1, 14);
      data.writeUInt16BE(((ticks & 0x7fff) << 1) | 1, 16);
      return data;
    };
    const data = Buffer.concat([
      Buffer.from('stray'),
      packet(0xc0, 3),
      packet(0xe0, 1),
      packet(0xe0, 95_443),
    ]);
    // The stray bytes must be skipped to find the first packet. Of the two pictures, 95,443 is the
    // earlier one, because 1 comes 1.7 s later, after the wrap.
    expect(tsFirstVideoPts(data)).toBe(95_443);
    expect(tsFirstVideoPts(packet(0xc0, 3))).toBeNull();
  });
});

describe('the live logo', () => {
  const pixels = Array.from({ length: 40 }, (_, i) => i);
  const mask: LogoMask = {
    ...{ w: 320, h: 180 },
    parts: [{ pixels, background: [100, 101], box: { x0: 0, y0: 0, x1: 40, y1: 1 }, stability: 1 }],
  };
  // The 40 logo pixels fill the first 5 bytes. The background pixels 100 and 101 stay dark, so the
  // logo is either fully there or fully away.
  const picture = (isOn: boolean) => new Uint8Array(EDGE_BITS_BYTES).fill(isOn ? 0xff : 0, 0, 5);

  test.each([
    ['used when half of the first minute shows it', 60, 'cached'],
    ['dropped otherwise', 59, null],
  ])('that the channel had before is %s', (_, shown, source) => {
    const logo = new LiveLogo(mask);
    // 120 pictures, half a second apart, make the minute. The mask has to stay null until the last
    // of them is in, so 60 pictures are exactly half and 59 are too few.
    for (let i = 0; i < 120; i += 1) {
      expect(logo.mask).toBeNull();
      logo.add({ time: i / 2, bits: picture(i < shown) });
    }
    expect(logo.source).toBe(source);
  });

  test('is on screen from half of its usual score on, before the first break', () => {
    const presence = new OnlinePresence(mask);
    const verdicts = Array.from({ length: 21 }, (_, i) => presence.push(picture(i < 20)));
    // The slice begins at the 19th picture, which still gets no verdict; the 20th gets the first
    // one.
    expect(verdicts.slice(18)).toEqual([null, true, false]);
  });

  test('is not missed earlier when a new ffmpeg analyses the same segments again', () => {
    // The second run repeats the times from 0 on. If its cuts were counted again, cuts 5 s apart
    // would look as dense as the 2.5 s at which a break begins after 30 s, and the 45 s without a
    // logo would then be a break.
    const follower = new BreakFollower({ channel: '2.1', cachedMask: mask, onMaskAdopted: () => {} });
    const analyse = (untilSec: number) => {
      for (let time = 0; time < untilSec; time += 0.5) {
        if (time >= 100 && time % 5 === 0) follower.addScene(time); // too slow for commercials
        follower.addFrame(time, picture(time < 100));
      }
    };
    analyse(140);
    analyse(145);
    expect(follower.body({ start: 0, edge: 145 }, true).state).toBe('show');
  });
});

describe('a live break', () => {
  interface Scene {
    /** The times between which the logo is away. */
    absent: [number, number][];
    cutEverySec?: number;
    black?: number[];
  }

  /** Returns the changes of the state with the times of their samples, and the breaks. */
  const follow = ({ absent, cutEverySec, black = [] }: Scene) => {
    const cuts: RecentCuts = { starts: black, ends: black.map((start) => start + 0.5), scenes: [] };
    // The cuts go on after the logo is back, so its return alone has to end the break. Without an
    // interval there are no cuts.
    for (let at = 100; cutEverySec && at < 700; at += cutEverySec) cuts.scenes.push(at);
    const detector = new OnlineBreakDetector(cuts);
    const changes: [string, number | null][] = [];
    const breaks: [number, number][] = [];
    let { state } = detector;
    for (let time = 0; time < 700; time += 0.5) {
      const finished = detector.push(time, !absent.some(([from, to]) => time >= from && time < to));
      if (finished) breaks.push([finished.start, finished.end]);
      // If this older sample with a logo were taken, it would interrupt the absence again and
      // again.
      detector.push(time - 1, true); // out of order
      if (detector.state !== state) changes.push([detector.state, detector.decidedThrough]);
      state = detector.state;
    }
    return { changes, breaks };
  };

  // In the second scene, the logo goes at 100 and the state changes 30 s later, at 130. It returns
  // at 200, but 'show' comes at 210.5, the first sample over 10 s later, since a shorter return
  // may be a trailer. The two absences are counted from 100, gap included, which gives 160. The
  // state is lost at 580.5, the first sample over 480 s after 100. The black moments widen the
  // break: from the start of the first, 98, to the end of the second, 203.5.
  test.each<[string, Scene, ReturnType<typeof follow>]>([
    [
      'begins after 20 s with fast cuts and a black moment, which is its start',
      { absent: [[100, 200]], cutEverySec: 2.5, black: [98, 203] },
      {
        changes: [
          ['break', 120],
          ['show', 210.5],
        ],
        breaks: [[98, 203.5]],
      },
    ],
    [
      'begins after 30 s with fast cuts alone',
      { absent: [[100, 200]], cutEverySec: 2.5 },
      {
        changes: [
          ['break', 130],
          ['show', 210.5],
        ],
        breaks: [[100, 200]],
      },
    ],
    [
      'begins after a minute without cuts; two absences with a trailer in between are one',
      {
        absent: [
          [100, 115],
          [120, 200],
        ],
      },
      {
        changes: [
          ['break', 160],
          ['show', 210.5],
        ],
        breaks: [[100, 200]],
      },
    ],
    [
      'does not begin when the logo is away for 10 s',
      { absent: [[100, 110]], cutEverySec: 1 },
      { changes: [], breaks: [] },
    ],
    [
      'is not reported when it was shorter than 45 s',
      { absent: [[100, 140]], cutEverySec: 2.5 },
      {
        changes: [
          ['break', 130],
          ['show', 150.5],
        ],
        breaks: [],
      },
    ],
    [
      'that lasts over 8 minutes means that the station has another logo',
      { absent: [[100, 600]] },
      {
        changes: [
          ['break', 160],
          ['lost', 580.5],
          ['show', 610.5],
        ],
        breaks: [],
      },
    ],
  ])('%s', (_, scene, result) => {
    expect(follow(scene)).toEqual(result);
  });

  test('is reported in seconds before the newest picture, as far back as viewers can go', () => {
    const breaks = [
      { start: 300, end: 350 },
      { start: 350, end: 450 },
      { start: 990, end: 1005 },
      { start: 1001, end: 1002 },
      { start: 900.04, end: null },
    ];
    const facts = { channel: '4.1', state: 'break', logo: true } as const;
    // The window reaches from 400 to 1000. The break that ends at 350 and the one that begins at
    // 1001 lie outside and are left out. The second is cut to 400, hence 600 s ago, and the third
    // is cut to the edge, hence 0. The running break keeps null as its end, and 99.96 is rounded
    // to 100.
    expect(breaksBody({ ...facts, breaks, window: { start: 400, edge: 1000 } })).toEqual({
      ...{ v: 1, ...facts, windowSec: 600 },
      breaks: [
        { startAgoSec: 600, endAgoSec: 550 },
        { startAgoSec: 10, endAgoSec: 0 },
        { startAgoSec: 100, endAgoSec: null },
      ],
    });
  });
});
