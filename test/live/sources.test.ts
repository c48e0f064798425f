/** Tests the sources of scheduled recordings and the cache of successful starts. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { probeArgs } from '../../src/services/live/probeCache.js';
import { resolveStreamUrl } from '../../src/services/live/streamSource.js';
import { setTveRelayBase } from '../../src/services/tuners/channelSourceMap.js';
import { createFakeShell } from '../../src/shell/fake.js';

const device = { ip: '192.168.1.20', DeviceID: '10A0B0C0' };
// The relay base is state of the module, so it is cleared after each test. Otherwise the test
// without a relay would still find the one set for the table above it.
afterEach(() => setTveRelayBase(null));

test.each([
  [{}, 'http://192.168.1.20:5004/auto/v7.1'],
  [{ drm: true }, 'DRM_UNSUPPORTED'],
  [{ sourceType: 'tve', streamUrl: 'tve:lake-one' }, 'http://127.0.0.1:9/tve/s/lake-one/master.m3u8'],
  [{ sourceType: 'tve', streamUrl: 'tve:LAKE' }, 'TVE_UNAVAILABLE'],
  [{ sourceType: 'm3u', streamUrl: 'https://tv.example/1.m3u8' }, 'https://tv.example/1.m3u8'],
  [{ sourceType: 'm3u', streamUrl: '' }, 'NO_STREAM_URL'],
  [{ sourceType: 'm3u', streamUrl: 'concat:a|b' }, 'STREAM_URL_NOT_WEB'],
])('the source of a schedule with %j is %s', (facts, expected) => {
  // The relay is set for every row, so the refusal of `tve:LAKE` comes from the address itself and
  // not from a missing relay.
  setTveRelayBase('http://127.0.0.1:9/tve/s');
  const result = resolveStreamUrl({ title: 'News', channelNumber: '7.1', ...facts }, device);
  expect(result.ok ? result.url : result.code).toBe(expected);
});

test('reports a missing tuner or provider relay', () => {
  const schedule = { title: 'News', channelNumber: '7.1' };
  expect(resolveStreamUrl(schedule)).toMatchObject({ code: 'DEVICE_UNREACHABLE' });
  expect(resolveStreamUrl({ ...schedule, sourceType: 'tve', streamUrl: 'tve:lake' })).toMatchObject({
    code: 'TVE_UNAVAILABLE',
  });
});

test('remembers successful starts after a restart, even from a partly damaged file', async () => {
  const desktop = createFakeShell();
  const file = join(desktop.lifecycle.userDataDir, 'probe-cache.json');
  // Resetting the modules discards everything held in memory, so the next import knows only what
  // is in the file. The new copy of the shell module has no desktop yet and must get it before the
  // cache is used.
  const restart = async () => {
    vi.resetModules();
    (await import('../../src/shell/index.js')).setShell(desktop);
    return import('../../src/services/live/probeCache.js');
  };
  const first = await restart();
  expect(first.probeKindFor('7.1')).toBe('long');
  // Records 501 channels, with the loop number as the time of the start. After the restart the
  // oldest one, 0.1, is expected to be forgotten, while 1.1 is still known.
  for (let n = 0; n <= 500; n += 1) first.recordProbeSuccess(`${n}.1`, 'long', null, n);
  const second = await restart();
  expect([second.probeKindFor('0.1'), second.probeKindFor('1.1')]).toEqual(['long', 'short']);
  expect(probeArgs('short')).toEqual(['-analyzeduration', '500000', '-probesize', '1000000']);

  const stored = JSON.parse(readFileSync(file, 'utf8'));
  // The two kinds of damage have different results: a width of 0 costs channel 1.1 only its
  // geometry, but a time that is not a number costs channel 2.1 its whole entry.
  stored.channels['1.1'].geometry = { width: 0, height: 480 };
  stored.channels['2.1'] = { resolvedAt: 'yesterday' };
  writeFileSync(file, JSON.stringify(stored));
  const third = await restart();
  expect(third.probeEntry('1.1')).toEqual({ resolvedAt: 1, geometry: null });
  expect(third.probeKindFor('2.1')).toBe('long');
});
