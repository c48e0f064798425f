/** Tests live streams on a computer whose hardware pipeline decodes MPEG-2 alone. */
import { afterAll, expect, test, vi } from 'vitest';
import { startHousehold } from '../household.js';
import { playable } from './playable.js';

vi.mock('../../src/services/media/hwPipeline.js', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  activeHwPipeline: () => ({
    name: 'stand-in',
    encoder: 'libx264',
    keyframeOptions: ['-forced-idr', '1'],
    decodeArgs: () => ['-c:v', 'mpeg2video'],
    deinterlace: 'yadif',
    scale: (width: number | string, height: number | string) => `scale=${width}:${height}`,
  }),
}));

const home = await startHousehold({ tuners: 2 });
const live = await import('../../src/services/live/streamer.js');
afterAll(() => home.close());

test.each(['2.1', '5.1', '105.1'])('channel %s plays, whatever its codec', async (channel) => {
  await live.startStream(channel, home.box.ip, '480p');
  await playable(channel);
  live.stopStream(channel);
  expect(live.getRecentStartFailure(channel)).toBeNull();
});
