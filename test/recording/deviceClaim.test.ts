import { beforeEach, expect, test, vi } from 'vitest';

let claims: typeof import('../../src/services/recording/deviceClaim.js');
beforeEach(async () => {
  vi.resetModules();
  claims = await import('../../src/services/recording/deviceClaim.js');
});

const mine = { hdhomerunId: 'A', granted: true, outcome: 'acquired' };
const theirs = { hdhomerunId: 'B', granted: 'true', ownerAgentId: 'x', ownerAgentLabel: 'Den' };

test('refuses a device only while the backend denies it', () => {
  expect(claims.mayRecordFrom('B')).toEqual({ allowed: true });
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
  expect(claims.standbyLabel()).toBeNull();
  expect(claims.applyClaimResponse([], false)).toBe(true);
  expect(claims.mayRecordFrom('B')).toEqual({ allowed: true });
});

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

test('asks for the claims before a recording unless the backend has just judged the device, and waits for 3 s at most', async () => {
  vi.useFakeTimers();
  const ask = vi.fn(async () => void claims.applyClaimResponse([mine], false));
  claims.setClaimReader(ask);
  const asksFor = async (deviceId: string) => {
    ask.mockClear();
    await claims.refreshClaims(deviceId);
    return ask.mock.calls.length === 1;
  };
  expect([await asksFor('A'), await asksFor('A'), await asksFor('new')]).toEqual([true, false, true]);
  vi.setSystemTime(Date.now() + 30 * 60_000); // the computer has slept
  claims.setClaimReader(() => new Promise(() => {}));
  const isOver = vi.fn();
  void claims.refreshClaims('A').then(isOver);
  await vi.advanceTimersByTimeAsync(2900);
  expect(isOver).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(200);
  expect(isOver).toHaveBeenCalled();
  vi.useRealTimers();
});
