/** Tests the cache of successful starts. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { probeArgs } from '../../src/services/live/probeCache.js';
import { createFakeShell } from '../../src/shell/fake.js';

test('remembers successful starts after a restart, even from a partly damaged file', async () => {
  const desktop = createFakeShell();
  const file = join(desktop.lifecycle.userDataDir, 'probe-cache.json');
  const restart = async () => {
    vi.resetModules();
    (await import('../../src/shell/index.js')).setShell(desktop);
    return import('../../src/services/live/probeCache.js');
  };
  const first = await restart();
  expect(first.probeKindFor('7.1')).toBe('long');
  for (let n = 0; n <= 500; n += 1) first.recordProbeSuccess(`${n}.1`, 'long', null, n);
  const second = await restart();
  expect([second.probeKindFor('0.1'), second.probeKindFor('1.1')]).toEqual(['long', 'short']);
  expect(probeArgs('short')).toEqual(['-analyzeduration', '500000', '-probesize', '1000000']);

  const stored = JSON.parse(readFileSync(file, 'utf8'));
  stored.channels['1.1'].geometry = { width: 0, height: 480 };
  stored.channels['2.1'] = { resolvedAt: 'yesterday' };
  writeFileSync(file, JSON.stringify(stored));
  const third = await restart();
  expect(third.probeEntry('1.1')).toEqual({ resolvedAt: 1, geometry: null });
  expect(third.probeKindFor('2.1')).toBe('long');
});
