import { randomBytes } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  applyDirectFromHeartbeat,
  forgetDirectKey,
  getDirectCredentials,
  setDirectChangeListener,
} from '../../src/services/away/directAccess.js';
import type { FakeShell } from '../../src/shell/fake.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';

const KEY = randomBytes(32);
const TEXT = KEY.toString('base64url');
const ARMED = { armed: true, deviceKey: TEXT, deviceId: 'me' };
const NOBODY = { deviceKey: null, deviceId: null };

let desktop: FakeShell;
const keyCopy = () => desktop.keychain.get('Trevik Agent', 'direct_device_key');

beforeEach(() => {
  desktop = createFakeShell();
  setShell(desktop);
  vi.useFakeTimers({ toFake: ['Date'] });
});
afterEach(async () => {
  vi.useRealTimers();
  await forgetDirectKey();
});

test('accepts tickets only after a complete heartbeat reply, and refuses them after any other one', async () => {
  for (const [block, lets] of [
    [{ ...ARMED, deviceKey: `${TEXT}=` }, true],
    [{ ...ARMED, armed: 'true' }, false],
    [{ ...ARMED, deviceKey: TEXT.slice(1) }, false],
    [{ ...ARMED, deviceId: '' }, false],
    [null, false],
    ['on', false],
  ] as const) {
    void applyDirectFromHeartbeat(ARMED);
    void applyDirectFromHeartbeat(undefined);
    expect(getDirectCredentials()).toEqual({ deviceKey: KEY, deviceId: 'me' });
    void applyDirectFromHeartbeat(block);
    expect(getDirectCredentials(), JSON.stringify(block)).toEqual(
      lets ? { deviceKey: KEY, deviceId: 'me' } : NOBODY,
    );
  }
  await vi.waitFor(async () => expect(await keyCopy()).toBeNull());
});

test('reports at once that tickets are accepted or refused, without waiting for the router', () => {
  const reported: (string | null)[] = [];
  setDirectChangeListener(() => reported.push(getDirectCredentials().deviceId));
  void applyDirectFromHeartbeat(ARMED);
  expect(reported).toEqual(['me']);
  void applyDirectFromHeartbeat(null);
  expect(reported).toEqual(['me', null]);
  setDirectChangeListener(() => {});
});

test('refuses tickets 15 minutes after the last heartbeat reply that allowed them', () => {
  void applyDirectFromHeartbeat(ARMED);
  vi.setSystemTime(Date.now() + 15 * 60_000);
  void applyDirectFromHeartbeat(undefined);
  expect(getDirectCredentials().deviceId).toBe('me');
  vi.setSystemTime(Date.now() + 1);
  expect(getDirectCredentials()).toEqual(NOBODY);
  void applyDirectFromHeartbeat(ARMED);
  expect(getDirectCredentials().deviceId).toBe('me');
});

test('deletes the key from memory and from the keychain at a sign-out', async () => {
  void applyDirectFromHeartbeat(ARMED);
  await vi.waitFor(async () => expect(await keyCopy()).toBe(JSON.stringify({ k: TEXT, d: 'me' })));
  await forgetDirectKey();
  expect(getDirectCredentials()).toEqual(NOBODY);
  expect(await keyCopy()).toBeNull();
});
