/*
 * Runs the uptime watchdog against a household whose local server can stay silent, answer or give
 * up its port, and checks the steps it takes as failures pile up: restarts of the server first,
 * then a quit of the agent with a relaunch prepared. Timers and Date are fake, so a test moves
 * time on with probes() and waits with until() where a result depends on a real connection. The
 * household has to exist before start(), because the relaunch history lies in its data folder.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

const HOUR_MS = 3_600_000;

let home: Household;
let watchdog: typeof import('../../src/services/uptime/watchdog.js');
let answer: (response: ServerResponse) => void;
const restart = vi.fn();

beforeEach(async () => {
  answer = () => {}; // the server accepts connections and never answers
  home = await startHousehold({ tuners: 1, localServer: (_request, response) => answer(response) });
  watchdog = await import('../../src/services/uptime/watchdog.js');
  restart.mockReset();
});
afterEach(async () => {
  // Stopping comes first, while the fake clear functions that match the watchdog's timers are
  // still installed. home.close() then runs on real timers, so a delay in it can pass.
  watchdog.stopWatchdog();
  vi.useRealTimers();
  await home.close();
});

function start(restartLocalServer: () => void = restart): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  watchdog.startWatchdog(restartLocalServer);
  // The second start has to change nothing: a second series of probes would double the failures
  // and break the counts in the tests.
  watchdog.startWatchdog(restartLocalServer);
}
/** Lets this many probes begin. Each fails 10 s later. */
const probes = (count: number) => vi.advanceTimersByTimeAsync(count * 30_000);
const history = () => join(home.desktop.lifecycle.userDataDir, 'watchdog-relaunches.json');
const relaunches = (): number[] => JSON.parse(readFileSync(history(), 'utf8'));

test('restarts the server after 3 and 6 failed probes and the agent after 9, but not a fourth time in 6 hours', async () => {
  const relaunch = vi.spyOn(home.desktop.lifecycle, 'relaunchAfterExit');
  process.env.TREVIK_LAUNCHD = '1';
  const now = Date.now();
  // The entry 7 hours old lies outside the 6-hour window and 'x' is no time, so two entries count.
  // That leaves room for one more relaunch, which makes the three entries expected below.
  writeFileSync(history(), JSON.stringify([now - 7 * HOUR_MS, 'x', now - 5 * HOUR_MS, now - HOUR_MS]));
  start();
  const restartsAfter: number[] = [];
  for (let failed = 0; failed < 9; failed++) {
    restartsAfter.push(restart.mock.calls.length);
    await probes(1);
  }
  // Entry i is the number of restarts when i probes have begun. Probe 3 begins at 90 s and fails
  // at 100 s, so its restart first shows at 120 s, in entry 4. Probe 6 shows in entry 7 in the
  // same way.
  expect(restartsAfter).toEqual([0, 0, 0, 0, 1, 1, 1, 2, 2]);
  expect(home.desktop.quitRequests).toBe(0);
  await vi.advanceTimersByTimeAsync(10_000);
  expect([relaunch.mock.calls.length, home.desktop.quitRequests, home.desktop.exitCode]).toEqual([1, 1, 0]);
  expect(process.env.TREVIK_LAUNCHD).toBeUndefined();
  expect(relaunches()).toHaveLength(3);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(home.desktop.exitCode).toBe(1); // the quit hangs

  for (let failed = 0; failed < 15; failed++) {
    await probes(1);
    expect(watchdog.getWatchdogState().localServerHealthy).toBe(false);
  }
  expect(relaunch).toHaveBeenCalledTimes(1);
  expect(relaunches()).toHaveLength(3);
  expect(restart.mock.calls.length).toBeGreaterThan(4);
});

test('does not relaunch the agent before the end of a recording', async () => {
  await home.record({}, 3000);
  start();
  await probes(10);
  expect(restart).toHaveBeenCalledTimes(2);
  expect(home.desktop.quitRequests).toBe(0);
  // The recording ends in real time. This drops the fake clock on which the watchdog's timers were
  // set, so it has to be stopped and started again before the next probes.
  vi.useRealTimers();
  await home.freeTuners();
  await until(() => home.outcomes.length === 1);
  watchdog.stopWatchdog();
  start();
  await probes(10);
  expect(home.desktop.quitRequests).toBe(1);
  expect(home.outcomes).toHaveLength(1);
});

test('does not relaunch the agent right before a recording', async () => {
  home.backend.schedules.add(320, 400);
  await (await import('../../src/services/recording/scheduler.js')).readSchedules();
  start();
  await probes(10); // the ninth probe has failed after 280 s
  expect(restart).toHaveBeenCalledTimes(2);
  expect(home.desktop.quitRequests).toBe(0);
});

test('does not end an agent that cannot start again because an update has removed its files', async () => {
  vi.spyOn(home.desktop.lifecycle, 'relaunchAfterExit').mockReturnValue(false);
  start();
  await probes(13);
  expect(restart).toHaveBeenCalledTimes(3);
  expect(home.desktop.quitRequests).toBe(0);
});

test('does not relaunch the agent while another program has the port, and serves players again once the port is free', async () => {
  const { startLocalServer, stopLocalServer } = await import('../../src/services/server/localServer.js');
  startLocalServer();
  start(() => {
    stopLocalServer();
    startLocalServer();
  });
  await probes(11);
  expect(watchdog.getWatchdogState()).toMatchObject({ running: true, localServerHealthy: false });
  expect(home.desktop.quitRequests).toBe(0);
  await home.stopLocalServer();
  // Eleven failures leave a count of 2, because the count starts over after each third one: 11 = 3
  // × 3 + 2.
  await until(() => watchdog.getWatchdogState().consecutiveFailures === 2);
  await probes(1);
  // The twelfth failure restarts the server, which can now bind the free port. The 1 shows that
  // the restarts at the third and sixth failure no longer count.
  await until(() => watchdog.getWatchdogState().serverRestartsSinceSuccess === 1);
  await probes(1);
  await until(() => watchdog.getWatchdogState().localServerHealthy);
  stopLocalServer();
});

test("starts the local server as soon as another user's agent, which had the port, has ended", async () => {
  answer = (response) => response.end('{}');
  const { startLocalServer, stopLocalServer } = await import('../../src/services/server/localServer.js');
  const health = () => watchdog.getWatchdogState().localServerHealthy;
  startLocalServer();
  start(() => {
    stopLocalServer();
    startLocalServer();
  });
  await probes(1);
  await until(health);
  await home.stopLocalServer();
  await probes(1);
  // One failed probe is enough here: health turns to null, neither true nor false, and the next
  // probe already finds a server, without the usual three failures.
  await until(() => health() === null);
  await probes(1);
  await until(health);
  expect(watchdog.getWatchdogState().serverRestartsSinceSuccess).toBe(0);
  stopLocalServer();
});

test('does not restart the server when it is stopped while a probe is pending', async () => {
  start();
  await probes(3);
  // The third probe began at 90 s and would fail at 100 s, as the third failure in a row, which is
  // when a restart is due.
  watchdog.stopWatchdog();
  await probes(1);
  expect(restart).not.toHaveBeenCalled();
});

test('counts only the status 200 as an answer, and logs once how long the agent was suspended', async () => {
  const error = vi.spyOn(console, 'error');
  answer = (response) => response.writeHead(503).end();
  start();
  await probes(1);
  await until(() => watchdog.getWatchdogState().consecutiveFailures === 1);
  answer = (response) => response.end('{}');
  // This moves Date but fires no timer. The next probe comes 30 s later, so the gap between the
  // two is 170 + 30 = 200 s, the figure in the message.
  vi.setSystemTime(Date.now() + 170_000);
  await probes(1);
  await until(() => watchdog.getWatchdogState().localServerHealthy);
  await probes(1);
  expect(error.mock.calls).toEqual([[expect.stringContaining('suspended for 200 s')]]);
});
