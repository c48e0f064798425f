/*
 * Makes short films with the ffmpeg program that the application itself resolves, and checks what
 * the probe reports about them. Real files let the tests cover the call of ffprobe, the reading of
 * its output and the order of the sound tracks together.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { codecOf, probeMedia, soundTracksOf } from '../../src/services/library/mediaProbe.js';
import { resolveFfmpegBin } from '../../src/services/media/platform.js';

test('returns the container, duration and streams of a film, and rejects for other files and when aborted', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'probe-'));
  // Quotes, spaces and the ampersand would break the probe if this path went through a shell
  // unquoted.
  const film = join(folder, 'Film: "a & b".mkv');
  const sources = ['-f', 'lavfi', '-i', 'testsrc=s=320x180:d=2', '-f', 'lavfi', '-i', 'sine=d=2'];
  execFileSync(resolveFfmpegBin(), ['-v', 'error', ...sources, '-c:v', 'mpeg2video', '-c:a', 'ac3', film]);
  const facts = await probeMedia(film);
  expect(facts).toMatchObject({ container: 'matroska,webm', durationSec: expect.closeTo(2, 0) });
  expect(facts.streams).toMatchObject([
    { type: 'video', codec: 'mpeg2video', width: 320, height: 180 },
    { type: 'audio', codec: 'ac3', channels: 1 },
  ]);
  expect([codecOf(facts, 'audio'), codecOf(facts, 'subtitle')]).toEqual(['ac3', null]);

  writeFileSync(join(folder, 'text.mkv'), 'no film');
  await expect(probeMedia(join(folder, 'text.mkv'))).rejects.toThrow(/^ffprobe exit code=1: .*Invalid data/s);
  await expect(probeMedia(film, AbortSignal.abort())).rejects.toThrow('aborted');
});

test('lists the default sound track of a film first, because browsers play only that one', async () => {
  const film = join(mkdtempSync(join(tmpdir(), 'probe-')), 'two languages.mkv');
  const sources = ['-f', 'lavfi', '-i', 'testsrc=s=320x180:d=1', '-f', 'lavfi', '-i', 'sine=d=1'];
  // Maps the one tone twice, so the film gets two sound tracks, and moves the default flag from
  // a:0 to a:1.
  const tracks = '-map 0 -map 1 -map 1 -disposition:a:0 0 -disposition:a:1 default'.split(' ');
  execFileSync(resolveFfmpegBin(), ['-v', 'error', ...sources, ...tracks, film]);
  const sound = await soundTracksOf(film, await probeMedia(film));
  // The index counts sound tracks only. Counted over all streams, with the video as 0, the result
  // would be [2, 1].
  expect(sound.map(({ index }) => index)).toEqual([1, 0]);
});
