/** Intros and credits: the rules, and real files from the library to the backend. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { createRandom } from '../../household/random.js';
import {
  decodeHashes,
  encodeHashes,
  Fingerprinter,
  matchRuns,
  SEC_PER_FRAME,
} from '../../src/services/analysis/fingerprint.js';
import type { EpisodeFingerprints } from '../../src/services/analysis/segmentDecision.js';
import { decideSegments } from '../../src/services/analysis/segmentDecision.js';
import { windowsFor } from '../../src/services/analysis/segmentDetector/fingerprints.js';
import { pickSiblings } from '../../src/services/analysis/segmentDetector/siblings.js';
import { startLibraryHousehold } from '../library/libraryHousehold.js';
import './recordings.js'; // lets the analyses run at the usual priority

/** Returns words that no other sound has. The same sound has the same words. */
function wordsOf(sound: number, count: number): Uint32Array {
  // The sound's number is the seed, so a shorter request gives the beginning of the same words.
  const random = createRandom(sound);
  return Uint32Array.from({ length: count }, () => random() * 2 ** 32);
}

function fingerprint(samples: Int16Array): Uint32Array {
  const fingerprinter = new Fingerprinter();
  fingerprinter.push(samples);
  return fingerprinter.words();
}

const joined = (...parts: Uint32Array[]) => Uint32Array.from(parts.flatMap((part) => [...part]));

describe('fingerprints', () => {
  // The stretches below are cut from these 400 words, so the positions in them are known
  // beforehand.
  const common = wordsOf(1, 400);

  test.each<[string, Uint32Array, number[][]]>([
    ['of 86 words', joined(wordsOf(2, 50), common.subarray(100, 176)), [[96, 176]]],
    [
      'with 10 s in between',
      joined(common.subarray(0, 150), wordsOf(3, 110), common.subarray(260)),
      [
        [0, 153],
        [257, 400],
      ],
    ],
    [
      'with a short disturbance',
      joined(common.subarray(0, 150), wordsOf(3, 20), common.subarray(170)),
      [[0, 400]],
    ],
  ])('find a common stretch %s', async (_, other, runs) => {
    // The positions are those in `common`. A run may begin or end a few words off, because
    // neighbouring words can fit by chance; hence the tolerance below 8 words.
    const found = (await matchRuns(common, other, 76)).map(({ aStart, aEnd }) => [aStart, aEnd]);
    // Checked first, because the comparison below goes through the expected runs and would not
    // notice additional ones.
    expect(found).toHaveLength(runs.length);
    for (const [i, run] of runs.entries())
      for (const [k, end] of run.entries()) expect(Math.abs((found[i]?.[k] ?? 0) - end)).toBeLessThan(8);
  });

  test('have nothing in common for less than 8 s, or in silence', async () => {
    // 86 words are the shortest stretch that counts when no minimum is given; 85 are one too few.
    expect(await matchRuns(common, common.subarray(0, 86))).toHaveLength(1);
    expect(await matchRuns(common, common.subarray(0, 85))).toEqual([]);
    const silence = fingerprint(new Int16Array(100_000));
    expect(new Set(silence)).toEqual(new Set([0]));
    // Silence gives words that are all 0 and thus equal everywhere. Without a rule of its own, two
    // quiet passages would look like a common tune.
    expect(await matchRuns(silence, silence)).toEqual([]);
    // The first word needs 2560 samples; with one less there is none.
    expect([2559, 2560].map((samples) => fingerprint(new Int16Array(samples)).length)).toEqual([0, 1]);
  });

  test('are stored as text', () => {
    expect(decodeHashes(encodeHashes(common))).toEqual(common);
    // Pins the stored form: four bytes for each word, the lowest first, as Base64.
    expect(encodeHashes(Uint32Array.from([1]))).toBe('AQAAAA==');
  });
});

describe('the decision', () => {
  // These numbers are seeds for `wordsOf`. The sounds that belong to a single episode use 1000 and
  // 2000 plus its id, so they never coincide with a common sound.
  const TUNE = 1;
  const JINGLE = 2;
  const SPOT = 3;
  const CLOSING = 4;

  /** `head` and `tail` name common sounds with the second at which each begins. The tail begins at 1000 s. */
  const episode = (
    id: number,
    head: [sound: number, at: number, seconds: number][],
    tail: [sound: number, at: number, seconds: number][] = [],
    commercials: EpisodeFingerprints['commercials'] = [],
  ): EpisodeFingerprints => {
    // Starts with 400 s that no other episode has and writes the common sounds over them. Two
    // episodes with the same id get the same background, which makes them copies.
    const mix = (sounds: typeof head, own: number) => {
      const hashes = wordsOf(own, Math.round(400 / SEC_PER_FRAME));
      for (const [sound, at, seconds] of sounds)
        hashes.set(wordsOf(sound, Math.round(seconds / SEC_PER_FRAME)), Math.round(at / SEC_PER_FRAME));
      return hashes;
    };
    return {
      ...{ id: String(id), durationSec: 1400, commercials },
      head: { startSec: 0, hashes: mix(head, 1000 + id) },
      tail: { startSec: 1000, hashes: mix(tail, 2000 + id) },
    };
  };
  // The first episode is the one to decide about, and the others are compared with it. The answer
  // holds the intro, the credits and the number of others that support the intro, or null if there
  // was nothing to compare.
  const decide = async (...[target, ...siblings]: EpisodeFingerprints[]) => {
    const verdict = target && (await decideSegments(target, siblings));
    const seconds = (span?: { start: number; end: number } | null) =>
      span ? [Math.round(span.start), Math.round(span.end)] : null;
    return verdict ? [seconds(verdict.intro), seconds(verdict.credits), verdict.introSupport] : null;
  };

  test('prefers a title tune to the jingle before the programme, even if fewer episodes have it', async () => {
    const all = [1, 2, 3].map((id) =>
      episode(id, [
        [JINGLE, 12, 10],
        [TUNE, 40 + id, 20],
      ]),
    );
    // The jingle is in all four episodes, the tune in three. For the first episode the tune is at
    // 40 + 1, and two others share it, hence a support of 2.
    expect(await decide(...all, episode(4, [[JINGLE, 12, 10]]))).toEqual([[41, 61], null, 2]);
    // With no tune to prefer, the jingle itself is taken as the intro.
    expect(await decide(...[1, 2].map((id) => episode(id, [[JINGLE, 12, 10]])))).toEqual([[12, 22], null, 1]);
  });

  test('finds an intro only when two of three other episodes have it, and ignores repeated commercials', async () => {
    // Just the episodes 1 and 2 have the tune, so one of the three others supports it, which is
    // not enough.
    const [first, ...others] = [1, 2, 3, 4].map((id) => episode(id, id < 3 ? [[TUNE, 40, 20]] : []));
    if (!first) throw new Error('no episode');
    expect(await decide(first, ...others)).toEqual([null, null, 0]);
    // The common sound from 100 to 130 lies within this break. With a single other episode, one
    // match would otherwise be enough for an intro.
    const spots = [{ start: 95, end: 130 }];
    expect(await decide(episode(1, [[SPOT, 100, 30]], [], spots), episode(2, [[SPOT, 200, 30]]))).toEqual([
      null,
      null,
      0,
    ]);
  });

  test('ends the credits where the next episode begins', async () => {
    const opening: [number, number, number] = [TUNE, 40, 20];
    const [one, two] = [1, 2].map((id) =>
      episode(
        id,
        [opening],
        [
          [CLOSING, 200 + id, 25],
          [TUNE, 230, 20],
        ],
      ),
    );
    if (!one || !two) throw new Error('no episode');
    // The closing music begins at 1201 and would end at 1226, but the credits go on to 1230, where
    // the title tune of the next episode starts.
    expect(await decide(one, two)).toEqual([[40, 60], [1201, 1230], 1]);
    // without closing music, the 15 seconds before the next episode
    expect(await decide(episode(1, [opening], [[TUNE, 230, 20]]), episode(2, [opening]))).toEqual([
      [40, 60],
      [1215, 1230],
      1,
    ]);
  });

  test('does not take the closing music of a short episode for its intro', async () => {
    const short = (id: number) => {
      const { head, ...rest } = episode(id, [
        [TUNE, 10, 15],
        [CLOSING, 300 + id, 25],
      ]);
      // In a file of 400 s the head covers everything and the tail repeats its last 120 s. The
      // closing music is therefore common to the heads as well, and must still be reported as
      // credits.
      return {
        ...rest,
        durationSec: 400,
        head,
        tail: { startSec: 280, hashes: head.hashes.subarray(Math.round(280 / SEC_PER_FRAME)) },
      };
    };
    expect(await decide(short(1), short(2))).toEqual([[10, 25], [301, 326], 1]);
  });

  test('does not compare copies of the same programme', async () => {
    const copy = { ...episode(1, []), id: 'copy' };
    // Once the copy is left out, nothing remains to compare with, so there is no verdict at all,
    // which differs from a verdict without an intro.
    expect(await decide(episode(1, []), copy)).toBeNull();
    // The copy does not count among the others either: the support is 1, from episode 2.
    expect(await decide(episode(1, [[TUNE, 40, 20]]), copy, episode(2, [[TUNE, 40, 20]]))).toEqual([
      [40, 60],
      null,
      1,
    ]);
  });
});

test('compares with the nearest episodes, but not with another copy', () => {
  // The day is counted from the target's, and rows without one have no date.
  const row = (id: string, season?: number, episode?: number, day?: number) => ({
    ...{ id, season, episode },
    added_at: day === undefined ? undefined : `2026-01-${10 + day}T00:00:00Z`,
  });
  const target = row('target', 1, 5, 0);
  const others = [
    row('undated'),
    row('dated', undefined, undefined, 3),
    row('s2', 2, 5, 1),
    row('far', 1, 9),
    row('copy', 1, 5),
    row('near', 1, 4),
  ];
  // The same season comes first, by distance: episode 4 is one away, episode 9 is four away. The
  // rest follow by date, one day before three. The target itself, the copy with the same season
  // and episode, and the row with neither number nor date are left out.
  expect(pickSiblings(target, [target, ...others]).map(({ id }) => id)).toEqual([
    'near',
    'far',
    's2',
    'dated',
  ]);
});

// The tail is the last 30 % of the file, but at most 600 s: 1080 s would be 30 % of 3600. The head
// is at most 900 s. Up to 1350 s it takes as much as that allows, so 840 s are covered completely;
// above, it is also limited to 40 %, which makes 540.4 s of 1351.
test.each([
  [840, [0, 840], [588, 252]],
  [1350, [0, 900], [945, 405]],
  [1351, [0, 540.4], [945.7, 405.3]],
  [3600, [0, 900], [3000, 600]],
])('in a file of %i s, the head has the start and length %j, and the tail %j', (duration, head, tail) => {
  const rounded = windowsFor(duration).map((span) => span.map((value) => Math.round(value * 10) / 10));
  expect(rounded).toEqual([head, tail]);
});

const RATE = 8000;

/** Writes a file with this sound: each part is a melody of its own, of so many seconds. */
async function writeSound(
  path: string,
  parts: [melody: number, seconds: number][],
  options: string,
): Promise<void> {
  // The samples go in as raw 16-bit mono through the standard input, so the rate has to be given
  // to ffmpeg as an option.
  const ffmpeg = spawn(
    'ffmpeg',
    ['-v', 'error', '-f', 's16le', '-ar', `${RATE}`, '-ac', '1', '-i', '-', ...options.split(' '), path],
    { stdio: ['pipe', 'inherit', 'inherit'] },
  );
  for (const [melody, seconds] of parts) {
    // The melody is the seed, so the same number gives the same notes in each file. That is what
    // makes an intro common to the episodes.
    const random = createRandom(melody);
    const samples = new Int16Array(seconds * RATE);
    // Each quarter of a second is a chord of five tones between 300 and 2000 Hz. Five times 2500
    // is 12,500 at most, well within 16 bits.
    for (let at = 0; at < samples.length; at += RATE / 4) {
      const notes = Array.from({ length: 5 }, () => 300 + random() * 1700);
      for (let i = 0; i < RATE / 4; i += 1)
        samples[at + i] = notes.reduce((sum, hz) => sum + 2500 * Math.sin((2 * Math.PI * hz * i) / RATE), 0);
    }
    ffmpeg.stdin.write(Buffer.from(samples.buffer));
  }
  // Closing the input tells ffmpeg that the sound is complete; without it, the wait for its end
  // would not finish.
  ffmpeg.stdin.end();
  const [code] = await once(ffmpeg, 'close');
  expect(code).toBe(0);
}

test('reports the intro and credits of every episode once, in any codec and volume, and none for a film that is there twice', async () => {
  const home = await startLibraryHousehold();
  const folder = await home.addFolder('Series');
  const { items } = home.backend.libraryItems;
  const add = (id: string, source_path: string, fields: object) =>
    items.push({ id, source_path, duration_seconds: 200, skip_markers: [], ...fields });
  // The third episode has another codec and half the volume, and its tunes must still match those
  // of the others.
  const codecs = ['-c:a aac -b:a 96k', '-c:a aac -b:a 96k', '-c:a ac3 -b:a 128k -af volume=0.5'];
  await Promise.all(
    codecs.map(async (codec, n) => {
      const path = join(folder, `episode-${n}.mkv`);
      // The own parts differ in length so that the intro moves with n: it begins at 30 + n. The
      // third part is shorter by the same n, so the credits begin at 30 + 20 + 120 = 170 in each
      // episode, and the file lasts 200 s.
      await writeSound(
        path,
        [
          [100 + n, 30 + n],
          [1, 20],
          [200 + n, 120 - n],
          [2, 20],
          [300 + n, 10],
        ],
        codec,
      );
      add(`episode-${n}`, path, { program_title: 'The Series', season: 1, episode: n });
    }),
  );
  await writeSound(join(folder, 'film.mkv'), [[400, 200]], '-c:a aac');
  // Both entries point to the same file, so they match from start to end, and this must not be
  // reported as an intro or credits.
  for (const id of ['film-1', 'film-2'])
    add(id, join(folder, 'film.mkv'), { program_title: 'The Film', is_recording: true });

  const { sweepSegments } = await import('../../src/services/analysis/segmentDetector.js');
  await sweepSegments();
  for (const n of [0, 1, 2]) {
    const markers = items.find(({ id }) => id === `episode-${n}`)?.segment_markers;
    // A precision of -0.3 allows a difference of about 1 s, because the limit is half of 10 to the
    // power of 0.3.
    const near = (seconds: number) => expect.closeTo(seconds, -0.3);
    expect(markers).toEqual([
      { start_sec: near(30 + n), end_sec: near(50 + n), kind: 'intro' },
      { start_sec: near(170), end_sec: near(190), kind: 'credits' },
    ]);
  }
  const reports = () => home.backend.received('POST /api/library/items/:id/segment-markers').length;
  // One report for each episode and none for the two films.
  expect(reports()).toBe(3);
  await sweepSegments();
  // The second sweep must find the episodes done and send nothing again.
  expect(reports()).toBe(3);
  await home.close();
});
