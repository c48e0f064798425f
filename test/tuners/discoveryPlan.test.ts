/** Tests the decisions of a search for tuners without a network. */
import { expect, test } from 'vitest';
import { planDiscovery } from '../../src/services/tuners/discovery/plan.js';
import { sweepCouldNotLook } from '../../src/services/tuners/discovery/search.js';
import type { DiscoveryStatus } from '../../src/services/tuners/discovery.js';
import { nextBlockedSince, nextNoTunerSince, nextRetryDelayMs } from '../../src/services/tuners/discovery.js';

/**
 * These four subnets and 192.168.1 make five private ones in the last row, one more than the plan
 * there accepts. 172.20.0 comes last and is therefore the one that its note reports as skipped.
 */
const docker = ['172.17.0.1', '172.18.0.1', '172.19.0.1', '172.20.0.1'];

/**
 * Each row gives the environment, optionally the known and local addresses, and the part of the
 * plan that matters for its case. Keys that a row leaves out of `plan` are not compared, but a
 * list that is given must match completely and in order.
 */
const plans = [
  {
    name: 'switched off counts more than a configured address',
    env: { discovery: ' Off ', staticIp: '192.168.1.9' },
    plan: { directIps: [], useUdp: false, useCloud: false, sweepSubnets: [] },
  },
  {
    name: 'configured addresses come first, each once, only valid ones',
    env: { staticIp: '192.168.1.9, 192.168.1.300 ,,10.0.0.2' },
    known: ['10.0.0.2', '10.0.0.3'],
    plan: { directIps: ['192.168.1.9', '10.0.0.2', '10.0.0.3'], sweepSubnets: [] },
  },
  {
    name: 'a known address spares the sweep unless it is asked for',
    env: { staticIp: '', sweep: 'on' },
    known: ['10.0.0.2'],
    plan: { directIps: ['10.0.0.2'], sweepSubnets: ['192.168.1'] },
  },
  {
    name: 'given subnets are swept as given',
    env: { staticIp: '', subnets: '10.1.2, 10.1.3' },
    plan: { sweepSubnets: ['10.1.2', '10.1.3'] },
  },
  {
    name: 'only private networks are swept, and not too many',
    env: { staticIp: '' },
    local: ['100.64.0.7', '169.254.3.4', '8.8.4.4', '192.168.1.5', '192.168.1.6', ...docker],
    plan: { sweepSubnets: ['192.168.1', '172.17.0', '172.18.0', '172.19.0'] },
    note: /^5 local subnets found; .* and SKIPPING 172\.20\.0$/,
  },
];
test.each(plans.map((row) => [row.name, row] as const))(
  '%s',
  (_, { env, known = [], local = ['192.168.1.5'], plan, note = /./ }) => {
    const planned = planDiscovery({ env, localIpv4: local, knownDeviceIps: known });
    expect(planned).toMatchObject(plan);
    // Only the last note is compared. Rows without a pattern of their own still require that it
    // exists and is not empty.
    expect(planned.notes.at(-1)).toMatch(note);
  },
);

test('a scan that ends before a probe can time out has not reached the network', () => {
  const sweep = { found: 0, blocked: 0, timeoutMs: 800 };
  expect(sweepCouldNotLook({ ...sweep, elapsedMs: 799 })).toBe(true);
  expect(sweepCouldNotLook({ ...sweep, elapsedMs: 800 })).toBe(false);
  // One blocked probe is enough even after the time limit has passed, while a single tuner found
  // outweighs nine blocked probes and a very short scan.
  expect(sweepCouldNotLook({ ...sweep, elapsedMs: 900, blocked: 1 })).toBe(true);
  expect(sweepCouldNotLook({ ...sweep, elapsedMs: 9, blocked: 9, found: 1 })).toBe(false);
});

test('counts the time without tuners and the time without network separately', () => {
  let noTuner: number | null = null;
  let blocked: number | null = null;
  // The position in the list serves as the time. 'none' at 0 starts the first clock, and 'blocked'
  // at 1 starts the second without touching the first. 'none' at 2 stops the second, 'pending'
  // keeps both as they are, and 'unreported' clears the first.
  const clocks = (['none', 'blocked', 'none', 'pending', 'unreported'] as DiscoveryStatus[]).map(
    (status, at) => {
      noTuner = nextNoTunerSince(noTuner, status, at);
      blocked = nextBlockedSince(blocked, status, at);
      return [noTuner, blocked];
    },
  );
  expect(clocks).toEqual([
    [0, null],
    [0, 1],
    [0, null],
    [0, null],
    [null, null],
  ]);
  // The delay grows from 15 seconds to 5 minutes and then to 15 minutes, where it stays: 5 and 60
  // give the same result.
  expect([0, 4, 5, 60].map(nextRetryDelayMs)).toEqual([15_000, 300_000, 900_000, 900_000]);
});
