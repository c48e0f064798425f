/** Tests the arguments of live streams with the real ffmpeg. */
import { execFile } from 'node:child_process';
import { appendFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { loadProgramme } from '../../household/tuner/programmes.js';
import { crc32Mpeg2 } from '../../src/services/guide/psipParser.js';
import { probeArgs } from '../../src/services/live/probeCache.js';
import { buildLadderArgs, buildSingleArgs } from '../../src/services/live/streamer/encoderArgs.js';
import { readSegmentList } from '../../src/services/live/streamer/playlists.js';
import { cadenceFor } from '../../src/services/live/streamer/segmentCadence.js';
import { readPid, TS_PACKET } from '../../src/services/live/tsGop.js';
import type { HwPipeline } from '../../src/services/media/hwPipeline.js';
import { runMediaProcess } from '../../src/services/media/mediaProcess.js';
import { resolveFfmpegBin, resolveFfprobeBin } from '../../src/services/media/platform.js';
import { canChangeShape, captionsOf, makeCaptionedFilm, shapesOf, widenPicture } from '../library/films.js';

const run = promisify(execFile);
/**
 * Each test worker gets its own loopback address, so that tuner boxes running in parallel do not
 * compete for the same ports.
 */
const ip = `127.1.${process.env.VITEST_POOL_ID}.1`;
const folder = mkdtempSync(join(tmpdir(), 'args-'));
let box: TunerBox;

beforeAll(async () => {
  box = await startTunerBox({ ip });
});
afterAll(async () => {
  await box.close();
  rmSync(folder, { recursive: true, force: true });
});

/** A stand-in for a hardware pipeline, made of filters that work on every computer. */
const chain: HwPipeline = {
  name: 'stand-in',
  encoder: 'libx264',
  keyframeOptions: [],
  // Decoding stays in software, so no device has to be opened.
  decodeArgs: () => [],
  deinterlace: 'yadif',
  scale: (width, height) => `scale=w=${width}:h=${height}`,
};
/**
 * `startNumber` determines the file names: the first segment of a playlist `film.m3u8` is
 * `film7.ts`.
 */
const encode = (channel: string) => ({
  streamUrl: `http://${ip}:5004/auto/v${channel}`,
  webSource: false,
  hw: chain,
  audioFilter: 'anull',
  surround: false,
  startNumber: 7,
});

/** Runs the encoder for this many seconds of media and returns the picture sizes of its output. */
async function produce(args: string[], seconds: number, playlists: string[]): Promise<string[]> {
  const short = ['-t', String(seconds), ...probeArgs('short')];
  // Options before `-i` apply to the input, so `-t` limits how much is read. `toSpliced` returns a
  // copy and leaves the caller's arguments unchanged.
  await run(resolveFfmpegBin(), args.toSpliced(args.indexOf('-i'), 0, ...short));
  const probe = [
    '-v',
    'error',
    '-select_streams',
    'v',
    '-show_entries',
    'stream=width,height',
    '-of',
    'csv=p=0:s=x',
  ];
  return Promise.all(
    playlists.map(async (file) => {
      // Measures the first segment listed. If there is none, the name 'missing' makes ffprobe
      // fail, and the test with it.
      const [first] = (await readSegmentList(file))?.text.match(/^stream.*\.ts$/m) ?? [];
      const { stdout } = await run(resolveFfprobeBin(), [...probe, join(folder, first ?? 'missing')]);
      return stdout.trim().split(/\s/)[0] ?? '';
    }),
  );
}

test('starts a home stream with half-second segments, and does not enlarge a small picture', async () => {
  const playlist = join(folder, 'stream.m3u8');
  // A steady length of 1 s with a warm-up start: the first segments should last half as long, so
  // that playback can begin sooner.
  const cadence = cadenceFor({ steadySec: 1, warmupStart: true, appending: false, ladder: false });
  const args = buildSingleArgs({
    ...{ ...encode('2.2'), quality: '720p', probe: 'long', cadence, windowSec: 600, playlist },
  });
  const [size] = await produce(args, 3, [playlist]);
  // The source is narrower than 1280 pixels, so 720p is a limit here and not a target.
  expect(Number(size?.split('x')[0])).toBeLessThan(1280);
  const lengths = [...((await readSegmentList(playlist))?.text.matchAll(/#EXTINF:([\d.]+)/g) ?? [])];
  // Rounds to tenths of a second, so 0.5 s becomes 5 and small deviations do not matter.
  expect(lengths.slice(0, 4).map((length) => Math.round(Number(length[1]) * 10))).toEqual([5, 5, 5, 5]);
});

test('no rendition of a ladder exceeds its maximum size', async () => {
  const args = buildLadderArgs({
    ...{ ...encode('2.1'), rungs: ['720p', '480p'], listSize: 100, segmentSec: 1 },
    outputPattern: join(folder, 'stream_%v.m3u8'),
  });
  const sizes = await produce(args, 2, [join(folder, 'stream_0.m3u8'), join(folder, 'stream_1.m3u8')]);
  // At 16:9, 480 lines would need 853.3 pixels. The width has to be even and within the limit,
  // hence 852.
  expect(sizes).toEqual(['1280x720', '852x480']);
});

test.runIf(canChangeShape())(
  'the live picture keeps its shape when the broadcast changes from 4:3 to 16:9',
  async () => {
    const streamUrl = await widenPicture(join(folder, 'wide.ts'));
    const playlist = join(folder, 'wide.m3u8');
    const cadence = cadenceFor({ steadySec: 1, warmupStart: false, appending: false, ladder: false });
    const output = { quality: 'auto', probe: 'long', cadence, windowSec: 600, playlist } as const;
    await run(resolveFfmpegBin(), buildSingleArgs({ ...encode('2.2'), streamUrl, hw: null, ...output }));
    appendFileSync(playlist, '#EXT-X-ENDLIST\n'); // without it, ffprobe waits for more
    // The shape of the pixels carries the change. For 704 by 480 pixels, 10:11 gives a 4:3 picture
    // and 40:33 gives 16:9.
    expect(await shapesOf(playlist)).toEqual(['10:11', '40:33']);
  },
);

test('closed captions stay readable when a station sends a film at 24 pictures a second', async () => {
  const [streamUrl, playlist] = [join(folder, 'film.ts'), join(folder, 'film.m3u8')];
  const film = await makeCaptionedFilm(join(folder, '30.ts'));
  // Each picture is shown for three fields or for two, in turns.
  const slower = ['-c', 'copy', '-bsf:v', 'setts=ceil(N*2.5)*1500'];
  // Copies the pictures and their captions and changes just the timestamps. Pictures 0 to 3 get 0,
  // 4500, 7500 and 12000 ticks of 1/90000 s, which is 3750 on average, or 24 pictures a second.
  await run('ffmpeg', ['-v', 'error', '-i', film, ...slower, streamUrl]);
  const cadence = cadenceFor({ steadySec: 2, warmupStart: false, appending: false, ladder: false });
  const output = { quality: 'auto', probe: 'long', cadence, windowSec: 600, playlist } as const;
  await run(resolveFfmpegBin(), buildSingleArgs({ ...encode('2.2'), streamUrl, hw: null, ...output }));
  expect(await captionsOf(join(folder, 'film7.ts'))).toMatch(/\bHELLO *(<|$)/m); // and not "HELLO O"
});

test('a channel with teletext plays', async () => {
  const [streamUrl, playlist] = [join(folder, 'teletext.ts'), join(folder, 'teletext.m3u8')];
  const broadcast = (await loadProgramme('sd')).between(0, 4);
  const pages = '\x56\x0adeu\x10\x88deu\x17\x77'; // subtitles on the pages 888 and 777
  const streams = '\x02\xe1\x00\xf0\x00\x81\xe1\x01\xf0\x00\x06\xe1\x02\xf0\x0c';
  const table = Buffer.from(`\x02\xb0\x28\x00\x01\xc1\x00\x00\xe1\x00\xf0\x00${streams}${pages}`, 'latin1');
  // Walks through the recording packet by packet and overwrites the table wherever it is repeated,
  // or the original would return later in the stream.
  for (let packet = 0; packet < broadcast.length; packet += TS_PACKET) {
    if (readPid(broadcast, packet + 1) !== 0x1000) continue;
    // Skips the packet's four header bytes and the pointer byte before the table.
    table.copy(broadcast, packet + 5);
    // Demuxers discard a table whose checksum is wrong, so it is computed anew and written
    // directly behind the new content.
    broadcast.writeUInt32BE(crc32Mpeg2(table), packet + 5 + table.length);
  }
  writeFileSync(streamUrl, broadcast);
  const cadence = cadenceFor({ steadySec: 1, warmupStart: false, appending: false, ladder: false });
  const output = { quality: '480p', probe: 'long', cadence, windowSec: 600, playlist } as const;
  await run(resolveFfmpegBin(), buildSingleArgs({ ...encode('2.2'), streamUrl, hw: null, ...output }));
  // One listed segment is enough: it shows that the encoder accepted the additional streams and
  // produced output.
  expect((await readSegmentList(playlist))?.text).toMatch(/\.ts$/m);
});

test('every segment has sound after the reception was lost for half a minute', async () => {
  const broadcast = await loadProgramme('sd');
  const received = join(folder, 'received.ts');
  // Leaves out seconds 4 to 34, so the timestamps jump by 30 s in the middle of the file.
  writeFileSync(received, Buffer.concat([broadcast.between(0, 4), broadcast.between(34, 38)]));
  const args = buildLadderArgs({
    ...{ ...encode('2.2'), streamUrl: received, rungs: ['480p'], listSize: 100, segmentSec: 1 },
    outputPattern: join(folder, 'lost_%v.m3u8'),
  });
  await runMediaProcess('ffmpeg', args);
  const names = (await readSegmentList(join(folder, 'lost_0.m3u8')))?.text.match(/^.+\.ts$/gm) ?? [];
  // The input holds only 8 s of material. More than 30 segments of 1 s can come about only if the
  // gap is filled, up to about 4 + 30 + 4 = 38.
  expect(names.length).toBeGreaterThan(30);
  const count = ['-v', 'error', '-select_streams', 'a', '-show_entries', 'packet=size', '-of', 'csv=p=0'];
  names.pop(); // the last segment can be too short for sound
  for (const name of names) {
    const { stdout } = await run(resolveFfprobeBin(), [...count, join(folder, name)]);
    // ffprobe prints a line for each sound packet, so any digit means there is sound. The name is
    // compared as well so that a failure shows which segment was silent.
    expect([name, stdout]).toEqual([name, expect.stringMatching(/\d/)]);
  }
});

test('sound that was missing for twelve seconds comes back in step with the picture', async () => {
  const broadcast = await loadProgramme('sd');
  const [received, played] = [join(folder, 'silent.ts'), join(folder, 'played.ts')];
  const soundPid = 0x101;
  const silent = broadcast.between(4, 16);
  // Turns the sound packets into null packets, which demuxers skip. The picture and its timestamps
  // stay as they were, so only the sound has a gap of 12 s.
  for (let packet = 0; packet < silent.length; packet += TS_PACKET)
    if (readPid(silent, packet + 1) === soundPid) silent.writeUInt16BE(0x1fff, packet + 1);
  writeFileSync(received, Buffer.concat([broadcast.between(0, 4), silent, broadcast.between(16, 20)]));
  const args = buildLadderArgs({
    ...{ ...encode('2.2'), streamUrl: received, rungs: ['480p'], listSize: 100, segmentSec: 1 },
    outputPattern: join(folder, 'silent_%v.m3u8'),
  });
  await runMediaProcess('ffmpeg', args);
  const names = (await readSegmentList(join(folder, 'silent_0.m3u8')))?.text.match(/^.+\.ts$/gm) ?? [];
  // Segments of a transport stream can be joined byte by byte, which makes it possible to measure
  // the whole output as one file.
  writeFileSync(played, Buffer.concat(names.map((name) => readFileSync(join(folder, name)))));
  const lastTime = async (stream: string) => {
    const times = ['-select_streams', stream, '-show_entries', 'packet=pts_time', '-of', 'csv=p=0'];
    const { stdout } = await run(resolveFfprobeBin(), ['-v', 'error', ...times, played]);
    // Takes the maximum, because packets of a picture stream are stored in decoding order and the
    // last one need not have the latest time.
    return Math.max(...[...stdout.matchAll(/[\d.]+/g)].map(Number));
  };
  // If the gap were closed up instead of kept, the sound would end about 12 s before the picture.
  expect(Math.abs((await lastTime('a')) - (await lastTime('v')))).toBeLessThan(1);
});
