/** Tests what the agent's pages are told, and what they can do. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { DetailsSnapshot, GlanceSnapshot } from '../../src/services/desktop/statusSnapshot.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';
import { canMountDrives, mountDrive } from '../silentDrive.js';

/**
 * One household serves all tests here, so each test has to give back the tuners, claims and
 * settings that it takes.
 */
let home: Household;

beforeAll(async () => {
  home = await startHousehold({ tuners: 3 });
  // Imported only after the household has started, because a static import would run the module's
  // top-level code before that.
  const { startAnsweringPages } = await import('../../src/services/desktop/pageAnswers.js');
  startAnsweringPages();
});
beforeEach(() => {
  // Assigns a new array, so a test has to read `opened` from the desktop after this hook has run.
  home.desktop.opened = [];
});
afterAll(() => home.close());

/**
 * Goes through the same channels as a page does, so the checks on arguments are tested along with
 * the answers.
 */
const call = (channel: string, ...args: unknown[]) => home.desktop.callChannel(channel, ...args);
const glance = () => call('status:glance') as Promise<GlanceSnapshot>;
const details = () => call('status:details') as Promise<DetailsSnapshot>;

test('names who uses each tuner, and stops only the chosen recording', async () => {
  const news = await home.record({ title: 'News' });
  const film = await home.record({ title: 'Film', channel_number: '2.2' });
  await until(() => home.box.busyTuners().length === 2);
  // Two of the three tuners are busy, so exactly one index is left. The fallback to 0 only
  // satisfies the type.
  const free = [0, 1, 2].find((index) => !home.box.busyTuners().includes(index)) ?? 0;
  // Plays a viewer outside the agent who holds the last tuner. The returned function lets the
  // tuner go again.
  const leave = home.box.occupy(free, '2.1');

  // Repeats the whole snapshot until the signals of all three tuners are in it, and hands that
  // same snapshot to the checks below, so that they all look at one moment.
  const { tuners, tunerSignals, tunerHolds, recordingNow, overall, headline } = await vi.waitFor(async () => {
    const snapshot = await details();
    expect(snapshot.tunerSignals).toHaveLength(3); // the device reports a new channel late
    return snapshot;
  }, 5000);
  // The tuner held from outside is not counted here: it shows up among the holds below, while
  // `inUse` stays at the two recordings.
  expect(tuners).toEqual({ total: 3, inUse: 2 });
  // Keyed by tuner index, because the test does not fix which tuner is left free.
  const holds = new Map(tunerHolds.map(({ tunerIndex, hold }) => [tunerIndex, hold]));
  expect(holds.get(free)).toEqual({ kind: 'external', targetIp: '192.168.1.77' });
  // An empty array vanishes in `flatMap`, so this filters and maps in one step: only the tuner
  // without a recording remains.
  expect(tunerSignals.flatMap((one) => (one.isRecording ? [] : one.tunerIndex))).toEqual([free]);
  const recorded = tunerHolds.flatMap(({ hold }) => (hold?.kind === 'recording' ? hold.recordingId : []));
  // Both sides are sorted, since the order of the tuners need not be the order in which the
  // recordings began.
  expect(recorded.sort()).toEqual([news, film].sort());
  expect(recordingNow.map(({ title }) => title)).toEqual(['News', 'Film']);
  expect([overall, headline]).toEqual(['recording', 'Recording 2 shows']);

  const device = tunerHolds[0]?.hdhomerunId;
  const nameless = { ok: false, message: 'KORVA could not tell which tuner that was.' };
  // A fractional tuner index, and below it a device id that is a number, are refused before any
  // tuner is touched.
  expect(await call('tuner:stop', device, 1.5)).toEqual(nameless);
  expect(await call('tuner:stop', 7, 0)).toEqual(nameless);
  // The outside viewer's tuner is valid but has no recording of the agent, so the stop is refused.
  expect(await call('tuner:stop', device, free)).toMatchObject({ ok: false });
  const filmTuner = tunerHolds.find(({ hold }) => hold?.kind === 'recording' && hold.recordingId === film);
  const changed = { ok: false, message: 'That recording no longer uses this tuner.' };
  // The last argument is the recording that the page believes is on the tuner. Here it names News
  // while Film is running, as on a page that is out of date, and Film must go on.
  expect(await call('tuner:stop', device, filmTuner?.tunerIndex, news)).toEqual(changed);
  // Without a recording id, whatever the agent records on that tuner is stopped.
  expect(await call('tuner:stop', device, filmTuner?.tunerIndex)).toEqual({
    ok: true,
    message: 'Stopped “Film”. The tuner is free.',
  });
  expect((await glance()).recordingNow.map(({ title }) => title)).toEqual(['News']);
  // The outside viewer leaves before the household's tuners are freed, so the next test can count
  // on all three.
  leave();
  await home.freeTuners();
});

test('shows a programme that waits for a busy tuner as the next one, instead of saying that nothing is scheduled', async () => {
  await home.record({ title: 'News' });
  await home.record({ title: 'Film', channel_number: '2.2' });
  await home.record({ title: 'Quiz', channel_number: '5.1' });
  // Three recordings fill the three tuners exactly, and nothing waits yet.
  expect(await glance()).toMatchObject({ headline: 'Recording 3 shows', next: null });
  // The fourth recording finds no tuner. It must appear as the next one, although it is already
  // due.
  await home.record({ title: 'Late Film', channel_number: '7.1' });
  expect(await glance()).toMatchObject({
    headline: 'Recording 3 shows',
    next: { title: 'Late Film' },
    outlook: null,
  });
  const { applyReply } = await import('../../src/services/link/heartbeat/reply.js');
  const claim = { hdhomerunId: home.box.deviceId, ownerAgentLabel: 'Attic' };
  // Refuses this agent's claim on the household's own tuner device, so the waiting programme is no
  // longer this agent's to announce.
  applyReply({ deviceClaims: [{ ...claim, granted: false }] }, { isSameSession: false });
  expect(await glance()).toMatchObject({ next: null }); // the other agent may be recording it
  // Grants the claim again, because the household is shared and the refusal would otherwise remain
  // in force for the tests that follow.
  applyReply({ deviceClaims: [{ ...claim, granted: true }] }, { isSameSession: false });
  await home.freeTuners();
});

test('does not advise to quit the agent because its own scan uses a tuner', async () => {
  const { holdBackgroundTuner } = await import('../../src/services/tuners/backgroundTuners.js');
  // The loopback address as target makes the stream look like one that a program on this computer
  // receives.
  const leave = home.box.occupy(0, '2.1', '127.0.0.1');
  // Registers a background use of a tuner, as a scan does. It has nothing to yield, and `end`
  // takes the registration back.
  const end = holdBackgroundTuner({ label: 'scan', yieldTuner() {} });
  const holds = async () => (await details()).tunerHolds.map(({ hold }) => hold?.kind);
  // The array must hold exactly one entry whose kind is undefined: the busy tuner is listed, but
  // without a hold. An empty list would not pass.
  await vi.waitFor(async () => expect(await holds()).toEqual([undefined]), 5000);
  end();
  // The stream is still running but no background work accounts for it any more, so the same tuner
  // now has an unknown holder.
  await vi.waitFor(async () => expect(await holds()).toEqual(['unknown']));
  leave();
  await home.freeTuners();
});

test('a tuner that is switched off does not count as free', async () => {
  const { getTunerStatuses } = await import('../../src/services/tuners/deviceClient.js');
  const row = async () => (await glance()).health.find(({ label }) => label === 'Tuners');
  await home.box.powerOff();
  // Asks the device directly after each change of power, so that the health row is read after an
  // attempt that had its outcome.
  await getTunerStatuses();
  // No answer means that the state is unknown. The row must not report the three tuners as free.
  expect(await row()).toMatchObject({
    level: 'unknown',
    detail: expect.stringMatching(/nothing has answered/),
  });
  await home.box.powerOn();
  await getTunerStatuses();
  expect(await row()).toMatchObject({ level: 'ok', detail: '3 free · Household tuner' });
});

test('shows the alerts and the missed recordings until the user has seen them', async () => {
  const { fire } = await import('../../src/services/notifications/notifier.js');
  const { visibleMisses } = await import('../../src/services/desktop/statusSnapshot.js');
  // The missed recording is fired first, which makes it the oldest of six alerts.
  fire('missed', { title: 'Missed', body: 'The tuner was busy.' });
  for (let n = 1; n <= 5; n += 1) fire('recordingProblem', { title: `Failure ${n}`, body: 'No signal.' });
  const { alerts, overall, headline } = await glance();
  // The list holds the five newest, newest first, so the missed recording has been pushed out of
  // it.
  expect(alerts.items.map(({ title }) => title)).toEqual([5, 4, 3, 2, 1].map((n) => `Failure ${n}`));
  // All six count as unread, though only five are listed. The separate flags tell the page that an
  // unread miss exists which the list does not show.
  expect(alerts).toMatchObject({
    unread: 6,
    missedShown: false,
    missedUnread: true,
    missedAcknowledged: false,
  });
  expect([overall, headline]).toEqual(['warn', '6 things failed and you have not seen them']);

  // An empty list marks nothing, unlike a call without a list, which marks everything.
  await call('notify:mark-read', []);
  // One real id lowers the count from 6 to 5, and the number 7 is passed over without spoiling the
  // rest of the list.
  await call('notify:mark-read', [alerts.items[0]?.id, 7]);
  expect((await glance()).alerts.unread).toBe(5);
  expect(await call('notify:mark-read')).toMatchObject({ unreadCount: 0 });
  expect((await glance()).alerts.missedAcknowledged).toBe(true);
  expect(await call('notify:dismiss')).toMatchObject({ inbox: [] });
  // A miss that ended exactly at the limit counts as seen. Only one that ended later is visible,
  // so 5 goes and 6 stays.
  expect(visibleMisses([{ effEndMs: 5 }, { effEndMs: 6 }], 5)).toEqual([{ effEndMs: 6 }]);
});

test('a notification category changes only with its id and a boolean', async () => {
  const enabled = (state: unknown) =>
    (state as DetailsSnapshot['notifications']).categories.filter((category) => category.enabled).length;
  // The text 'false' is not a boolean. Had it switched the category off, the real false two lines
  // down could not lower the count by one.
  const before = enabled(await call('notify:set-category', 'missed', 'false'));
  // Every plain object inherits `toString`, so a careless lookup by name would take it for a known
  // category.
  expect(enabled(await call('notify:set-category', 'toString', false))).toBe(before);
  expect(enabled(await call('notify:set-category', 'missed', false))).toBe(before - 1);
  // Switches the category on again, which also leaves the shared household as it was.
  expect(enabled(await call('notify:set-category', 'missed', true))).toBe(before);
});

test('opens only what belongs to the agent', async () => {
  const { getRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  const folder = await getRecordingsDir();
  const recording = join(folder, 'Show', 'a.ts');
  mkdirSync(dirname(recording), { recursive: true });
  writeFileSync(recording, '');
  // Four paths that must open nothing: a number, a neighbour whose name merely begins with the
  // folder's, the parent's "x", and a path that starts inside the folder but climbs out of it. The
  // last one is a template string because `join` would resolve the dots beforehand.
  for (const path of [7, `${folder}-other/a.ts`, join(folder, '..', 'x'), `${folder}/Show/../../x`])
    call('ui:reveal-recording', path);
  call('ui:open-release-page');
  call('ui:open-installer');
  // Keeps a reference to the array, which works because the loop empties it in place.
  const { opened } = home.desktop;
  // Pairs of requested and opened path. A file that no longer exists leads to the recordings
  // folder instead.
  for (const [path, shown] of [
    [recording, recording],
    [join(folder, 'deleted.ts'), folder],
    [folder, folder],
  ]) {
    call('ui:reveal-recording', path);
    // Exactly one entry may be there, so this also proves that the refused paths and the two
    // release actions above have opened nothing.
    await vi.waitFor(() => expect(opened).toHaveLength(1));
    expect(opened.splice(0)).toEqual([shown]);
  }
  expect(await call('ui:reveal-log-file')).toBe(false);
  expect(await call('wake:open-power-settings')).toEqual({ opened: false, reason: 'unsupported-platform' });
});

test('a window that looks again and again at a drive that is away writes nothing to the log', async () => {
  // A first look before the spies are set, so lines that it may write are not counted against the
  // window.
  await details();
  const log = ['log', 'warn', 'error'].map((name) => vi.spyOn(console, name as 'log'));
  process.env.TREVIK_RECORDINGS_DIR = '/mnt/no such drive/Recordings';
  const { overall, headline, storage, health } = await details();
  // The second look with the drive away stands for a window that refreshes itself.
  await details();
  delete process.env.TREVIK_RECORDINGS_DIR;
  expect([overall, headline]).toEqual(['bad', 'Recording drive not mounted']);
  expect(storage).toMatchObject({ volumePresent: false, freeGb: null, source: 'env' });
  // The advice is in the last health row and names the mount point, /mnt/no such drive, without
  // the Recordings folder below it.
  expect(health.at(-1)?.action).toMatch(/^\/mnt\/no such drive is not mounted\. Nothing can record/);
  for (const lines of log) {
    expect(lines).not.toHaveBeenCalled();
    lines.mockRestore();
  }
});

// Runs only where the test may mount a drive, and is skipped elsewhere.
test.runIf(canMountDrives())(
  'a window does not wait for a drive that is silent, and leaves out what only the drive knows',
  async () => {
    const folder = join(process.env.HOME ?? '', 'nas');
    const drive = await mountDrive(folder);
    process.env.TREVIK_RECORDINGS_DIR = folder;
    drive.silence();
    // A silent drive is still mounted, so it counts as present. Free space and counts can only
    // come from the drive itself, and are null instead of holding up the answer.
    expect(await details()).toMatchObject({
      storage: { dir: folder, volumePresent: true, freeGb: null, recordingCount: null },
      ...{ recent: null, library: null },
    });
    drive.wake();
    // Polls, since the figures may arrive some time after the drive has woken. The library is then
    // an empty one with 0 recordings, no longer an unknown one.
    await vi.waitFor(async () => {
      const { storage, library } = await details();
      expect([storage.freeGb, library?.totalRecordings]).toEqual([expect.any(Number), 0]);
    });
    // The setting goes first, so the agent is no longer pointed at the folder when the drive is
    // unplugged.
    delete process.env.TREVIK_RECORDINGS_DIR;
    drive.unplug();
  },
);

test('the copied diagnostics name every fact, known or not, and contain no secret', async () => {
  const { getLocalStreamToken } = await import('../../src/services/core/userConfig.js');
  const { installLogCapture } = await import('../../src/services/core/log.js');
  // Has to come before the warning below, which reaches the diagnostics only through the capture.
  installLogCapture();
  // Logs the token on purpose, to show that it is masked even when some code writes it out.
  console.warn(`the token is ${getLocalStreamToken()}`);
  await call('ui:copy-diagnostics');
  const text = home.desktop.clipboardText;
  // The text is split into lines and each entry must equal a whole line, so added or lost words
  // make the test fail.
  for (const line of [
    'Build: unstamped built unknown',
    'Log file: unavailable (memory-only this run)',
    '  [unknown] KORVA connection: Not started',
    `Tuner device: Household tuner @ ${home.box.ip} (3 tuners)`,
    'Tunnel: stopped',
    'Heartbeat last ok: never',
    'Local server healthy: not probed yet',
    'EPG push: last ok never, channels=-',
    'Scheduled: 0, recording now: 0',
    'Missed: 0',
    'Update: up to date',
    'Recent recordings:',
  ])
    expect(text.split('\n')).toContain(line);
  // The log line itself is kept, with its time and level, and only the token is replaced by the
  // ellipsis.
  expect(text).toMatch(/\n {2}\S+Z WARN the token is …$/m);
  // Covers the token and all that the desktop's secret store holds at this moment.
  for (const secret of [getLocalStreamToken(), ...home.desktop.secrets.values()])
    expect(text).not.toContain(secret);
});

/** Clicks on a row of the tray's menu or of a submenu. */
function clickInMenu(label: string): void {
  // Replaces a submenu by its rows, one level deep, so a label is found wherever it stands.
  const rows = home.desktop.trayLook.menu().flatMap((item) => ('items' in item ? item.items : [item]));
  const row = rows.find((item) => 'label' in item && item.label === label);
  // A label that is not found does nothing here. The failure then shows in the caller, which waits
  // for an effect.
  if (row && 'click' in row) row.click?.(true);
}

/** Runs an action as the user, and waits until it has changed exactly this. */
async function expectEffect(act: () => unknown, change: object): Promise<void> {
  const { getDirectMode, getSurroundSound, setDirectMode, setSurroundSound } = await import(
    '../../src/services/core/userConfig.js'
  );
  const { desktop } = home;
  // Clears the traces of the previous action, so that each call starts from the state in
  // `NO_EFFECT` and can be compared with it.
  Object.assign(desktop, { opened: [], messages: [], quitRequests: 0 });
  for (const window of desktop.openWindows) window.closeByUser();
  setSurroundSound(false);
  setDirectMode('auto');
  await act();
  // A function, because each attempt of the wait below has to read the desktop and the settings
  // afresh.
  const effect = () => ({
    opened: desktop.opened,
    messages: desktop.messages,
    pages: desktop.openWindows.map(({ options }) => options.content),
    quits: desktop.quitRequests,
    settings: [getSurroundSound(), getDirectMode()],
  });
  // The whole effect is compared, so an action that does the right thing and something else
  // besides fails too.
  await vi.waitFor(() => expect(effect()).toEqual({ ...NO_EFFECT, ...change }));
}

/**
 * Must agree with what `expectEffect` sets up before the action: no surround sound and the mode
 * 'auto'.
 */
const NO_EFFECT = { opened: [], messages: [], pages: [], quits: 0, settings: [false, 'auto'] };

// Each row gives the menu label, the action's name and argument, and only the part of the effect
// that differs. Surround sound, for example, turns [false, 'auto'] into [true, 'auto'].
test.each<[string, string, unknown, object]>([
  ['Change Port…', 'change-direct-port', undefined, { pages: [{ page: 'directPort.html' }] }],
  ['Surround sound (5.1)', 'set-surround-sound', true, { settings: [true, 'auto'] }],
  ['I forwarded the port myself', 'set-direct-mode', 'manual', { settings: [false, 'manual'] }],
  ['Open Recording Folder', 'open-recordings-folder', undefined, { opened: [expect.any(String)] }],
  ['Quit KORVA Agent', 'quit', undefined, { quits: 1 }],
])('the menu row "%s" does the same as the action %s of the glance', async (label, action, arg, change) => {
  const { createTray } = await import('../../src/services/desktop/tray.js');
  createTray();
  await expectEffect(() => clickInMenu(label), change);
  await expectEffect(() => call('glance:action', action, arg), change);
  // A name that no action has must change nothing.
  await expectEffect(() => call('glance:action', `${action}!`, arg), {});
});

test('the glance can be used while a folder chooser is open', async () => {
  // The promise never settles, like a chooser that the user leaves open. An action that waited for
  // it would never answer.
  vi.spyOn(home.desktop.dialogs, 'pickFolder').mockReturnValue(new Promise(() => {}));
  for (const action of ['change-recordings-folder', 'library-add-folder'])
    expect(await call('glance:action', action)).toEqual({ ok: true });
});

test('the tray and the glance say at once that another agent has become the recorder', async () => {
  const { createTray } = await import('../../src/services/desktop/tray.js');
  const { applyReply } = await import('../../src/services/link/heartbeat/reply.js');
  createTray();
  const claim = { hdhomerunId: 'other', ownerAgentLabel: 'Attic' };
  // Nothing is awaited between the reply and the next check, so the tooltip has to change within
  // the call itself.
  applyReply({ deviceClaims: [{ ...claim, granted: false }] }, { isSameSession: false });
  expect(home.desktop.trayLook.tooltip).toBe('KORVA — Standby — Attic is the recorder');
  expect((await glance()).outlook).toEqual({ willRecord: true, text: 'Standby — Attic is the recorder' });
  // Returns the shared household from standby to normal for the tests that follow.
  applyReply({ deviceClaims: [{ ...claim, granted: true }] }, { isSameSession: false });
  expect(home.desktop.trayLook.tooltip).toBe('KORVA — Online');
});

test('the details do not claim that players reach the agent while another user’s agent has its port', async () => {
  const { setLocalPortTaken } = await import('../../src/services/viewers/localRequest.js');
  const { LOCAL_PORT: takenPort } = await import('../../src/services/core/localPort.js');
  setLocalPortTaken(true);
  // With the port taken, no LAN address may be shown, and the port number is given so that the
  // page can name it.
  expect(await call('status:details')).toMatchObject({ connection: { lanAddress: null, takenPort } });
  setLocalPortTaken(false);
  expect(await call('status:details')).toMatchObject({ connection: { takenPort: null } });
});

test('the tray, the glance and an alert name a keyring that the user has left locked, until it is opened', async () => {
  const { createTray } = await import('../../src/services/desktop/tray.js');
  const { setAccountListeners } = await import('../../src/session/account.js');
  const { ACCOUNT } = await import('../../src/agent.js');
  const { desktop } = home;
  createTray();
  // Keeps the agent's other account listeners but empties these two lists, so signing in again
  // starts nothing in this test.
  setAccountListeners({ ...ACCOUNT, signedIn: [], sessionRestored: [] });
  const alerts = async () => (await glance()).alerts.items.map(({ title }) => title);
  // Alerts of earlier tests may still be there, so the checks compare with this list and not with
  // an empty one.
  const others = await alerts();
  desktop.setKeyring('locked');
  const problem = 'The keyring of this computer is locked';
  await until(() => desktop.trayLook.tooltip.endsWith('Keyring is locked'));
  expect(await glance()).toMatchObject({
    headline: expect.stringContaining(problem),
    signedIn: false,
  });
  expect(await alerts()).toEqual([problem, ...others]);
  desktop.setKeyring('open');
  await until(() => desktop.trayLook.tooltip.endsWith('Online'));
  expect(await glance()).toMatchObject({ signedIn: true });
  // The alert is withdrawn once the keyring is open, without the user having to dismiss it.
  expect(await alerts()).toEqual(others);
});

test('a first sign-in that takes five minutes leaves no alert that something has failed', async () => {
  const { ACCOUNT } = await import('../../src/agent.js');
  const { unread } = (await glance()).alerts;
  // Reports the session as not signed in, which puts the request to sign in at the top of the
  // alerts.
  ACCOUNT.sessionChanged(false, true);
  expect((await glance()).alerts.items[0]?.title).toBe('Sign in to KORVA');
  // Only `Date` is faked and moved on by 300,000 ms, which is five minutes. Real timers keep
  // running, so nothing that waits for them gets stuck.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 300_000 });
  ACCOUNT.sessionChanged(true, true);
  vi.useRealTimers();
  // Back to the count from before, so the request to sign in is not left behind as unread.
  expect((await glance()).alerts.unread).toBe(unread);
});

test('after "Sign Out" the tray, the headline and the dashboard say so at once', async () => {
  const { createTray } = await import('../../src/services/desktop/tray.js');
  const { setAccountListeners } = await import('../../src/session/account.js');
  const { updateTray } = await import('../../src/services/core/agentState.js');
  const { recorderControlState } = await import('../../src/services/desktop/recorderControlHost.js');
  createTray();
  // Signing in or out runs no service here. The tray update is the only listener, which makes it
  // the only path by which the tooltip can follow.
  setAccountListeners({ signedIn: [], sessionRestored: [], signedOut: [], sessionChanged: updateTray });
  updateTray();
  const { desktop } = home;
  // No answer is queued for the dialog, which stands for a user who closes it.
  clickInMenu('Sign Out');
  expect(desktop.messages.at(-1)).toBe(
    'Sign out of KORVA on this computer?: Nothing will record until you sign back in.',
  );
  await glance(); // the user has closed the question, which changes nothing
  expect(desktop.trayLook.tooltip).toBe('KORVA — Online');
  // Answer 0 picks the first button, which confirms the sign-out.
  desktop.dialogAnswers = [0];
  clickInMenu('Sign Out');
  await until(() => desktop.trayLook.tooltip === 'KORVA — Sign in required');
  expect(recorderControlState().status).toBe('Sign in required');
  expect(await glance()).toMatchObject({ overall: 'signedOut', headline: 'Sign in to start recording' });
});
