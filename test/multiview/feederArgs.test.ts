/*
 * Starts ffmpeg with the arguments from `buildFeederArgs` against small local web servers. One
 * test compares the lengths of picture and sound by counting the raw bytes on two pipes, the other
 * looks only at which addresses ffmpeg requests.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Readable } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { buildFeederArgs } from '../../src/services/multiview/feederArgs.js';
import { AR, AUDIO_QUANTUM, FPS, FRAME_BYTES } from '../../src/services/multiview/tileFormat.js';
import { surroundThenStereo } from '../library/films.js';

async function countBytes(output: unknown): Promise<number> {
  let bytes = 0;
  for await (const chunk of output as Readable) bytes += chunk.length;
  return bytes;
}

test('the sound of a tile stays with its picture when the broadcast changes from surround to stereo', async () => {
  const broadcast = await surroundThenStereo(3);
  // The port is fixed, so each test worker listens on a loopback address of its own.
  const deviceIp = `127.1.${process.env.VITEST_POOL_ID}.3`;
  const device = createServer((_, response) => response.end(broadcast)).listen(5004, deviceIp);
  await once(device, 'listening');
  const args = buildFeederArgs({ channel: '2.1', deviceIp, tuner: null, noAudio: false });
  const { stdio } = spawn('ffmpeg', args, { stdio: ['ignore', 'pipe', 'inherit', 'pipe'] });
  // Both pipes are read at the same time. If one filled up unread, ffmpeg would block and the
  // other would never end.
  const [video, audio] = await Promise.all([countBytes(stdio[1]), countBytes(stdio[3])]);
  device.close();
  // Bytes become seconds here. With 0 digits, `toBeCloseTo` accepts a difference below half a
  // second.
  expect(audio / AUDIO_QUANTUM / AR).toBeCloseTo(video / FRAME_BYTES / FPS, 0);
  expect(video / FRAME_BYTES / FPS).toBeCloseTo(6, 0);
});

test('a tile begins with the second newest segment of a playlist, so that the next ones are still listed when it needs them', async () => {
  const requests: string[] = [];
  const provider = createServer(({ url = '' }, response) => {
    requests.push(url);
    response.end('#EXTM3U\n#EXT-X-TARGETDURATION:4\n#EXTINF:4,\n1.ts\n#EXTINF:4,\n2.ts\n#EXTINF:4,\n3.ts\n');
  }).listen(0, '127.0.0.1');
  await once(provider, 'listening');
  const { port } = provider.address() as AddressInfo;
  const args = buildFeederArgs({ url: `http://127.0.0.1:${port}/live.m3u8`, noAudio: false });
  const feeder = spawn('ffmpeg', args, { stdio: ['ignore', 'ignore', 'inherit', 'ignore'] });
  // Of the three segments, `2.ts` is the second newest. Later requests are ignored, since every
  // address answers with the playlist and nothing can be played.
  await vi.waitFor(() => expect(requests.slice(0, 2)).toEqual(['/live.m3u8', '/2.ts']));
  feeder.kill('SIGKILL');
  provider.close();
});
