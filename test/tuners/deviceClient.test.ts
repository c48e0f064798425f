/** Tests what the agent reads from a known tuner device, also when the device is unusual, slow or gone. */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { promisify } from 'node:util';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { setCachedDevices, setCachedLineup } from '../../src/services/tuners/deviceCache.js';
import * as client from '../../src/services/tuners/deviceClient.js';
import { readDevice, readLineup, statusItem } from '../../src/services/tuners/devicePages.js';
import { planTune, readTunerOccupancy, recentTunerOccupancy } from '../../src/services/tuners/tunerChoice.js';
import { parseTunerPage } from '../../src/services/tuners/tunerPage.js';
import { TunerUse } from '../../src/services/tuners/tunerUse.js';

const home = `127.1.${process.env.VITEST_POOL_ID}`;
/**
 * The box's address within this worker's own loopback range; other numbers in that range serve
 * further devices, or silent ones where nothing listens.
 */
const ip = `${home}.10`;
let box: TunerBox;

beforeAll(async () => {
  box = await startTunerBox({ ip, tunerCount: 3 });
});
afterAll(() => box.close());

/** Makes the box known to the agent, followed by devices at addresses where nothing answers. */
async function know(...silent: string[]) {
  const device = await readDevice(ip, 4000);
  // Silent devices are copies of the real one. Their address doubles as DeviceID, so they count as
  // different devices, but they keep its TunerCount.
  setCachedDevices([device, ...silent.map((at) => ({ ...device, ip: at, DeviceID: at }))]);
  setCachedLineup(await readLineup(ip));
  return device;
}

/**
 * All tests share one box and its log, so a test that expects new requests compares with a count
 * taken before.
 */
const pageReads = (path: string) => box.log.filter((event) => event.path === path).length;
const channelsSeen = () =>
  client.fetchDeviceStatusFacts().then(([facts]) => facts?.tuners.map((tuner) => tuner.channel));

beforeEach(async () => {
  // The box outlives each test, so faults left by the previous one are cleared before the caches
  // are filled again.
  Object.assign(box.faults, { answerDelayMs: 0, missingPages: [] });
  await know();
});

test('a busy tuner appears in the status and the signals, and the next request gets another tuner', async () => {
  const release = box.occupy(1, '7.1');
  try {
    await vi.waitFor(async () => expect(await channelsSeen()).toEqual([null, '7.1', null]));
    // The status page says nothing about the purpose of a stream. This entry for the same channel
    // is what lets the signals below say isRecording.
    new TunerUse({ purpose: 'recording', channel: '7.1', label: 'recording' });
    expect(await client.getTunerSignals()).toMatchObject([
      { hdhomerunId: box.deviceId, tunerIndex: 1, channelVct: '7.1', channelName: 'HILL', isRecording: true },
    ]);
    expect(await readTunerOccupancy(ip)).toEqual(new Set([1]));
    // This call does not wait for the device: it answers from the read just above, which is less
    // than 60 seconds old.
    expect(recentTunerOccupancy(ip, 60_000)).toEqual(new Set([1]));
    expect(planTune({ ip, needsAtsc3: false, deviceBusy: new Set([0, 1]) })).toMatchObject({ index: 2 });
    const [facts] = await client.fetchDeviceStatusFactsWithTunerPages();
    expect(facts?.tuners[1]).toMatchObject({ idle: false, modulation: '8vsb', programNumber: 1 });
    expect(facts?.tuners[0]).toMatchObject({ idle: true, modulation: null, programNumber: null });
    // The status page already shows that tuner 0 is idle, so its own page must not be requested.
    expect(pageReads('/tuners.html?page=tuner0')).toBe(0);
  } finally {
    release();
  }
});

test('concurrent callers share a status read, and a fresh one starts a new read', async () => {
  box.faults.answerDelayMs = 200;
  const before = pageReads('/status.json');
  const first = client.fetchDeviceStatusFacts();
  // Getting the very same promise proves that the second caller joined the read under way.
  expect(client.fetchDeviceStatusFacts()).toBe(first);
  // The first request must reach the box before the delay grows. Otherwise it could be as slow as
  // the fresh one, which has to outlast it for the check after `await first`.
  await vi.waitFor(() => expect(pageReads('/status.json')).toBe(before + 1));
  box.faults.answerDelayMs = 600;
  const fresh = client.fetchDeviceStatusFacts({ fresh: true });
  expect(fresh).not.toBe(first);
  await first;
  expect(client.fetchDeviceStatusFacts()).toBe(fresh); // the older read has not removed the newer one
  // A read limited to one device must not join the shared read of all devices, though here it
  // covers the same box.
  expect(client.fetchDeviceStatusFacts({ hdhomerunId: box.deviceId })).not.toBe(fresh);
  await fresh;
});

test('a device without a status page counts as reachable, one that refuses connections does not', async () => {
  const silent = `${home}.99`;
  await know(silent);
  // The silent device still contributes the three tuners of its cached description, so 3 + 3.
  expect(await client.getTunerStatuses()).toHaveLength(6);
  expect(client.getLastDeviceReachability()).toBe('reachable');
  const [there, gone] = await client.fetchDeviceStatusFacts();
  expect(there?.error).toBeUndefined();
  expect(gone).toMatchObject({ ip: silent, tuners: [], error: expect.stringContaining('ECONNREFUSED') });
  expect(await client.fetchDeviceStatusFacts({ hdhomerunId: box.deviceId })).toHaveLength(1);
  expect(client.getPrimarySilentSince()).toBeNull();
  // The first device in the list is the primary one. Reversing the list puts the silent device
  // there, so its silence gets a start time, while the box that answers keeps the overall state
  // reachable.
  setCachedDevices([...client.getCachedDevices()].reverse());
  await client.getTunerStatuses();
  expect(client.getLastDeviceReachability()).toBe('reachable');
  expect(client.getPrimarySilentSince()).toEqual(expect.any(Number));

  await know();
  // An error answer for the status page still proves that the device is there, so its tuners are
  // listed without details.
  box.faults.missingPages = ['/status.json'];
  expect(await client.getTunerStatuses()).toEqual(
    [0, 1, 2].map((tunerIndex) => ({ tunerIndex, recording: false })),
  );
  expect(client.getLastDeviceReachability()).toBe('reachable');
  // Now the only known device is at the address where nothing answers.
  setCachedDevices(client.getCachedDevices().map((device) => ({ ...device, ip: silent })));
  await client.getTunerStatuses();
  const since = client.getDeviceUnreachableSince();
  expect([client.getLastDeviceReachability(), since]).toEqual(['unreachable', expect.any(Number)]);
  // The start of the outage stays put while the state is unreachable or unknown; the time passed
  // in, 5 ms ahead, must not replace it.
  expect(client.nextUnreachableSince(since, 'unknown', Date.now() + 5)).toBe(since);
  expect(client.nextUnreachableSince(since, 'unreachable', Date.now() + 5)).toBe(since);
});

test.each([
  ['as text', '3'],
  ['not at all', undefined],
])('knows all tuners of a device that reports their number %s', async (_, TunerCount) => {
  const older = await startTunerBox({ ip: `${home}.12`, tunerCount: 3, description: { TunerCount } });
  expect(await readDevice(older.ip, 4000)).toMatchObject({ TunerCount: 3 });
  await older.close();
});

test('reads the new DeviceAuth from the primary device', async () => {
  await know(`${home}.99`);
  // Changed after the cache was filled, so the new value can only come from another read of the
  // device.
  box.deviceAuth = 'household-auth-2';
  expect(await client.refreshPrimaryDeviceAuth()).toBe('household-auth-2');
  expect(client.getCachedDevices().map((device) => device.ip)).toEqual([ip, `${home}.99`]);
  expect(client.getPrimaryDevice()?.DeviceAuth).toBe('household-auth-2');
  box.faults.missingPages = ['/discover.json'];
  // A failed read returns null, but the last known value stays in the cache.
  expect(await client.refreshPrimaryDeviceAuth()).toBeNull();
  expect(client.getPrimaryDevice()?.DeviceAuth).toBe('household-auth-2');
});

test('device requests and streams ignore the proxy settings of the environment', async () => {
  const asked: (string | undefined)[] = [];
  // Stands in as the proxy and notes each request it gets, so an empty list proves that nothing
  // went through it.
  const proxy = createServer((request, response) => {
    asked.push(request.url);
    response.end('[]');
  }).listen(0, `${home}.11`);
  await once(proxy, 'listening');
  const { port } = proxy.address() as AddressInfo;
  // Both spellings are set because programs differ in which one they read.
  for (const name of ['http_proxy', 'HTTP_PROXY']) vi.stubEnv(name, `http://${home}.11:${port}`);
  try {
    const device = await know();
    expect(await client.isChannelAvailable(device, '7.1')).toBe(true);
    const capture = [
      '-v',
      'error',
      '-analyzeduration',
      '100k',
      '-i',
      client.getStreamUrl(device, '7.1'),
      '-t',
      '0.1',
      '-f',
      'null',
      '-',
    ];
    // ffmpeg takes its proxy from the environment too, so the stream address is tried with the
    // real program. A non-zero exit code rejects the promise and fails the test.
    await promisify(execFile)('ffmpeg', capture);
    expect(asked).toEqual([]);
  } finally {
    vi.unstubAllEnvs();
    proxy.close();
  }
});

test('accepts numbers as text and missing fields in a status page', () => {
  const odd = [
    { Resource: 'TUNER3', VctNumber: ' 5.1 ' },
    { TargetIP: '10.0.0.9' },
    { Resource: 'tuner0' },
    'x',
  ];
  // The name gives index 3 whatever its case. The second entry has no name, so its position 1
  // counts, and its TargetIP alone makes it busy. The third shows no sign of use, and the text 'x'
  // is no entry at all.
  expect(client.busyTunerIndexes(odd.map(statusItem))).toEqual(new Set([3, 1]));
  // A blank text becomes null, not the 0 that Number(' ') would give, 4.6 is rounded to 5, and a
  // channel given as a number is not accepted.
  expect(
    statusItem({ SignalStrengthPercent: '87', SignalQualityPercent: ' ', Frequency: 4.6, VctNumber: 7 }),
  ).toEqual(
    expect.objectContaining({ signalStrengthPct: 87, signalQualityPct: null, frequencyHz: 5, channel: null }),
  );
});

test.each([
  [
    'with attributes, tags and entities',
    '<TR class="a">\n<td>Modulation&nbsp;Lock</td> <td><b>8vsb</b> &amp; more</td></TR><tr><td>Program Number</td><td>3</td></tr>',
    { modulation: '8vsb & more', programNumber: 3 },
  ],
  [
    'without a programme',
    '<tr><td>modulation lock</td><td>None</td></tr><tr><td>program number</td><td>+3</td></tr>',
    { modulation: null, programNumber: null },
  ],
  [
    'with other tables',
    '<tr><td>modulation lock</td><td>8vsb</td><td>x</td></tr><tr><th>program number</th><td>3</td></tr>',
    { modulation: null, programNumber: null },
  ],
  ['that is no text', 7, { modulation: null, programNumber: null }],
])('reads a tuner page %s', (_, page, facts) => {
  // A row counts if it has exactly two td cells, so a third cell or a th hides it. The label is
  // compared without regard to case, 'None' means no modulation, and '+3' is not accepted as a
  // number.
  expect(parseTunerPage(page)).toEqual(facts);
});
