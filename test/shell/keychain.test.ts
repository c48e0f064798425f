/*
 * Checks the agent's keychain against a real keyring on a simulated desktop, and against services
 * played on the bus where a keyring has to be slow or behave like KDE's. A new keychain object
 * stands for a new process, so reading through one proves that a value is in the keyring and not
 * just in memory. The tests share one desktop and run in order: some read secrets that an earlier
 * test stored, and some rely on the keyring having been ended or started before them.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Message } from 'dbus-next';
import dbus from 'dbus-next';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Desktop } from '../../household/desktop/desktop.js';
import { KEYRING_PASSWORD, startDesktop } from '../../household/desktop/desktop.js';
import { connectBus } from '../../src/shell/linux/bus.js';
import type { LinuxKeychain } from '../../src/shell/linux/keychain.js';
import { createKeychain } from '../../src/shell/linux/keychain.js';

const SERVICE = 'Trevik Agent';
let desktop: Desktop;

beforeAll(async () => {
  desktop = await startDesktop(['display', 'keyring', 'prompter']);
});
afterAll(() => desktop.stop());

/** Returns the keychain of a new process, which has nothing in memory. */
async function freshKeychain(): Promise<LinuxKeychain> {
  const keychain = createKeychain();
  expect(await keychain.connect(desktop.bus)).toBe(true);
  return keychain;
}

async function lockKeyring() {
  const path = '/org/freedesktop/secrets';
  const service = { name: 'org.freedesktop.secrets', path, interface: 'org.freedesktop.Secret.Service' };
  await desktop.bus.call(service, 'Lock', 'ao', [[`${path}/collection/login`]]);
}

test('stores, updates and deletes a keyring secret, and never writes it to a file', async () => {
  const first = await freshKeychain();
  expect(await first.get(SERVICE, 'jwt')).toBeNull();
  // Deleting a secret that does not exist must succeed quietly.
  await first.delete(SERVICE, 'jwt');
  await first.set(SERVICE, 'jwt', 'first');
  // The second `set` replaces the first value, and the accent shows that text outside ASCII
  // survives the round trip.
  await first.set(SERVICE, 'jwt', 'héllo-secret');
  await first.set(SERVICE, 'refresh_token', 'a-secret-of-this-test');

  const second = await freshKeychain();
  expect(await second.get(SERVICE, 'jwt')).toBe('héllo-secret');
  await second.delete(SERVICE, 'jwt');
  const third = await freshKeychain();
  expect(await third.get(SERVICE, 'jwt')).toBeNull();
  expect(await third.get(SERVICE, 'refresh_token')).toBe('a-secret-of-this-test');

  const home = desktop.env.XDG_RUNTIME_DIR ?? '';
  const files = readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  // Without this check, an empty or wrong folder would let the loop below pass without having
  // looked at anything.
  expect(files.length).toBeGreaterThan(0);
  // Reading as latin1 turns each byte into one character, so binary files can be searched as well.
  // The secret is plain ASCII and would appear unchanged.
  for (const file of files)
    expect(readFileSync(join(file.parentPath, file.name), 'latin1')).not.toContain('a-secret-of-this-test');
});

test('a locked keyring shows one prompt for all calls and rejects them in time, and completes them when it opens', async () => {
  await (await freshKeychain()).set(SERVICE, 'jwt', 'stored');
  await lockKeyring();
  const keychain = await freshKeychain();
  const opened = vi.fn();
  keychain.onOpened(opened);
  // The calls start without being awaited, so all four meet the locked keyring together and have
  // to share one prompt.
  const calls = [
    keychain.get(SERVICE, 'jwt'),
    keychain.get(SERVICE, 'refresh_token'),
    keychain.get(SERVICE, 'jwt'),
  ];
  const written = keychain.set(SERVICE, 'agent_credential', 'late');
  const outcomes = await Promise.allSettled([...calls, written]);
  expect(outcomes.map((outcome) => outcome.status)).toEqual(Array(4).fill('rejected'));
  // After the timeout the next read rejects without waiting.
  await expect(keychain.get(SERVICE, 'jwt')).rejects.toThrow('locked');
  // The write was rejected because it did not reach the keyring in time, yet its value is kept in
  // memory and can be read.
  expect(await keychain.get(SERVICE, 'agent_credential')).toBe('late');

  const prompts = (await desktop.input('search', '--onlyvisible', '--class', 'gcr-prompter'))
    .trim()
    .split('\n');
  // The search prints one window id per line, so one line means one prompt.
  expect(prompts).toHaveLength(1);
  await desktop.input('type', KEYRING_PASSWORD);
  await desktop.input('key', 'Return');
  await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce(), { timeout: 5000 });
  expect(await keychain.get(SERVICE, 'jwt')).toBe('stored');
  // The late write is carried out after the keyring opens, with no new call to `set`. Each attempt
  // uses a fresh keychain, because the old one would answer from memory.
  await vi.waitFor(async () => {
    expect(await (await freshKeychain()).get(SERVICE, 'agent_credential')).toBe('late');
  });
});

test('unlock waits until the user has typed the password, so that the next secret is stored', async () => {
  await lockKeyring();
  const keychain = await freshKeychain();
  // Not awaited yet: the promise settles after the password has been typed below. Until then a
  // write still runs into its time limit.
  const unlocked = keychain.unlock();
  await expect(keychain.set(SERVICE, 'jwt', 'early')).rejects.toThrow('in time');
  // `--sync` makes the search wait for the window. Keys typed earlier would miss the prompt.
  await desktop.input('search', '--sync', '--onlyvisible', '--class', 'gcr-prompter');
  await desktop.input('type', KEYRING_PASSWORD);
  await desktop.input('key', 'Return');
  await unlocked;
  await keychain.set(SERVICE, 'jwt', 'stored');
});

test('asks for the password once for all reads, and again only when the user wants to unlock the keyring', async () => {
  await lockKeyring();
  const keychain = await freshKeychain();
  const [locked, opened] = [vi.fn(), vi.fn()];
  // Records the state at the moment of each call: `asking` while the prompt is open, then `locked`
  // once the user has dismissed it.
  keychain.onLocked(() => locked(keychain.state));
  keychain.onOpened(opened);
  await expect(keychain.get(SERVICE, 'jwt')).rejects.toThrow('locked');
  expect(locked.mock.calls).toEqual([['asking']]);
  await desktop.input('key', 'Escape');
  await vi.waitFor(() => expect(locked.mock.calls).toEqual([['asking'], ['locked']]), { timeout: 10_000 });
  // The state stays `locked` and does not return to `asking`, so this read has not opened another
  // prompt.
  await expect(keychain.get(SERVICE, 'refresh_token')).rejects.toThrow('locked');
  expect(keychain.state).toBe('locked');

  const unlocked = keychain.unlock();
  await desktop.input('search', '--sync', '--onlyvisible', '--class', 'gcr-prompter');
  await desktop.input('type', KEYRING_PASSWORD);
  await desktop.input('key', 'Return');
  await unlocked;
  expect([keychain.state, opened.mock.calls.length]).toEqual(['open', 1]);
  // This value was stored at the end of the previous test.
  expect(await keychain.get(SERVICE, 'jwt')).toBe('stored');
});

test('works again after the keyring has restarted during a prompt', async () => {
  await lockKeyring();
  const keychain = await freshKeychain();
  // The rejected write leaves its prompt open, and the keyring then ends with it. The keychain
  // must not go on waiting for that prompt when the next `set` arrives.
  await expect(keychain.set(SERVICE, 'jwt', 'lost')).rejects.toThrow('in time');
  await desktop.end('keyring');
  await desktop.start('keyring');
  await keychain.set(SERVICE, 'jwt', 'kept');
  expect(await (await freshKeychain()).get(SERVICE, 'jwt')).toBe('kept');
});

test('returns known secrets from memory when the keyring has ended, and rejects for all others', async () => {
  const keychain = await freshKeychain();
  await keychain.set(SERVICE, 'jwt', 'for the quit');
  await desktop.end('keyring');
  expect(await keychain.get(SERVICE, 'jwt')).toBe('for the quit');
  // This account was never read or written through this keychain, so memory has no answer. An
  // error is needed here, as null would claim that no such secret exists.
  await expect(keychain.get(SERVICE, 'refresh_token')).rejects.toThrow();
  await expect(keychain.set(SERVICE, 'jwt', 'new')).rejects.toThrow();
  // The failed write has still replaced the value in memory.
  expect(await keychain.get(SERVICE, 'jwt')).toBe('new');
  expect(await createKeychain().connect(desktop.bus)).toBe(false);
});

test('uses a keyring that starts after the agent', async () => {
  // The previous test ended the keyring, so it has to run again before a secret can be stored for
  // the later read.
  await desktop.start('keyring');
  await (await freshKeychain()).set(SERVICE, 'jwt', 'stored');
  await desktop.end('keyring');
  const keychain = createKeychain();
  const opened = vi.fn();
  keychain.onOpened(opened);
  expect(await keychain.connect(desktop.bus)).toBe(false);
  await expect(keychain.get(SERVICE, 'jwt')).rejects.toThrow('no keyring');
  // The keychain that failed to connect has to notice the new service by itself, since `connect`
  // is not called again.
  await desktop.start('keyring');
  await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce());
  expect(await keychain.get(SERVICE, 'jwt')).toBe('stored');
});

test('only the first read waits for a keyring that does not answer, and listeners are told when it does', async () => {
  await desktop.end('keyring');
  const searches: Message[] = [];
  const bus = await connectBus(desktop.env.DBUS_SESSION_BUS_ADDRESS ?? null);
  if (bus === null) throw new Error('no bus');
  const { connection } = bus;
  // `push` returns the new length, which is at least 1, so a search counts as handled although no
  // reply is sent. Other calls give false and are left to the library.
  connection.addMethodHandler((call: Message) => call.member === 'SearchItems' && searches.push(call) > 0);
  await connection.requestName('org.freedesktop.secrets', 0);
  const keychain = await freshKeychain();
  const opened = vi.fn();
  keychain.onOpened(opened);
  for (const account of ['jwt', 'refresh_token', 'jwt'])
    await expect(keychain.get(SERVICE, account)).rejects.toThrow('locked');
  // Three reads lead to two searches: the second read of `jwt` does not start another while the
  // first is unanswered.
  await vi.waitFor(() => expect(searches).toHaveLength(2));
  // The two empty lists mean that no item matches, locked or unlocked. The service has now
  // answered, so the read below gives null instead of an error.
  for (const search of searches) connection.send(dbus.Message.newMethodReturn(search, 'aoao', [[], []]));
  await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce());
  expect(await keychain.get(SERVICE, 'jwt')).toBeNull();
  connection.disconnect();
});

test('starts the keyring of KDE, and reports it as locked while it has no password', async () => {
  const bus = await connectBus(desktop.env.DBUS_SESSION_BUS_ADDRESS ?? null);
  if (bus === null) throw new Error('no bus');
  const { connection } = bus;
  const answers: Record<string, [signature: string, body: unknown[]]> = {
    isEnabled: ['b', [true]],
    SearchItems: ['aoao', [[], []]],
    ReadAlias: ['o', ['/']],
  };
  connection.addMethodHandler((call: Message) => {
    const answer = answers[call.member ?? ''];
    if (answer === undefined) return false;
    // The `isEnabled` call is what starts the secret service here. Its reply waits until the name
    // is claimed, so the service can be reached as soon as the caller continues.
    const started = call.member === 'isEnabled' ? connection.requestName('org.freedesktop.secrets', 0) : null;
    void Promise.resolve(started).then(() => connection.send(dbus.Message.newMethodReturn(call, ...answer)));
    return true;
  });
  await connection.requestName('org.kde.kwalletd5', 0);
  const keychain = await freshKeychain();
  const locked = vi.fn();
  keychain.onLocked(locked);
  expect(await keychain.get(SERVICE, 'jwt')).toBeNull();
  // The search was answered, so the state ends as `open`, but the listener has been told once that
  // the keyring is locked. `ReadAlias` returned `/`, which means that no collection has the
  // requested alias.
  expect([keychain.state, locked.mock.calls.length]).toEqual(['open', 1]);
  connection.disconnect();
});
