/*
 * Checks which tuner devices the agent may record from, given the backend's replies about who is
 * the recorder for each. Replies go in through `applyClaimResponse`, or through a reader that
 * `refreshClaims` calls, and the tests then look at the permission and the standby label. The
 * module keeps state in memory and across restarts, so each test begins with the saved folder
 * deleted and the module loaded anew.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { TunerDevice } from '../../src/services/tuners/devicePages.js';
import { testHome } from '../testHome.js';

let claims: typeof import('../../src/services/recording/deviceClaim.js');
/**
 * Loading the module again drops its memory but leaves the files in the home, which is what a
 * restart of the agent does.
 */
const restart = async () => {
  vi.resetModules();
  claims = await import('../../src/services/recording/deviceClaim.js');
};
beforeEach(async () => {
  // Must come before the import, or the new module could start with claims that an earlier test
  // saved.
  rmSync(join(testHome(), '.trevik'), { recursive: true, force: true });
  await restart();
});

const mine = { hdhomerunId: 'A', granted: true, outcome: 'acquired' };
/**
 * The string 'true' is not a grant: only the boolean counts, so this claim is a denial.
 */
const theirs = { hdhomerunId: 'B', granted: 'true', ownerAgentId: 'x', ownerAgentLabel: 'Den' };

test('refuses a device only while the backend denies it', () => {
  expect(claims.mayRecordFrom('B')).toEqual({ allowed: true });
  // Entries without a device id are passed over. The result is true for this first reply, but
  // false for the same claims in another order and for a reply without a list.
  expect(claims.applyClaimResponse([mine, theirs, null, { granted: false }], undefined)).toBe(true);
  expect(claims.applyClaimResponse([theirs, mine], false)).toBe(false);
  expect(claims.applyClaimResponse(undefined, true)).toBe(false);
  expect(claims.mayRecordFrom('B')).toEqual({
    allowed: false,
    reason: 'another agent (Den) is the recorder for B',
  });
  expect(['A', 'unheard of', undefined].map((id) => claims.mayRecordFrom(id).allowed)).toEqual([
    true,
    true,
    true,
  ]);
  expect(claims.ownedDeviceIds()).toEqual(['A']);
  // The reply without a list came with standby true, and that was not taken over either.
  expect(claims.standbyLabel()).toBeNull();
  // An empty list does count as a reply, and it lifts the denial of B.
  expect(claims.applyClaimResponse([], false)).toBe(true);
  expect(claims.mayRecordFrom('B')).toEqual({ allowed: true });
});

// Standby follows from a denied device even if the flag is false, and from the flag even if a
// device is granted. A flag that is the string 'true' has no effect.
test.each([
  [[theirs], false, 'Standby — Den is the recorder'],
  [[{ hdhomerunId: 'B' }], false, 'Standby — another agent is the recorder'],
  [[mine], true, 'Standby — another agent is the recorder'],
  [[], true, 'Standby — another agent is the recorder'],
  [[], 'true', null],
])('after the claims %j with standby %j, the standby label is %j', (reply, standby, label) => {
  claims.applyClaimResponse(reply, standby);
  expect(claims.standbyLabel()).toBe(label);
});

test('after a restart away from home, the agent is still on standby, but back at home a silent backend prevents no recording', async () => {
  claims.applyClaimResponse([theirs], false);
  await restart();
  claims.applyClaimResponse([], false); // without a device, the agent has asked about none
  expect(claims.standbyLabel()).toBe('Standby — Den is the recorder');

  // This reader brings no claims, as when the backend gives no answer.
  const ask = vi.fn(async () => claims.keepClaims(Date.now()));
  claims.setClaimReader(ask);
  const device = { DeviceID: 'B', ip: '127.0.0.1' } as TunerDevice;
  // From here on the agent has a device to ask about, so the old denial no longer holds once the
  // question stays unanswered.
  (await import('../../src/services/tuners/deviceCache.js')).setCachedDevices([device]);
  await claims.refreshClaims('B');
  expect(ask).toHaveBeenCalled();
  expect(claims.mayRecordFrom('B')).toEqual({ allowed: true });
  expect(claims.standbyLabel()).toBeNull();
});

test('asks for the claims before a recording unless the backend has just judged the device, and waits for 3 s at most', async () => {
  vi.useFakeTimers();
  const ask = vi.fn(async () => void claims.applyClaimResponse([mine], false));
  claims.setClaimReader(ask);
  const asksFor = async (deviceId: string) => {
    ask.mockClear();
    await claims.refreshClaims(deviceId);
    return ask.mock.calls.length === 1;
  };
  // The first reply covers A, so the second call relies on it; 'new' was not in that reply and
  // needs a question of its own.
  expect([await asksFor('A'), await asksFor('A'), await asksFor('new')]).toEqual([true, false, true]);
  // Moving the system time fires no timers, but it makes the verdict on A too old to rely on.
  vi.setSystemTime(Date.now() + 30 * 60_000); // the computer has slept
  // This reader never answers, so only the time limit can end the wait: it is still running after
  // 2900 ms and over by 3100 ms.
  claims.setClaimReader(() => new Promise(() => {}));
  const isOver = vi.fn();
  void claims.refreshClaims('A').then(isOver);
  await vi.advanceTimersByTimeAsync(2900);
  expect(isOver).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(200);
  expect(isOver).toHaveBeenCalled();
  vi.useRealTimers();
});
