/*
 * Tests what the settings module reads from its file, repairs and writes back. `freshStart` plays
 * a restart: the module loses its memory while the file stays, so what a test finds afterwards
 * must have been stored. `startOn` puts a given content in place first and returns the file as it
 * is after loading.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';

type UserConfigModule = typeof import('../../src/services/core/userConfig.js');
let settings: UserConfigModule;

async function freshStart(): Promise<UserConfigModule> {
  vi.resetModules();
  settings = await import('../../src/services/core/userConfig.js');
  return settings;
}

/** Writes a settings file, loads it, and returns what the file holds then. */
async function startOn(content: string): Promise<Record<string, unknown>> {
  await freshStart();
  mkdirSync(dirname(settings.getConfigFilePath()), { recursive: true });
  writeFileSync(settings.getConfigFilePath(), content);
  settings.loadUserConfig();
  return JSON.parse(readFileSync(settings.getConfigFilePath(), 'utf8'));
}

beforeEach(freshStart);

test('generates the token and the agent id at the first start, in a file that only the user can read', async () => {
  const { localStreamToken, agentId } = settings.loadUserConfig();
  // 32 bytes, written as 64 hexadecimal digits.
  expect(localStreamToken).toMatch(/^[0-9a-f]{64}$/);
  expect(statSync(settings.getConfigFilePath()).mode & 0o777).toBe(0o600);
  expect(statSync(dirname(settings.getConfigFilePath())).mode & 0o777).toBe(0o700);
  await freshStart();
  expect(settings.loadUserConfig()).toMatchObject({ localStreamToken, agentId });
});

test('ignores invalid and unknown values in the settings file', async () => {
  const stored = await startOn(
    JSON.stringify({
      recordingsDir: '/somewhere',
      localStreamToken: 'a'.repeat(31),
      agentId: 'kept',
      notifications: { a: 1 },
      directMode: 'sideways',
      stranger: true,
    }),
  );
  expect(stored).toMatchObject({ recordingsDir: '/somewhere', agentId: 'kept', keepLocalRecordings: true });
  expect(stored.localStreamToken).toHaveLength(64);
  expect(Object.keys(stored)).not.toEqual(expect.arrayContaining(['stranger']));
  expect(stored.notifications).toBeUndefined();
  expect(settings.getDirectMode()).toBe('auto');
});

test('keeps a damaged settings file as config.json.bad', async () => {
  // The comma before the brace makes this invalid JSON. `startOn` parses the file after loading,
  // so it would already fail if no valid file had been written in its place.
  await startOn('{"agentId": "mine",}');
  expect(readFileSync(`${settings.getConfigFilePath()}.bad`, 'utf8')).toContain('"mine"');
  expect(existsSync(settings.getConfigFilePath())).toBe(true);
});

test('stores a setting later when it was changed while the drive was full', async () => {
  vi.useFakeTimers();
  settings.loadUserConfig();
  const folder = dirname(settings.getConfigFilePath());
  renameSync(folder, `${folder}-away`);
  writeFileSync(folder, ''); // no file can be created there
  // The write fails here, which must not throw. The value stays in memory until a later attempt.
  settings.setSurroundSound(true);
  rmSync(folder);
  renameSync(`${folder}-away`, folder);
  // The second attempt depends on a timer, so a minute must pass before the restart below, which
  // knows only what the file holds.
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await freshStart();
  expect(settings.getSurroundSound()).toBe(true);
});

// Each row has the stored settings, whether the port is kept, and the scheme stored afterwards. A
// port without a scheme is replaced unless the mode is manual. The last row shows that even the
// scheme `user` does not protect port 8089.
test.each([
  ['replaces a direct port from an older version', { directPort: 40_500 }, false, 2],
  [
    'keeps a direct port from an older version that the user has forwarded',
    { directPort: 40_500, directMode: 'manual' },
    true,
    'user',
  ],
  ['keeps a direct port from this version', { directPort: 30_000, directPortScheme: 2 }, true, 2],
  [
    'replaces a direct port that the local server needs',
    { directPort: 8089, directPortScheme: 'user' },
    false,
    2,
  ],
])('%s', async (_, stored, keeps, scheme) => {
  await startOn(JSON.stringify(stored));
  const port = settings.getDirectPort();
  expect(port === stored.directPort).toBe(keeps);
  expect(port).toBeGreaterThanOrEqual(settings.DIRECT_PORT_MIN);
  expect(settings.loadUserConfig().directPortScheme).toBe(scheme);
  // A replacement is chosen once and then stays the same.
  expect(settings.getDirectPort()).toBe(port);
  // Two ports below the allowed range, one above the highest possible port, and a fraction.
  for (const bad of [8089, 9999, 65_536, 30_000.5])
    expect(() => settings.setDirectPort(bad)).toThrow('invalid direct port');
});

test('the LAN token changes only when another account signs in', () => {
  const first = settings.getLocalStreamToken();
  // No account was known before, so the first one takes over the existing token.
  expect(settings.noteLocalStreamTokenAccount('ann')).toBe(false);
  expect(settings.noteLocalStreamTokenAccount('ann')).toBe(false);
  expect(settings.getLocalStreamToken()).toBe(first);
  expect(settings.noteLocalStreamTokenAccount('bob')).toBe(true);
  expect(settings.getLocalStreamToken()).not.toBe(first);
});
