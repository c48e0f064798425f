/*
 * Checks which tuner indexes of a device count as capable of ATSC 3.0, and how many the cached
 * devices offer. Each row sets up the device and lineup caches, then compares the resolved tuners,
 * the count and the tuners that are really known.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  getAtsc3TunerCount,
  knownAtsc3Tuners,
  resolveAtsc3Capability,
} from '../../src/services/tuners/atsc3.js';
import { setCachedDevices, setCachedLineup } from '../../src/services/tuners/deviceCache.js';

const hevc = [{ GuideNumber: '105.1', VideoCodec: 'HEVC' }];
mkdirSync(join(homedir(), '.trevik'), { recursive: true });
// Measurements are stored under device id and firmware version. The string and the negative number
// are there to be dropped, which leaves `[0, 3]`.
writeFileSync(
  join(homedir(), '.trevik', 'atsc3-capability.json'),
  JSON.stringify({ 'MEASURED/2': { capableTuners: [0, '1', -2, 3] } }),
);

/**
 * `known` defaults to `all`. Rows with an empty `known` get an assumption instead: every tuner up
 * to `TunerCount`, or the first two without a count.
 */
const devices = [
  { what: 'measured', device: { DeviceID: 'MEASURED', FirmwareVersion: '2', TunerCount: 4 }, all: [0, 3] },
  {
    what: 'measured under another firmware',
    device: { DeviceID: 'MEASURED', FirmwareVersion: '3', TunerCount: 1 },
    all: [0],
    known: [],
  },
  { what: 'of a known model', device: { DeviceID: 'A', ModelNumber: 'HDFX-4K', TunerCount: 4 }, all: [0, 1] },
  { what: 'unknown', device: { DeviceID: 'B', TunerCount: 4 }, all: [0, 1, 2, 3], known: [] },
  { what: 'unknown, without a tuner count', device: { DeviceID: 'C' }, all: [0, 1], known: [] },
];
test.each(devices.map((row) => [row.what, row] as const))(
  'finds the ATSC 3.0 tuners of a device that is %s',
  (_, { device, all, known = all }) => {
    const tuner = { ip: '10.0.0.2', ...device };
    setCachedDevices([tuner, { ip: '10.0.0.3', DeviceID: 'never tuned', TunerCount: 4 }]);
    setCachedLineup(hevc);
    expect(resolveAtsc3Capability(tuner)).toEqual(all);
    // The second cached device has four tuners, yet must not raise the count.
    expect(getAtsc3TunerCount()).toBe(all.length);
    expect(knownAtsc3Tuners(tuner)).toEqual(known); // empty when nothing is known
    // Without an HEVC channel in the lineup no tuner counts, not even a measured one.
    setCachedLineup([]);
    expect([getAtsc3TunerCount(), resolveAtsc3Capability(tuner)]).toEqual([0, []]);
  },
);
