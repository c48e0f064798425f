/*
 * Checks where the list of relay hosts comes from: an environment variable, the backend's latest
 * answer, or a file kept from an earlier run. Loading the module anew stands for a restart, which
 * loses the list in memory but keeps the file. Every test begins without the variable and without
 * the file.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';

const file = () => join(process.env.HOME ?? '', '.trevik', 'relay-hosts.json');

beforeEach(() => {
  delete process.env.TREVIK_RELAY_HOSTS;
  rmSync(file(), { force: true });
});

function start(): Promise<typeof import('../../src/services/link/relayHosts.js')> {
  // Without this reset the import would return the module already loaded, with its old list.
  vi.resetModules();
  return import('../../src/services/link/relayHosts.js');
}

test("uses the backend's relays, and after a restart the stored ones until the backend answers", async () => {
  let relays = await start();
  expect(relays.resolveRelayHosts()).toEqual([]);
  // Names are trimmed, and repeated, empty and non-text entries are dropped. The result tells
  // whether the list changed, and order counts.
  expect(relays.setServerRelayHosts([' a ', 'a', 5, '', 'b'])).toBe(true);
  expect(relays.resolveRelayHosts()).toEqual(['a', 'b']);
  expect(relays.setServerRelayHosts(['a', 'b'])).toBe(false);
  expect(relays.setServerRelayHosts(['b', 'a'])).toBe(true);
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toEqual({
    hosts: ['b', 'a'],
    savedAt: expect.stringMatching(/Z$/),
  });
  for (const silence of [undefined, null, 'c', { 0: 'c' }])
    expect(relays.setServerRelayHosts(silence)).toBe(false);
  // An empty list applies at once but does not replace the stored one, which is back after the
  // restart below.
  expect(relays.setServerRelayHosts([])).toBe(true);
  expect([relays.resolveRelayHosts(), relays.relayHostsSource()]).toEqual([[], 'none']);

  relays = await start();
  expect([relays.resolveRelayHosts(), relays.relayHostsSource()]).toEqual([['b', 'a'], 'cache']);
  const many = Array.from({ length: 20 }, (_, index) => `relay${index}`);
  relays.setServerRelayHosts(many);
  expect(relays.resolveRelayHosts()).toEqual(many.slice(0, 16));
});

test('TREVIK_RELAY_HOSTS replaces the list of the backend', async () => {
  process.env.TREVIK_RELAY_HOSTS = ' a, b,,a ';
  let relays = await start();
  // Returns false as the list in use stays the same, yet 'c' is stored and used below, once the
  // variable names no host.
  expect(relays.setServerRelayHosts(['c'])).toBe(false);
  expect([relays.resolveRelayHosts(), relays.relayHostsSource()]).toEqual([['a', 'b', 'a'], 'env']);
  process.env.TREVIK_RELAY_HOSTS = ' , ';
  relays = await start();
  expect(relays.resolveRelayHosts()).toEqual(['c']);
});

test.each(['{"hosts": [', '{"hosts": "a"}', '[]'])('ignores a damaged stored list: %s', async (content) => {
  mkdirSync(join(file(), '..'), { recursive: true });
  writeFileSync(file(), content);
  expect((await start()).resolveRelayHosts()).toEqual([]);
});
