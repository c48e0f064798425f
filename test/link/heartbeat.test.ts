import { constants, mkdirSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Relay } from '../../household/relay/relay.js';
import { startRelay } from '../../household/relay/relay.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';
import { AHEAD_MS, recordingsDir } from '../recording/files.js';

interface Drive {
  /** The free space that the recordings drive reports. With null it reports the actual one. */
  freeBytes: number | null;
  /** The error code with which the drive refuses to be written to. */
  writeError: string | null;
  reads: number;
}

const drive = vi.hoisted((): Drive => ({ freeBytes: null, writeError: null, reads: 0 }));
vi.mock('../../src/services/core/drives.js', async (original) => {
  const real = await original<typeof import('../../src/services/core/drives.js')>();
  const statfs = async (path: string) => {
    const stats = await real.statfs(path);
    drive.reads += 1;
    return drive.freeBytes === null ? stats : { ...stats, bavail: drive.freeBytes / stats.bsize };
  };
  const access = async (path: string, mode?: number) => {
    if (drive.writeError !== null && mode === constants.W_OK)
      throw Object.assign(new Error('not writable'), { code: drive.writeError });
    return real.access(path, mode);
  };
  return { ...real, statfs, access };
});

const ROUTE = 'POST /system/heartbeat';

let home: Household;
let relay: Relay;
let recorder: typeof import('../../src/services/recording/recorder.js');
let scheduler: typeof import('../../src/services/recording/scheduler.js');
let claims: typeof import('../../src/services/recording/deviceClaim.js');
let heartbeat: typeof import('../../src/services/link/heartbeat.js');
let relayLink: typeof import('../../src/services/link/relayLink.js');

beforeEach(async () => {
  Object.assign(drive, { freeBytes: null, writeError: null });
  home = await startHousehold({ tuners: 3 });
  recorder = await import('../../src/services/recording/recorder.js');
  scheduler = await import('../../src/services/recording/scheduler.js');
  claims = await import('../../src/services/recording/deviceClaim.js');
  relay = await startRelay();
  heartbeat = await import('../../src/services/link/heartbeat.js');
  relayLink = await import('../../src/services/link/relayLink.js');
  relayLink.startRelayLink();
});

afterEach(async () => {
  heartbeat.stopHeartbeat();
  relayLink.stopRelayLink();
  await Promise.all([home.close(), relay.close()]);
});

/** Sends a heartbeat, waits until it has succeeded or failed, and returns what was sent. */
async function beat() {
  const { lastOkAt: okBefore, lastFailAt: failedBefore } = heartbeat.getHeartbeatState();
  if (heartbeat.getHeartbeatState().running) heartbeat.beatNow();
  else heartbeat.startHeartbeat();
  await until(() => {
    const { lastOkAt, lastFailAt } = heartbeat.getHeartbeatState();
    return lastOkAt !== okBefore || lastFailAt !== failedBefore;
  });
  return home.backend.received(ROUTE).at(-1)?.body ?? {};
}

/** Waits until all requests that were sent before have arrived. */
async function roundTrip(): Promise<void> {
  const { getApiClient } = await import('../../src/session/api.js');
  for (let trip = 0; trip < 3; trip++) await getApiClient().get('/auth/me');
}

test('reports the state of the agent, and connects to the relay in the reply', async () => {
  home.backend.heartbeat.relay = relay;
  const { getAgentId, getLocalStreamToken } = await import('../../src/services/core/userConfig.js');
  const first = await beat();
  expect(first).toMatchObject({
    agentId: getAgentId(),
    agentLabel: hostname(),
    activeRecordingCount: 0,
    tuners: [0, 1, 2].map((tunerIndex) => ({ tunerIndex, recording: false })),
    device_reachability: 'reachable',
    device_unreachable_since: null,
    deviceIds: [home.box.deviceId],
    hdhomerun: { hdhomerun_id: home.box.deviceId, tuner_count: 3, ip: home.box.ip },
    disk: { recordingsDir: recordingsDir(), volumePresent: true, volumeReason: null, recordingCount: 0 },
    localPort: Number(process.env.TREVIK_LOCAL_PORT),
    localToken: getLocalStreamToken(),
    build: { stale: false },
    relayHost: null,
    relayConfigured: false,
    direct: { mode: 'auto', certFingerprint256: null },
  });
  const [request] = home.backend.received(ROUTE);
  expect(request?.headers['x-agent-credential']).toBeTruthy();
  for (const absent of ['agent_ip', 'remoteUsage']) expect(first).not.toHaveProperty(absent); // no network, no away viewers

  await until(relayLink.getAttachedRelayHost);
  expect(await beat()).toMatchObject({ relayHost: relay.url, relayConfigured: true });
});

test('reports the right number of recordings after the agent has recorded and deleted one', async () => {
  home.box.faults.startDelayMs = AHEAD_MS;
  const count = async () => (await heartbeat.collectDiskInfo()).recordingCount;
  expect(await count()).toBe(0);
  const id = await home.record();
  const [{ filePath: source_path = '' } = {}] = recorder.getActiveRecordings();
  await until(() => (statSync(source_path, { throwIfNoEntry: false })?.size ?? 0) > 2 ** 20);
  await recorder.stopRecording(id);
  await vi.waitFor(async () => expect(await count()).toBe(1));
  const { runPurgeOnce } = await import('../../src/services/library/purgeWorker.js');
  home.backend.libraryItems.purgeQueue.push({ id, source_path });
  await runPurgeOnce();
  expect(await count()).toBe(0);
});

test('a missing field in the reply changes nothing, except that a missing relay ticket disconnects', async () => {
  home.backend.heartbeat.relay = relay;
  await beat();
  await until(relayLink.getAttachedRelayHost);
  const { notifyState } = await import('../../src/services/notifications/notifyStore.js');
  const rule = { ruleId: 'r', title: 'News', status: 'channel-missing', channelNumber: 7 };
  const relayAttach = { token: relay.issueTicket('ann', 'den') };
  home.backend.heartbeat.reply = { seriesRuleAlerts: [null, { title: 'no id' }, rule], relayAttach };
  await beat();
  for (const failure of [{ status: 500 }, { body: '<h1>Back soon</h1>' }]) {
    home.backend.setFault(ROUTE, failure);
    await beat();
    expect(relayLink.getAttachedRelayHost()).toBe(relay.url);
  }
  home.backend.setFault(ROUTE, null);
  home.backend.heartbeat.reply = {};
  await beat();
  expect(relayLink.getAttachedRelayHost()).toBeNull();
  expect(relayLink.configuredRelayHosts()).toEqual([relay.url]);
  expect(claims.ownedDeviceIds()).toHaveLength(1);
  expect(Object.keys(notifyState().latches)).toEqual(['series:r:channel-missing']);
  home.backend.heartbeat.reply = { seriesRuleAlerts: [], deviceClaims: [] };
  await beat();
  expect(claims.ownedDeviceIds()).toEqual([]);
  expect(notifyState().latches).toEqual({});
});

test('changes the LAN token for another account, and ignores the rights in the reply for the previous one', async () => {
  const away = await import('../../src/services/away/directAccess.js');
  const { localToken } = await beat();
  const signInAsBen = async () => {
    home.backend.session.account = 'ben';
    await home.backend.session.signIn(home.desktop.keychain);
  };
  home.backend.route(ROUTE, async ({ account }) => {
    if (account === 'ann') await signInAsBen(); // before the reply arrives
    const relayAttach = { token: relay.issueTicket(String(account), 'den') };
    home.backend.direct.arm({ deviceId: account });
    return { body: { relayHosts: [relay.url], relayAttach, direct: home.backend.direct.reply } };
  });
  await beat();
  await roundTrip();
  expect(relay.requests).toEqual([]);
  expect(away.getDirectCredentials().deviceId).toBeNull();
  expect((await beat()).localToken).not.toBe(localToken);
  expect(away.getDirectCredentials().deviceId).toBe('ben');
  await away.stopDirectAccess();
  await until(relayLink.getAttachedRelayHost);
});

test('stops all recordings when the drive is full, without waiting for the backend', async () => {
  await home.record();
  await home.record({ channel_number: '2.2' });
  const ends: string[] = [];
  recorder.on('stop', () => void ends.push('stopped'));
  recorder.onOutcome(({ code }) => void ends.push(String(code)));
  drive.freeBytes = 2.15e9;
  await beat();
  expect(ends).toEqual([]);

  home.backend.setFault('*', 'silent');
  drive.freeBytes = 2.14e9;
  heartbeat.beatNow();
  await until(() => ends.length === 4);
  expect(ends).toEqual(['stopped', 'stopped', 'DISK_FULL_RUNTIME', 'DISK_FULL_RUNTIME']);
  expect(heartbeat.getHeartbeatState().lastFailAt).toBeNull(); // the heartbeat has no reply yet
});

test('when the drive is almost full, ends live streams before it stops a recording', async () => {
  const live = await import('../../src/services/live/streamer.js');
  await home.record();
  const watch = async () => {
    await live.startStream('7.1', home.box.ip, '480p', true, undefined, { deviceBusy: null });
    drive.freeBytes = 2.14e9;
    await beat();
    await until(() => !live.isStreamActive('7.1'));
  };
  await watch();
  drive.freeBytes = 2.2e9; // the segments have been deleted
  const { reads } = drive;
  await until(() => drive.reads > reads);
  await roundTrip();
  expect(recorder.getActiveRecordings()).toHaveLength(1);
  await watch();
  await until(() => recorder.getActiveRecordings().length === 0);
});

test('stops no recording on an almost full drive while a folder there is being deleted', async () => {
  const { collectDiskInfo } = heartbeat;
  const { deleteFolder } = await import('../../src/services/core/folderDeletion.js');
  const { guardDisk } = await import('../../src/services/link/heartbeat/diskGuard.js');
  await home.record();
  const folder = join(recordingsDir(), 'old stream');
  mkdirSync(folder);
  for (let n = 0; n < 1000; n += 1) writeFileSync(join(folder, `stream${n}.ts`), '');
  drive.freeBytes = 2.14e9;
  const disk = await collectDiskInfo();
  const deletion = deleteFolder(folder);
  await guardDisk(disk);
  expect(recorder.getActiveRecordings()).toHaveLength(1);
  await deletion;
  await guardDisk(disk);
  expect(recorder.getActiveRecordings()).toHaveLength(0);
});

test.each([
  ['the system has made read-only after an error', 'EROFS'],
  ['the agent has no access to any more', 'EACCES'],
])('notifies of a recordings drive that %s', async (_, code) => {
  const { getInbox } = await import('../../src/services/notifications/inbox.js');
  drive.writeError = code;
  await beat();
  await until(() => getInbox().length > 0);
  expect(getInbox()).toMatchObject([
    {
      title: 'KORVA’s recording folder needs attention',
      body: `${recordingsDir()} is not writable. Recordings are paused until the drive is reconnected or another folder is chosen from the tray.`,
    },
  ]);
});

test('warns of too little space and of a lost connection, but not on standby', async () => {
  const { getInbox } = await import('../../src/services/notifications/inbox.js');
  const claim = (granted: boolean) =>
    claims.applyClaimResponse([{ hdhomerunId: home.box.deviceId, granted }], false);
  claim(false);
  drive.freeBytes = 5e9;
  home.backend.setFault(ROUTE, 'down');
  for (let beats = 0; beats < 3; beats += 1) await beat();
  expect(getInbox()).toEqual([]);
  claim(true);
  await beat();
  await until(() => getInbox().length === 2);
});

test('warns of too little space only if deleting the copies of films would not be enough', async () => {
  const { getInbox } = await import('../../src/services/notifications/inbox.js');
  const { guardDisk } = await import('../../src/services/link/heartbeat/diskGuard.js');
  const { downloadPath } = await import('../../src/services/library/downloadCache.js');
  const copy = downloadPath('film', '720');
  mkdirSync(dirname(copy), { recursive: true });
  writeFileSync(copy, '');
  truncateSync(copy, 1e9);
  drive.freeBytes = 5e9;
  await guardDisk(await heartbeat.collectDiskInfo());
  expect(getInbox()).toEqual([]);
  rmSync(copy);
  await guardDisk(await heartbeat.collectDiskInfo());
  expect(getInbox()).toMatchObject([{ title: 'Almost out of space for recordings' }]);
});

test('notifies of a lost connection after the second failed heartbeat, and when it works again', async () => {
  const { getInbox } = await import('../../src/services/notifications/inbox.js');
  const unread = () => getInbox().flatMap(({ title, readAtMs }) => (readAtMs === null ? [title] : []));
  const { createTray } = await import('../../src/services/desktop/tray.js');
  createTray();
  home.backend.setFault(ROUTE, { status: 401 }); // nobody is signed in yet
  for (let beats = 0; beats < 3; beats += 1) await beat();
  expect(unread()).not.toContain('KORVA lost its connection');
  home.backend.setFault(ROUTE, 'down');
  await beat();
  expect(unread()).toEqual([]);
  await beat();
  expect(unread()).toEqual(['KORVA lost its connection']);
  expect(home.desktop.trayLook.tooltip).toMatch(/Offline$/);
  home.backend.setFault(ROUTE, null);
  await beat();
  expect(unread()).toEqual([]);
  expect(home.desktop.trayLook.tooltip).toMatch(/Online$/);
});

test('withdraws the alert about a sign-out of an earlier run when the backend accepts the session', async () => {
  const { notifySignInRequired } = await import('../../src/services/notifications/raisers.js');
  const { notifyState } = await import('../../src/services/notifications/notifyStore.js');
  notifySignInRequired(true);
  home.backend.setFault(ROUTE, 'down');
  await beat();
  expect(notifyState().latches).toHaveProperty('signedOut');
  home.backend.setFault(ROUTE, null);
  await beat();
  expect(notifyState().latches).toEqual({});
});

test('ends the alarm about an unreachable tuner only when the primary device answers', async () => {
  const { notifyDeviceUnreachable } = await import('../../src/services/notifications/raisers.js');
  const { notifyState } = await import('../../src/services/notifications/notifyStore.js');
  const { getCachedDevices, setCachedDevices } = await import('../../src/services/tuners/deviceCache.js');
  const titles = () => home.desktop.notificationsShown.map(({ title }) => title);
  const [device] = getCachedDevices();
  if (device) setCachedDevices([{ ...device, ip: '127.99.99.99' }, device]);
  notifyDeviceUnreachable(true);
  expect(await beat()).toMatchObject({ device_reachability: 'reachable' });
  expect(Object.keys(notifyState().latches)).toHaveLength(1);
  if (device) setCachedDevices([device]);
  await beat();
  expect(notifyState().latches).toEqual({});
  expect(titles()).toContain('Your HDHomeRun tuner is back');

  notifyDeviceUnreachable(true);
  if (device) setCachedDevices([{ ...device, DeviceID: 'ANOTHER' }]);
  notifyDeviceUnreachable(false);
  expect(titles()).toContain('KORVA now uses another HDHomeRun tuner');
});

test('each heartbeat looks whether the user has scanned the channels of the tuner device', async () => {
  const looks = () => home.box.log.filter(({ path }) => path === '/lineup.json').length;
  const before = looks();
  await beat();
  await until(() => looks() > before);
});

test.each([
  [40, 5.37],
  [121, 12],
  [125, 13],
])('a recording of %i minutes needs %d GB', async (minutes, neededGb) => {
  const { spaceNeededForNext } = await import('../../src/services/link/heartbeat/diskGuard.js');
  expect(spaceNeededForNext()).toEqual({ neededGb: 5.37 });
  home.backend.schedules.add(3600, 3600 + minutes * 60, { title: 'Film' });
  scheduler.startScheduler();
  await until(scheduler.getLastPollAt);
  expect(spaceNeededForNext()).toEqual({ neededGb, forTitle: 'Film' });
});

test('an agent that is away from home leaves the tuner device to the one at home', async () => {
  const { recorders } = home.backend.heartbeat;
  await beat();
  await home.box.powerOff();
  await beat();
  expect(recorders.size).toBe(1); // the device may only restart
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 150_000 });
  await beat();
  await until(() => recorders.size === 0);
  vi.useRealTimers();
});

test('sends no report after a quit has started, which would claim the released tuners again', async () => {
  const { installQuit } = await import('../../src/quit.js');
  installQuit([], []);
  heartbeat.startHeartbeat();
  await until(() => home.box.log.some(({ path }) => path === '/status.json'));
  const asked = home.box.log.length;
  home.desktop.lifecycle.quit();
  await until(() => home.box.log.length > asked); // the heartbeat continues during the quit
  await roundTrip();
  expect(home.backend.received(ROUTE)).toEqual([]);
});
