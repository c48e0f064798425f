/** Tests the sources of scheduled recordings. */
import { afterEach, expect, test } from 'vitest';
import { resolveStreamUrl } from '../../src/services/recording/streamSource.js';
import { setTveRelayBase } from '../../src/services/tuners/channelSourceMap.js';

const device = { ip: '192.168.1.20', DeviceID: '10A0B0C0' };
// The relay base is module state that outlives a test. Without this reset, the last test would
// still find the base set by the table above it.
afterEach(() => setTveRelayBase(null));

// Each row changes a plain schedule for channel 7.1 and names the resulting URL or error code.
// With the relay base set, `tve:lake-one` becomes the base plus `/lake-one/master.m3u8`, while the
// upper-case `tve:LAKE` is refused.
test.each([
  [{}, 'http://192.168.1.20:5004/auto/v7.1'],
  [{ drm: true }, 'DRM_UNSUPPORTED'],
  [{ sourceType: 'tve', streamUrl: 'tve:lake-one' }, 'http://127.0.0.1:9/tve/s/lake-one/master.m3u8'],
  [{ sourceType: 'tve', streamUrl: 'tve:LAKE' }, 'TVE_UNAVAILABLE'],
  [{ sourceType: 'm3u', streamUrl: 'https://tv.example/1.m3u8' }, 'https://tv.example/1.m3u8'],
  [{ sourceType: 'm3u', streamUrl: '' }, 'NO_STREAM_URL'],
  [{ sourceType: 'm3u', streamUrl: 'concat:a|b' }, 'STREAM_URL_NOT_WEB'],
])('the source of a schedule with %j is %s', (facts, expected) => {
  setTveRelayBase('http://127.0.0.1:9/tve/s');
  const result = resolveStreamUrl({ title: 'News', channelNumber: '7.1', ...facts }, device);
  expect(result.ok ? result.url : result.code).toBe(expected);
});

test('reports a missing tuner or provider relay', () => {
  const schedule = { title: 'News', channelNumber: '7.1' };
  expect(resolveStreamUrl(schedule)).toMatchObject({ code: 'DEVICE_UNREACHABLE' });
  // No device is passed here either, yet the code names the relay: a `tve` source does not depend
  // on a tuner.
  expect(resolveStreamUrl({ ...schedule, sourceType: 'tve', streamUrl: 'tve:lake' })).toMatchObject({
    code: 'TVE_UNAVAILABLE',
  });
});
