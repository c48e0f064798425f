/*
 * Changes what a test backend says about releases, lets the agent fetch it by a heartbeat or a
 * poll, and checks the menu rows, the update state and the notifications that result. The tests
 * share one household, and the backend keeps its release data from one test to the next. Each test
 * therefore sets the data it needs and fetches it before it looks at the result. The last test
 * restarts the household and replaces the shared heartbeat module.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';
import { open } from '../server/client.js';

let home: Household;
let heartbeat: typeof import('../../src/services/link/heartbeat.js');
beforeAll(async () => {
  home = await startHousehold({ tuners: 2, localServer: true });
  // Loaded here and not at the top, so that the module first runs when the household is already
  // up.
  heartbeat = await import('../../src/services/link/heartbeat.js');
});
afterAll(async () => {
  // The heartbeat stops first, so that it does not beat against a household that is closing.
  heartbeat.stopHeartbeat();
  await home.close();
});

const OFFER = {
  version: '9.9.9',
  pageUrl: 'https://elsewhere.org/',
  downloadUrl: 'https://elsewhere.org/a.dmg',
};

/** Sends a heartbeat and waits until its reply has been applied. */
async function beat(): Promise<void> {
  // The old time is read before the beat is triggered. Read afterwards, it could already be the
  // new one, and the wait below would not end with this beat.
  const { lastOkAt } = heartbeat.getHeartbeatState();
  if (heartbeat.getHeartbeatState().running) heartbeat.beatNow();
  else heartbeat.startHeartbeat();
  await until(() => heartbeat.getHeartbeatState().lastOkAt !== lastOkAt);
}

/** Returns the rows of the tray's menu about the offer. */
async function rows() {
  const { updateRows } = await import('../../src/services/desktop/updateMenu.js');
  // Items without a label are dropped, which also narrows the type so that `label` and `click` can
  // be read.
  return updateRows().flatMap((item) => ('label' in item ? [item] : []));
}
const labels = async () => (await rows()).map(({ label }) => label);

test('offers a release from a heartbeat in the tray menu, and opens only pages of the backend', async () => {
  await beat();
  expect(await labels()).toEqual([]);
  home.backend.releases.latestRelease = OFFER;
  await beat();
  expect(await labels()).toEqual(['Version 9.9.9 is available', 'Download Update…']);
  const [, action] = await rows();
  if (action && 'click' in action) action.click?.(true);
  // Both addresses in `OFFER` point to another host, yet the page opened is the download page of
  // the backend.
  expect(home.desktop.opened).toEqual([`${home.backend.url}/download`]);

  // `undefined` and `null` differ: after `undefined` the known offer stays with its two rows, and
  // only `null` withdraws it.
  home.backend.releases.latestRelease = undefined;
  await beat();
  expect(await labels()).toHaveLength(2);
  home.backend.releases.latestRelease = null;
  await beat();
  expect(await labels()).toEqual([]);
});

test('does not offer an update again that the user has already opened beside the running agent', async () => {
  home.backend.releases.latestRelease = OFFER;
  await beat();
  process.env.APPIMAGE = '/apps/KORVA 1.AppImage';
  // The offer is still there at this point, so the file written next must be what removes it.
  expect(await labels()).toHaveLength(2);
  const opened = { commit: 'newer', builtAt: new Date().toISOString() };
  writeFileSync(join(home.desktop.lifecycle.userDataDir, 'opened-build.json'), JSON.stringify(opened));
  // There is no beat in between: the rows disappear as soon as the record names another commit
  // with a current build time.
  expect(await labels()).toEqual([]);
  // The environment belongs to the whole process, so the variable would otherwise reach the tests
  // below.
  delete process.env.APPIMAGE;
});

test('advises against an update while somebody watches or a recording runs', async () => {
  home.backend.releases.latestRelease = OFFER;
  await beat();
  const watched = [
    'Version 9.9.9 is available — install when nobody is watching',
    '  Someone is watching live TV — updating now would interrupt it',
    'Download Update Anyway…',
  ];
  // The raw stream and the playlist are both tried, since each has to count as watching by itself.
  for (const path of ['/stream/7.1/raw.ts', '/stream/7.1/playlist.m3u8']) {
    const player = await open(path);
    expect(player.statusCode).toBe(200);
    expect(await labels()).toEqual(watched);
    player.destroy();
    // The tuners must be free before the next path is opened. The two plain rows then show that
    // the advice ends with the viewer, and is not left over in the next round.
    await home.freeTuners();
    expect(await labels()).toHaveLength(2);
  }
  const { startComposite, stopComposite } = await import('../../src/services/multiview/compositor.js');
  // No player opens a stream here: the running composite alone is enough for the same advice.
  startComposite('2sym', ['5.1', '7.1']);
  expect(await labels()).toEqual(watched);
  stopComposite('seen');
  await home.freeTuners();
  await home.record({ title: 'News' });
  const [headline, reason, action] = await labels();
  // The end of the recording depends on the clock, so patterns check the wording around the time.
  expect(headline).toMatch(/^Version 9.9.9 is available — safe to install after \d+:\d\d/);
  expect(reason).toMatch(/^ {2}Recording News until .* — updating now would lose it$/);
  expect(action).toBe('Download Update Anyway…');
  await home.freeTuners();
});

test('polls for a release, and keeps the offer when the poll fails', async () => {
  const { checkForUpdate, getUpdateState } = await import('../../src/services/update/updater.js');
  // The number differs from the 9.9.9 of the earlier tests, so finding it in the state proves that
  // the poll brought it.
  home.backend.releases.latestRelease = { ...OFFER, version: '9.9.10' };
  await checkForUpdate();
  home.backend.setFault('GET /api/agent/info', { status: 500 });
  await checkForUpdate();
  expect(getUpdateState()).toMatchObject({
    latest: { version: '9.9.10' },
    lastError: expect.stringContaining('500'),
  });
  // A release without its two addresses is no offer: it replaces 9.9.10 with `null`. The
  // successful beat also clears the error of the failed poll.
  home.backend.releases.latestRelease = { version: '9.9.11' };
  await beat();
  expect(getUpdateState()).toMatchObject({ latest: null, lastError: null });
});

test('notifies once of a security problem, also across a restart, and withdraws it when the version is secure', async () => {
  // Titles are compared in lower case, because the word is written "Security" in one and
  // "security" in the other. Other notifications are ignored.
  const security = () =>
    home.desktop.notificationsShown.map(({ title }) => title).filter((t) => /security/.test(t.toLowerCase()));
  // The release left by the previous test has no addresses and yields no offer, so the rows below
  // come from the minimum version alone.
  home.backend.releases.minVersion = '1.0';
  await beat();
  await beat();
  heartbeat.stopHeartbeat();
  await home.restart();
  // The variable is assigned again so that `beat` and `afterAll` work with the module as it is
  // loaded after the restart.
  heartbeat = await import('../../src/services/link/heartbeat.js');
  await beat();
  expect(security()).toEqual(['Security update available for KORVA']);
  expect(await labels()).toEqual(['Security update available — Install now', 'Install Now…']);
  // Equality is the limit case: a minimum of 0.1.0 already counts 0.1.0 as secure.
  home.backend.releases.minVersion = '0.1.0'; // the version of this agent
  await beat();
  expect(security()).toEqual(['Security update available for KORVA', 'KORVA security update installed']);
  expect(await labels()).toEqual([]);
});
