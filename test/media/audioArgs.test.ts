/*
 * Checks the AAC arguments for stereo and surround sound, first as text and then in real ffmpeg
 * runs on generated noise and tones. The runs combine these arguments with the audio filters and
 * examine the output by its channels or its length. The environment variable belongs to the whole
 * process, so it is deleted after each test.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { probeMedia } from '../../src/services/library/mediaProbe.js';
import { buildAudioArgs, FILL_LOST_SOUND, withAacLayout } from '../../src/services/media/audioArgs.js';
import { runMediaProcess } from '../../src/services/media/mediaProcess.js';

afterEach(() => {
  delete process.env.TREVIK_AUDIO_51;
});

// Only the exact value `1` turns surround on, and an explicit `surround` overrides it. An unknown
// channel count with surround gets neither a bitrate nor `-ac`, so the source decides.
test.each([
  { channels: 6, flag: undefined, args: '-c:a aac -b:a 160k -ar 48000 -ac 2' },
  { channels: 6, flag: 'true', args: '-c:a aac -b:a 160k -ar 48000 -ac 2' },
  { channels: 6, flag: '1', args: '-c:a aac -b:a 384k -ar 48000' },
  { channels: 2, surround: true, args: '-c:a aac -b:a 160k -ar 48000 -ac 2' },
  { channels: null, surround: true, args: '-c:a aac -ar 48000' },
  { channels: null, flag: '1', surround: false, args: '-c:a aac -b:a 160k -ar 48000 -ac 2' },
])(
  '$channels channels with surround sound $surround and TREVIK_AUDIO_51 $flag are encoded with $args',
  ({ flag, args, ...options }) => {
    if (flag !== undefined) process.env.TREVIK_AUDIO_51 = flag;
    expect(buildAudioArgs({ ...options, stereoBitrate: '160k' }).join(' ')).toBe(args);
  },
);

test.each([
  ['5.1(side)', 6],
  ['stereo', 2],
])('a player that joins later hears the surround output of a %s source', async (layout, channels) => {
  const folder = mkdtempSync(join(tmpdir(), 'audio-'));
  const { code } = await runMediaProcess('ffmpeg', [
    ...['-f', 'lavfi', '-i', `anoisesrc=d=2,aformat=channel_layouts=${layout}`],
    ...['-af', withAacLayout('anull', true)],
    ...buildAudioArgs({ surround: true, stereoBitrate: '128k' }),
    ...['-f', 'hls', '-hls_time', '1', join(folder, 'stream.m3u8')],
  ]);
  expect(code).toBe(0);
  // Examines the second segment, because a player that joins later never sees the first one.
  expect((await probeMedia(join(folder, 'stream1.ts'))).streams).toMatchObject([{ codec: 'aac', channels }]);
});

test('a time stamp of the sound that a weak signal has damaged adds no silence', async () => {
  // Moves the sound between 1 s and 1.01 s ahead by 30,000 s.
  const damaged = "asetpts='PTS+if(between(T,1,1.01),30000/TB,0)'"; // more than eight hours ahead
  const { output } = await runMediaProcess('ffmpeg', [
    ...['-f', 'lavfi', '-i', 'sine=r=8000:d=2:samples_per_frame=80'],
    ...['-af', `${damaged},${FILL_LOST_SOUND}`, '-f', 's16le', 'pipe:1'],
  ]);
  // Two seconds of 8000 samples with 2 bytes each are 32,000 bytes; filling the false gap would
  // give far more.
  expect(output.length / 8000 / 2).toBeCloseTo(2, 0);
});
