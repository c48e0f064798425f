/** Tests the commands of the dashboard, sent through the tunnel to the real actions. */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { FarEnd } from '../../household/backend/farEnd.js';
import type { RecorderControlHost } from '../../src/services/link/recorderControls.js';
import type { JsonRecord } from '../../src/util/records.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

let home: Household;
let dashboard: FarEnd;
let controls: typeof import('../../src/services/link/recorderControls.js');
/**
 * Gives each request an id of its own within this file, so an answer is never taken for that of an
 * earlier command.
 */
let lastId = 0;

// The household and the dashboard's connection are shared by all tests here, so a setting changed
// by one test is still in force in the next.
beforeAll(async () => {
  home = await startHousehold({ tuners: 2 });
  controls = await import('../../src/services/link/recorderControls.js');
  dashboard = await home.connectTunnel();
  // Must run before the host is installed below: the tunnel already answers by then, but no
  // recorder state exists, so the reply is not_ready with a null state.
  expect(await ask('status')).toMatchObject({ ok: false, error: 'not_ready', state: null });
  const { installRecorderControlHost } = await import('../../src/services/desktop/recorderControlHost.js');
  installRecorderControlHost();
});
afterAll(() => home.close());

/**
 * Sends a command and waits for the message that repeats its requestId, so other messages on the
 * same connection do not matter. The id is a string because a number gets no answer at all, and
 * this wait would then never find one.
 */
async function ask(command: string, more: JsonRecord = {}): Promise<JsonRecord> {
  lastId += 1;
  const requestId = String(lastId);
  dashboard.send({ type: 'recorder:command', requestId, command, ...more });
  return until(() => dashboard.messages.find((message) => message.requestId === requestId));
}

// The rows run in order on one recorder. The relay test further down counts on surround sound
// still being on from its row here.
test.each<[string, JsonRecord, object]>([
  ['status', {}, { status: 'Online', platform: process.platform }],
  ['set_direct_mode', { mode: 'manual' }, { direct: { mode: 'manual' } }],
  ['set_direct_port', { port: 20_000 }, { direct: { port: 20_000 } }],
  ['set_surround_sound', { enabled: true }, { surroundSound: { enabled: true } }],
  ['set_hardware_encoding', { enabled: false }, { hardwareEncoding: { enabled: false } }],
  ['set_p2p', { enabled: false }, { p2pSwitch: { on: false, peersNow: 0 } }],
  ['check_updates', {}, { update: { available: false, headline: null } }],
  ['rescan_tuners', {}, { status: 'Online' }],
])('%s with %o answers with the state after it', async (command, args, state) => {
  expect(await ask(command, args)).toMatchObject({
    ...{ type: 'recorder:command_result', ok: true, error: null },
    state,
  });
});

test('direct access that was switched off reads "off" at once, before the backend has tested it again', async () => {
  const { applyDirectFromHeartbeat } = await import('../../src/services/away/directAccess.js');
  // Access is first brought to "on" and checked, because a reply of "off" would prove nothing if
  // it had never been on.
  await ask('set_direct_mode', { mode: 'manual' });
  home.backend.direct.arm({ status6: 'on' });
  await applyDirectFromHeartbeat(home.backend.direct.reply);
  const direct = {
    words: expect.stringContaining('Direct: on'),
    notes: expect.arrayContaining(['IPv6: on as well']),
  };
  expect(await ask('status')).toMatchObject({ state: { direct } });
  expect(await ask('set_direct_mode', { mode: 'off' })).toMatchObject({
    state: { direct: { words: 'Direct: off', notes: [] } },
  });
  await applyDirectFromHeartbeat(null);
});

// The name toString is inherited by plain objects, so looking a command up in an object without
// care would find it. The text 'true' is not the boolean, and 70000 lies above 65535, the highest
// port number.
test.each<[string, JsonRecord, string]>([
  ['quit', {}, 'bad_command'],
  ['toString', {}, 'bad_command'],
  ['set_direct_mode', { mode: 'on' }, 'bad_command'],
  ['set_p2p', { enabled: 'true' }, 'bad_command'],
  ['set_direct_port', { port: 8089 }, 'invalid_port'],
  ['set_direct_port', { port: 70_000 }, 'invalid_port'],
])('%s with %o is refused and changes nothing', async (command, args, error) => {
  // The state from before is compared with the one in the refusal, which shows that no part of it
  // changed along the way.
  const { state } = await ask('status');
  expect(await ask(command, args)).toMatchObject({ ok: false, error, state });
  expect(home.desktop.quitRequests).toBe(0);
});

test('a relay can send no command', async () => {
  const relay = await home.attachRelay();
  relay.send({ type: 'recorder:command', requestId: 'r', command: 'set_surround_sound', enabled: false });
  // This request follows the command on the same connection, so once something has come back, the
  // command had its turn as well.
  relay.request('/health');
  await until(() => relay.messages.length > 0);
  expect(relay.messages.some(({ requestId }) => requestId === 'r')).toBe(false);
  // The relay asked for false, and the table above left the value at true, so true shows that its
  // command had no effect.
  expect(await ask('status')).toMatchObject({ state: { surroundSound: { enabled: true } } });
});

test('scans the signal of all channels, and refuses a second scan', async () => {
  expect(await ask('signal_scan_start')).toMatchObject({ ok: true, scan: { state: 'running' } });
  // The refusal carries the state of the scan that is running, which goes on undisturbed until the
  // cancel below.
  expect(await ask('signal_scan_start')).toMatchObject({
    ...{ ok: false, error: 'scan_refused', reason: 'a scan is already running' },
    scan: { state: 'running' },
  });
  expect(await ask('signal_scan_cancel')).toMatchObject({ ok: true, scan: { state: 'cancelled' } });
  expect(await ask('signal_scan_status')).toMatchObject({ scan: { reason: 'cancelled from the dashboard' } });
});

test('a request id that cannot be echoed gets no answer', async () => {
  // An empty id, a number and a text of 65 characters each give null. The function is called
  // directly because ask() would wait for an answer that never comes.
  for (const requestId of ['', 7, 'x'.repeat(65)])
    expect(await controls.answerRecorderCommand({ requestId, command: 'status' })).toBeNull();
});

test('answers when the wait is over even if a change takes longer, and reports one that fails before', async () => {
  const changed = vi.fn();
  const real = await import('../../src/services/desktop/recorderControlHost.js');
  // Builds a host whose state is real but whose other actions do nothing, so only the outcome of
  // setDirectMode differs between the two cases.
  const host = (setDirectMode: RecorderControlHost['setDirectMode']): RecorderControlHost => ({
    getState: real.recorderControlState,
    setDirectMode,
    setDirectPort: async () => {},
    checkForUpdate: async () => {},
    rescanTuners: async () => {},
    setHardwareEncoding() {},
    setSurroundSound() {},
    setP2pEnabled() {},
    changed,
  });
  const command = { kind: 'set_direct_mode', mode: 'auto' } as const;
  // This promise never settles, so only the limit of 20 ms can end the wait. The change is then
  // still under way, which counts as ok and not as an error.
  const slow = host(() => new Promise(() => {}));
  expect(await controls.applyRecorderCommand(command, slow, 20)).toMatchObject({ ok: true, error: null });
  const failing = host(() => Promise.reject(new Error('no router')));
  expect(await controls.applyRecorderCommand(command, failing)).toMatchObject({
    ...{ ok: false, error: 'failed', state: { status: 'Online' } },
  });
  // One command outlasted its wait and the other failed, and the host was told of a change twice
  // in all.
  expect(changed).toHaveBeenCalledTimes(2);
});
