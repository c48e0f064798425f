/*
 * Tests the rules of the multiview that need no process: the health of a tile, the speed of the
 * composite, the number of frames that may wait, and the text of the master playlist. Times are
 * passed in as numbers, so limits can be tested exactly and without waiting.
 */
import { expect, test } from 'vitest';
import { rewriteCompositeMaster } from '../../src/services/multiview/masterPlaylist.js';
import type { SlotHealthFacts } from '../../src/services/multiview/slotHealth.js';
import { deriveSlotHealth, HEALTH_THRESHOLDS_M3U } from '../../src/services/multiview/slotHealth.js';
import { progressParser, SpeedMeter } from '../../src/services/multiview/speedMeter.js';
import { nextVideoHold } from '../../src/services/multiview/videoHold.js';

/**
 * A tile in good health. Each case below replaces only the facts that matter to it.
 */
const PLAYING: SlotHealthFacts = {
  ...{ assigned: true, failed: false, failReason: null, feederAlive: true, feederDownMs: 0 },
  ...{ ageMs: 60_000, videoBytes: 5_000_000, audioBytes: 1000, sinceVideoMs: 30, noAudio: false },
};
const UNTUNED = { videoBytes: 0, audioBytes: 0, sinceVideoMs: Infinity };

// Pairs of cases stand on both sides of a limit: a feeder may be down for 8.0 s but not 8.1 s, and
// tuning may take 12.0 s but not 12.1 s. The M3U limits are more patient with the same facts. An
// unassigned tile is idle even if it has failed.
test.each<[string, Partial<SlotHealthFacts>, string | null]>([
  ['ok', {}, null],
  ['idle', { assigned: false, failed: true }, null],
  ['failed', { failed: true }, 'feeder failed'],
  ['starting', { feederAlive: false, feederDownMs: 8000 }, 'feeder restarting'],
  ['stalled', { feederAlive: false, feederDownMs: 8100 }, 'feeder has not restarted for 8.1s'],
  ['starting', { ...UNTUNED, ageMs: 12_000 }, 'tuning (12.0s)'],
  ['starting', { ...UNTUNED, ageMs: 12_100, ...HEALTH_THRESHOLDS_M3U }, 'tuning (12.1s)'],
  [
    'stalled',
    { ...UNTUNED, ageMs: 12_100 },
    'feeder is running but has produced no video 12.1s after start (audio bytes: 0)',
  ],
  ['stalled', { sinceVideoMs: 9000 }, 'video stalled: no bytes for 9.0s (produced 5 MB)'],
  ['ok', { sinceVideoMs: 9000, ...HEALTH_THRESHOLDS_M3U }, null],
  [
    'stalled',
    { audioBytes: 0, ageMs: 13_000 },
    'video is flowing but no audio bytes 13.0s after feeder start',
  ],
  ['ok', { audioBytes: 0, noAudio: true }, null],
])('a tile is "%s" with %j', (state, facts, reason) => {
  expect(deriveSlotHealth({ ...PLAYING, ...facts })).toEqual({ state, reason });
});

/** Notes the same speed and share of dropped frames every 2 s. */
function measure(meter: SpeedMeter, fromSec: number, toSec: number, speed: number, dropRate: number) {
  for (let sec = fromSec; sec <= toSec; sec += 2) {
    // The meter gets totals since second 0, not increases. At speed 0.5, second 10 reports 5 s of
    // output, in microseconds, and a drop rate of 0.5 gives 500 frames kept and 500 dropped.
    meter.record(sec * 1000, sec * speed * 1e6);
    meter.recordFrames(sec * 1000, sec * 100 * (1 - dropRate), sec * 100 * dropRate);
  }
  return meter.read(toSec * 1000);
}

test('the composite is called choppy from 35 s on, and no longer when it has clearly recovered', () => {
  const meter = new SpeedMeter(0);
  expect(measure(meter, 0, 34, 0.5, 0.5)).toEqual({ speed: null, dropRate: null, struggling: false });
  const slow = measure(meter, 36, 40, 0.5, 0.5);
  expect(slow).toEqual({ speed: expect.closeTo(0.5), dropRate: expect.closeTo(0.5), struggling: true });
  // A reset does not clear the verdict: it must still hold before new measurements arrive.
  meter.reset(40_000);
  expect(meter.read(50_000).struggling).toBe(true);
  expect(measure(meter, 42, 80, 0.96, 0).struggling).toBe(true);
  // The limits for entering and leaving the state differ. A drop rate of 0.015 does not end it,
  // 0.01 does, and 0.03 starts it again, so the verdict does not flicker around one value.
  expect(measure(meter, 82, 120, 1, 0.015).struggling).toBe(true);
  expect(measure(meter, 122, 160, 1, 0.01).struggling).toBe(false);
  expect(measure(meter, 162, 200, 1, 0.03).struggling).toBe(true);
  expect(meter.read(221_000).speed).toBe(0); // no progress in the last 20 s
});

test('reads the times from ffmpeg’s progress report, wherever it is cut', () => {
  const times: number[] = [];
  const parse = progressParser((time) => times.push(time));
  // The cuts fall inside a number and inside a key, so `20` and `00` must be joined to 2000. `N/A`
  // gives no time.
  for (const chunk of ['frame=1\nout_time_us=20', '00\r\nout_time_us=N/A\nout_ti', 'me_us=3000\n'])
    parse(chunk);
  expect(times).toEqual([2000, 3000]);
});

test('more frames may wait while some are dropped, and fewer again after calm periods', () => {
  // Feeds each result into the next step. While frames are dropped the hold doubles from 3 to 6
  // and 12, then stops at 15 instead of 24; in calm periods it falls by 3.
  const steps = (from: number, dropped: number) =>
    [1, 2, 3, 4].map(() => (from = nextVideoHold(from, dropped, 30_000)));
  expect(steps(3, 1)).toEqual([6, 12, 15, 15]);
  expect(steps(15, 0)).toEqual([12, 9, 6, 3]);
  expect(nextVideoHold(15, 0, 29_000)).toBe(15);
});

test('players find one video with a sound for each tile in the master playlist', () => {
  const sound = (tile: number) =>
    `#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="group_aud",NAME="audio_${tile + 1}",DEFAULT=YES,URI="stream_slot${tile}.m3u8"`;
  // The captions and the variant with sound only must disappear, and just the first sound may stay
  // the default although both come in as such.
  const served = rewriteCompositeMaster(
    [
      '#EXTM3U',
      sound(0),
      sound(1),
      '#EXT-X-MEDIA:TYPE=CLOSED-CAPTIONS,GROUP-ID="cc",NAME="English"',
      '#EXT-X-STREAM-INF:BANDWIDTH=6740800,CODECS="avc1.640029,mp4a.40.2",AUDIO="group_aud",CLOSED-CAPTIONS="cc"',
      'stream_0.m3u8',
      '#EXT-X-STREAM-INF:BANDWIDTH=140800,CODECS="mp4a.40.2",AUDIO="group_aud"',
      'stream_slot0.m3u8',
      '',
    ].join('\n'),
  );
  expect(served.split('\n')).toEqual([
    '#EXTM3U',
    sound(0).replace('audio_1', 'slot0').replace('YES', 'YES,AUTOSELECT=NO'),
    sound(1).replace('audio_2', 'slot1').replace('YES', 'NO,AUTOSELECT=NO'),
    '#EXT-X-STREAM-INF:BANDWIDTH=6740800,CODECS="avc1.640029,mp4a.40.2",AUDIO="group_aud",CLOSED-CAPTIONS=NONE',
    'stream_0.m3u8',
    '',
  ]);
});
