import { afterEach, expect, test } from 'vitest';
import { buildAudioArgs } from '../../src/services/media/audioArgs.js';

afterEach(() => {
  delete process.env.TREVIK_AUDIO_51;
});

test.each([
  { channels: 6, flag: undefined, args: '-c:a aac -b:a 160k -ar 48000 -ac 2' },
  { channels: 6, flag: 'true', args: '-c:a aac -b:a 160k -ar 48000 -ac 2' },
  { channels: 6, flag: '1', args: '-c:a aac -b:a 384k -ar 48000' },
  { channels: 2, surround: true, args: '-c:a aac -b:a 160k -ar 48000 -ac 2' },
  { channels: null, surround: true, args: '-c:a aac -ar 48000' },
  { channels: null, flag: '1', surround: false, args: '-c:a aac -b:a 160k -ar 48000 -ac 2' },
])('$channels channels, surround $surround, flag $flag', ({ flag, args, ...options }) => {
  if (flag !== undefined) process.env.TREVIK_AUDIO_51 = flag;
  expect(buildAudioArgs({ ...options, stereoBitrate: '160k' }).join(' ')).toBe(args);
});
