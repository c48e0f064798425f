/** Tests the search for tuners, their registration with the backend, and what the next start remembers. */
import { execFile } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { createFakeShell } from '../../src/shell/fake.js';

const home = `127.1.${process.env.VITEST_POOL_ID}`;
const ip = `${home}.20`;
/**
 * Discovery asks the addresses in this file, which is how the tests lead it to boxes on loopback
 * addresses.
 */
const rememberedFile = join(homedir(), '.trevik', 'last-known-devices.json');
let box: TunerBox;
let backend: Backend;
let discovery: typeof import('../../src/services/tuners/discovery.js');
let client: typeof import('../../src/services/tuners/deviceClient.js');

beforeAll(async () => {
  box = await startTunerBox({ ip, tunerCount: 4 });
});
afterAll(() => box.close());

beforeEach(async () => {
  // The box is shared by all tests, and the one before may have left it switched off.
  await box.powerOn();
  backend = await startBackend();
  const desktop = createFakeShell();
  // The session goes into the keychain of the fake shell before the fresh modules get that shell.
  await backend.session.signIn(desktop.keychain);
  process.env.BACKEND_URL = backend.url;
  remember(ip);
  // Fresh modules stand for a new start of the agent. Discovery and client must both be imported
  // after this line, since a copy loaded earlier would have a device cache of its own.
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  discovery = await import('../../src/services/tuners/discovery.js');
  client = await import('../../src/services/tuners/deviceClient.js');
});
afterEach(async () => {
  // The retry is cancelled while the clock it was planned on is still installed, so that no search
  // of this test runs into the next one.
  discovery.stopDiscoveryRetry();
  vi.useRealTimers();
  vi.unstubAllEnvs();
  await backend.close();
});

/**
 * Writes the file as an earlier run could have left it. The order matters: the first address
 * becomes the primary device if it answers.
 */
function remember(...ips: string[]) {
  mkdirSync(dirname(rememberedFile), { recursive: true });
  writeFileSync(rememberedFile, JSON.stringify({ devices: ips.map((at) => ({ ip: at })) }));
}

/**
 * Imported on each call, to reach the module copy that the current test's discovery uses.
 */
const tunerCount = async () =>
  (await import('../../src/services/tuners/tunerUse.js')).getMaxConcurrentStreams();
const registrations = () => backend.received('POST /system/agent').map(({ body }) => body);
const lineups = () => backend.received('POST /guide/channels').map(({ body }) => body.channels);

test('registers a box that answers with its channels, and remembers its address', async () => {
  expect(discovery.getDiscoveryState().status).toBe('pending');
  expect(await discovery.runDiscovery()).toMatchObject({ status: 'ok', reason: null, devices: [{ ip }] });
  expect(await tunerCount()).toBe(4);
  expect(registrations()).toEqual([
    expect.objectContaining({
      hdhomerun_id: box.deviceId,
      tuner_count: 4,
      channel_lineup: expect.arrayContaining([
        { number: '9.1', name: 'VAULT', url: `http://${ip}:5004/auto/v9.1`, drm: true },
      ]),
    }),
  ]);
  // The lineup keeps the field names and 0/1 flags of the device, while the registration above has
  // its own names and drm as a boolean.
  expect(lineups()).toEqual([
    expect.arrayContaining([
      expect.objectContaining({ GuideNumber: '7.1', HD: 0, DRM: 0, VideoCodec: 'MPEG2' }),
    ]),
  ]);
  expect(client.getPrimaryDevice()?.DeviceID).toBe(box.deviceId);
  expect(client.isAtsc3Channel('105.1')).toBe(true);
  expect(JSON.parse(readFileSync(rememberedFile, 'utf8')).devices).toMatchObject([
    { ip, deviceId: box.deviceId },
  ]);
});

test('with a second device, the tuner count and the lineup are still those of the primary device', async () => {
  // The second box differs in its tuner count and has no channels, so a mix-up with the primary
  // one would change the numbers below.
  const second = await startTunerBox({ ip: `${home}.22`, tunerCount: 2, channels: [] });
  try {
    remember(ip, second.ip);
    expect((await discovery.runDiscovery()).devices).toHaveLength(2);
    expect([client.getPrimaryDevice()?.ip, await tunerCount()]).toEqual([ip, 4]);
    expect(client.getCachedLineup()).toHaveLength(box.channels.length);
    // Each device registers itself, but one lineup is sent, that of the primary device.
    expect(lineups()).toEqual([expect.objectContaining({ length: box.channels.length })]);
    expect(registrations()).toHaveLength(2);
  } finally {
    await second.close();
  }
});

test('a first box that is off at the start is found when it comes back, and is the first again', async () => {
  const second = await startTunerBox({ ip: `${home}.22`, tunerCount: 2 });
  try {
    remember(ip, second.ip);
    await discovery.runDiscovery();
    await box.powerOff();
    // Only the timers are faked, so the test can skip the retry delay. They must be in place
    // before the retry is planned.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { status } = await discovery.runDiscovery();
    expect([status, client.getPrimaryDevice()?.ip]).toEqual(['ok', second.ip]);
    // The search ended with ok, since the second box answered, but a retry is still needed for the
    // known box that is missing.
    discovery.startDiscoveryRetry(status);
    await box.powerOn();
    vi.advanceTimersByTime(15_000);
    vi.useRealTimers(); // the search for devices waits for answers
    await vi.waitFor(() => expect(client.getPrimaryDevice()?.ip).toBe(ip));
    expect(client.getCachedDevices()).toHaveLength(2);
    expect(await tunerCount()).toBe(4);
  } finally {
    await second.close();
  }
});

test('a box that is silent for two minutes is replaced by another one, until it is back', async () => {
  const second = await startTunerBox({ ip: `${home}.22`, tunerCount: 2 });
  const pass = (ms: number) => vi.setSystemTime(Date.now() + ms);
  /** Does what the heartbeat does once a minute. */
  const look = async () => {
    // The order matters: the status read notes since when the primary device has been silent, and
    // the next call decides by that whether to replace it.
    await client.getTunerStatuses();
    await discovery.followPrimaryDevice();
    return client.getPrimaryDevice()?.ip;
  };
  try {
    remember(ip, second.ip);
    vi.useFakeTimers({ toFake: ['Date'] });
    await discovery.runDiscovery();
    await box.powerOff();
    // This look notices the silence and starts the two minutes. After 119 seconds they are not
    // over, and the next 30 make it 149.
    expect(await look()).toBe(ip);
    pass(119_000);
    expect(await look()).toBe(ip);
    pass(30_000);
    // Earlier steps have sent lineups too, so only the difference shows that the change of primary
    // device sent exactly one more.
    const before = lineups().length;
    expect(await look()).toBe(second.ip);
    expect(await tunerCount()).toBe(2);
    expect(lineups()).toHaveLength(before + 1);
    // The silence belonged to the old primary device and must not be counted against the new one.
    expect(client.getPrimarySilentSince()).toBeNull();

    await box.powerOn();
    // Starts a search without waiting for the planned time; the box that is back becomes primary
    // again.
    discovery.retryDiscoveryNow();
    await vi.waitFor(() => expect(client.getPrimaryDevice()?.ip).toBe(ip));
    expect(await tunerCount()).toBe(4);
  } finally {
    await second.close();
  }
});

test('another device at the address of the primary one takes its place at once', async () => {
  await discovery.runDiscovery();
  const lost = client.getPrimaryDevice();
  await box.powerOff();
  // Started after the power-off, because two servers cannot listen at the same address and port.
  const next = await startTunerBox({ ip, deviceId: '10ABCDEF' });
  try {
    // Reachable means that this very device answers: a different DeviceID at the same address
    // counts as gone.
    expect(lost && (await client.isDeviceReachable(lost))).toBe(false);
    // No two minutes have to pass here, since an answer from another device proves that the old
    // one has left the address.
    await discovery.followPrimaryDevice();
    expect(client.getPrimaryDevice()?.DeviceID).toBe(next.deviceId);
    expect(registrations().at(-1)).toMatchObject({ hdhomerun_id: next.deviceId });
  } finally {
    await next.close();
  }
});

test('a missing box gives the status none, a missing network the status blocked', async () => {
  await discovery.runDiscovery();
  const remembered = readFileSync(rememberedFile, 'utf8');

  remember('10.99.0.5'); // this address cannot be reached from here
  const lost = await discovery.runDiscovery();
  expect(lost).toMatchObject({ status: 'blocked', reason: expect.stringContaining('[ENETUNREACH]') });
  // A blocked network says nothing about the box, so the known device is kept. After the status
  // none below, the list is emptied.
  expect(client.getCachedDevices()).toHaveLength(1);
  const { blockedSinceMs } = discovery.getDiscoveryState();
  expect(blockedSinceMs).toEqual(expect.any(Number));

  writeFileSync(rememberedFile, remembered);
  await box.powerOff();
  // The remembered address can be reached again, but no box answers there, so the status is none
  // and no longer blocked.
  expect((await discovery.runDiscovery()).status).toBe('none');
  expect(client.getCachedDevices()).toEqual([]);
  expect(discovery.getDiscoveryState()).toMatchObject({
    blockedSinceMs: null,
    noTunerSinceMs: expect.any(Number),
  });
  // A search without a result must not overwrite the file, or the next start would no longer know
  // where to ask.
  expect(readFileSync(rememberedFile, 'utf8')).toBe(remembered);

  rmSync(rememberedFile);
  // there is no address to ask and no network to scan
  expect((await discovery.runDiscovery()).status).toBe('blocked');
});

test('keeps the known channels while the lineup cannot be read, and delivers it on the retry', async () => {
  await discovery.runDiscovery();
  const known = client.getCachedLineup();
  // Just the next read of the lineup fails, so the retry further down succeeds.
  box.faults.lineupFailures = 1;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { status } = await discovery.runDiscovery();
  expect(status).toBe('unreported');
  // The same array object is still in place, so the failed read did not even replace it with an
  // equal copy.
  expect(client.getCachedLineup()).toBe(known);
  expect(lineups()).toHaveLength(1);
  // The registration repeats the known channels, while no second lineup is sent until one has
  // really been read.
  expect(registrations()[1]).toEqual(registrations()[0]);

  discovery.startDiscoveryRetry(status);
  // The first retry is due after 15 seconds, so one millisecond earlier nothing has been sent yet.
  vi.advanceTimersByTime(14_999);
  expect(registrations()).toHaveLength(2);
  vi.advanceTimersByTime(1);
  await vi.waitFor(() => expect(discovery.getDiscoveryState().status).toBe('ok'));
  expect(lineups()).toHaveLength(2);
  // Once the status is ok, no further retry may be waiting.
  expect(vi.getTimerCount()).toBe(0);
});

test('a device without channels is asked again until it lists some, and no empty list is sent', async () => {
  const { channels } = box;
  box.channels = [];
  try {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { status } = await discovery.runDiscovery();
    discovery.startDiscoveryRetry(status);
    expect(discovery.lacksChannels()).toBe(true);
    // The clock moves one minute at a time because the next timer is set only after the box has
    // answered over the real network. A jump of five minutes would find no later timers to run.
    for (let minutes = 0; minutes < 5; minutes++) {
      vi.advanceTimersByTime(60_000);
      await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1)); // the box was asked, and the next question is due
    }
    // After five minutes there is still just the one registration, without a channel list, and no
    // lineup.
    expect([registrations().map((body) => body.channel_lineup), lineups()]).toEqual([[undefined], []]);
  } finally {
    box.channels = channels;
  }
  vi.advanceTimersByTime(60_000);
  await vi.waitFor(() => expect(lineups()).toEqual([expect.objectContaining({ length: channels.length })]));
  expect(registrations().at(-1)?.channel_lineup).toHaveLength(channels.length);
  expect(discovery.lacksChannels()).toBe(false);
});

test('sends the channels again after a scan has changed them, but no list that is still changing', async () => {
  const { channels } = box;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The spy is set after the timers are faked, so it records calls to the faked setTimeout. A
  // planned look is recognised by its delay of 60 seconds.
  const timers = vi.spyOn(globalThis, 'setTimeout');
  const plannedLooks = () => timers.mock.calls.filter(([, delayMs]) => delayMs === 60_000).length;
  try {
    await discovery.runDiscovery();
    await discovery.followChannels();
    // An unchanged list must not plan another look.
    expect(plannedLooks()).toBe(0);
    // The list shows 2, 4, 5 and 5 channels at successive looks, and each look plans the next. The
    // lists of 2 and 4 have changed again by the following look and are not sent; the 5 channels
    // stay and are sent once.
    for (const [look, count] of [2, 4, 5, 5].entries()) {
      box.channels = channels.slice(0, count);
      // Nothing is planned yet, so the first look is called directly; the later ones are run by
      // their timer.
      if (look === 0) await discovery.followChannels();
      else vi.advanceTimersByTime(60_000);
      await vi.waitFor(() => expect(plannedLooks()).toBe(look + 1));
    }
    vi.advanceTimersByTime(60_000);
    await vi.waitFor(() => expect(vi.getTimerCount()).toBe(0));
    // The 6 channels come from the search at the start, the 5 from the looks.
    expect(lineups()).toEqual([
      expect.objectContaining({ length: 6 }),
      expect.objectContaining({ length: 5 }),
    ]);
  } finally {
    box.channels = channels;
  }
});

test('repeats a registration that the backend did not accept', async () => {
  // The fault stays until it is removed below, so the first search finds the box but cannot report
  // it.
  backend.setFault('POST /system/agent', { status: 500 });
  const { status, reason } = await discovery.runDiscovery();
  expect([status, reason]).toEqual(['unreported', expect.stringContaining('could not tell the backend')]);
  // Failing to report is not failing to find: the device stays usable on this machine.
  expect(client.getCachedDevices()).toHaveLength(1);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  discovery.startDiscoveryRetry(status);
  backend.setFault('POST /system/agent', null);
  vi.advanceTimersByTime(15_000);
  await vi.waitFor(() => expect(discovery.getDiscoveryState().status).toBe('ok'));
  // The backend has logged the refused registration as well, and the retry sends both the
  // registration and the lineup again.
  expect([registrations().length, lineups().length]).toEqual([2, 2]);
});

test('ignores other web servers on port 80', async () => {
  // Answers each path with an HTML page and status 200, so a successful answer alone must not make
  // something a tuner.
  const page = createServer((_, response) => response.end('<html>Welcome to your printer</html>'));
  await new Promise<void>((listening) => void page.listen(80, `${home}.21`, listening));
  try {
    remember(`${home}.21`);
    expect((await discovery.runDiscovery()).devices).toEqual([]);
    expect(registrations()).toEqual([]);
  } finally {
    page.close();
  }
});

test('finds tuners by a network scan, at the remembered address, and by broadcast when the user searches again', async () => {
  // Runs as a separate process, because a network namespace cannot be swapped under the running
  // test.
  const program = new URL('./homeNetworkProgram.ts', import.meta.url).pathname;
  // Builds a home network on a bridge without real hardware. In `sh -c`, the first argument after
  // the script is $0 and the rest are $@, so the exec at the end replaces the shell with Node
  // running the program.
  const network = [
    ...['ip link set lo up', 'ip link add home0 type bridge', 'ip link set home0 up'],
    ...['1', '20', '21', '22', '23', '24', '25'].map((host) => `ip addr add 192.168.77.${host}/24 dev home0`),
    ...['ip route add default dev home0', 'exec "$0" "$@"'],
  ].join(' && ');
  rmSync(rememberedFile);
  // -n gives the process an empty network of its own, and -r maps the user to root inside it,
  // which the ip commands need. The network of the host stays unchanged.
  const args = ['-rn', 'sh', '-c', network, process.execPath, '--import', 'tsx', program];
  const { stdout } = await promisify(execFile)('unshare', args);
  // The program reports each step as a JSON array on a line of its own; lines that do not start
  // with [" are ignored.
  const steps = stdout.match(/^\[".*/gm)?.map((line) => JSON.parse(line));
  // Each step gives its name, the outcome and the addresses found. While the remembered box
  // answers, the second one stays unnoticed, until the user's own search finds both.
  expect(steps).toEqual([
    ['nothing there', 'none'],
    ['deaf to broadcasts', 'ok', '192.168.77.20'],
    ['a second one, bought later', 'ok', '192.168.77.20'],
    ['the user looks again', 'ok', '192.168.77.20', '192.168.77.21'],
    ['one moved, one switched off', 'ok', '192.168.77.22'],
    ['moved while it was in use', 'known', '192.168.77.23'],
    ['moved, in a network without a router', 'ok', '192.168.77.25'],
    ['moved and deaf to broadcasts', 'none'],
    ['the user looks for it', 'ok', '192.168.77.24'],
    ['moved while it was in use, and deaf to broadcasts', 'known', '192.168.77.23'],
  ]);
});
