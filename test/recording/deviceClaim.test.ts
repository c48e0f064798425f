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
