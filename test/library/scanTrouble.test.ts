import { chmodSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LibraryHousehold } from './libraryHousehold.js';
import { startLibraryHousehold } from './libraryHousehold.js';

/** The delays that the tested code requested, in ms. The mock below skips them. */
const waits = vi.hoisted((): number[] => []);
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<typeof import('node:timers/promises')>()),
  setTimeout: async (ms: number) => void waits.push(ms),
}));

const ITEMS = '/api/library/items';
let home: LibraryHousehold;

beforeEach(async () => {
  waits.length = 0;
  home = await startLibraryHousehold();
  await home.addFolder('Films');
});
afterEach(async () => {
  vi.doUnmock('../../src/services/media/platform.js');
  await home.close();
});

const throttled = (headers: Record<string, string>, body = {}) => ({ status: 429, headers, body });

test('skips a batch after five 429 answers, and adds its films in the next scan', async () => {
  home.addFilm('Films/A.mkv');
  home.backend.setFault(`POST ${ITEMS}`, throttled({ 'retry-after': '7' }));
  expect(await home.scan()).toMatchObject({ created: 0, skipped_batches: 1, cancelled: false });
  expect(waits).toEqual([7000, 7000, 7000, 7000, 7000]);
  expect(home.desktop.notificationsShown.map(({ body }) => body)).toEqual([
    'Scan throttled. 1 file skipped. Re-run scan to retry.',
    'Scan complete: 0 new, 0 updated, 0 removed',
  ]);
  home.backend.setFault(`POST ${ITEMS}`, null);
  expect(await home.scan()).toMatchObject({ created: 1 });
});

test.each([
  [{ 'retry-after': '7' }, { retry_after_seconds: 0.2 }, 1000],
  [{}, { retry_after_seconds: 2.5 }, 2500],
  [{}, { retry_after_seconds: 120 }, 60_000],
  [{ 'retry-after': 'Wed, 21 Oct 2030 07:28:00 GMT' }, {}, 5000],
])(
  'after a 429 with headers %j and body %j, waits %i ms before the next attempt',
  async (headers, body, expected) => {
    home.addFilm('Films/A.mkv');
    home.backend.setFault(`POST ${ITEMS}`, throttled(headers, body));
    await home.scan();
    expect(waits[0]).toBe(expected);
  },
);

test('stops the scan and reports the error when the backend fails, and completes the work in the next scan', async () => {
  for (let n = 0; n < 12; n += 1) home.addFilm(`Films/${n}.mkv`);
  home.backend.setFault(`GET ${ITEMS}`, throttled({}));
  expect(await home.scan()).toMatchObject({ error: 'Request failed with status code 429' });
  expect(home.lastNotice()).toBe('Scan failed: Request failed with status code 429');
  expect(waits).toEqual([]);

  home.backend.setFault(`GET ${ITEMS}`, null);
  home.backend.setFault(`GET ${ITEMS}/:id`, 'down');
  expect(await home.scan()).toMatchObject({ created: 12, error: expect.stringContaining('socket hang up') });
  expect(home.backend.received(`GET ${ITEMS}/:id`).length).toBeLessThan(12);

  home.backend.setFault(`GET ${ITEMS}/:id`, null);
  expect(await home.scan()).toMatchObject({ created: 0, scanned: 12, removed: 0 });
  expect(home.lastNotice()).toBe('Scan complete: 0 new, 0 updated, 0 removed');
});

test('reports a failed scan when the backend does not return the library folders', async () => {
  await home.restart();
  home.backend.setFault('GET /api/library/folders', { status: 503, body: { error: 'busy' } });
  expect(await home.scan()).toMatchObject({ error: 'busy' });
  expect(home.desktop.notificationsShown.map(({ body }) => body)).toEqual(['Scan failed: busy']);
});

test('joins requests during a scan into one more scan, and stops all ffprobes on a cancel or a change of account', async () => {
  for (let n = 0; n < 6; n += 1) home.addFilm(`Films/${n}.mkv`);
  const log = join(home.root, 'pids');
  const program = home.addFile('ffprobe', `#!/bin/sh\necho $$ >> ${log}\nexec sleep 60\n`);
  chmodSync(program, 0o755);
  vi.doMock('../../src/services/media/platform.js', async (original) => ({
    ...(await original<typeof import('../../src/services/media/platform.js')>()),
    resolveFfprobeBin: () => program,
  }));
  await home.restart();
  const scanner = await import('../../src/services/library/libraryScanner.js');
  const pids = () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []);

  const first = scanner.startScan();
  await vi.waitFor(() => expect(pids()).toHaveLength(4));
  const begun = pids();
  const others = [scanner.requestRescan(), scanner.requestRescan(), scanner.startScan()];
  scanner.cancelScan();
  expect(await first).toMatchObject({ cancelled: true, scanned: 6 });
  expect(pids()).toEqual(begun);
  await vi.waitFor(() => expect(begun.filter((pid) => existsSync(`/proc/${pid}`))).toEqual([]));
  expect(home.backend.received(`POST ${ITEMS}`)).toEqual([]);
  expect(await others[2]).toBe(await first);

  await vi.waitFor(() => expect(pids()).toHaveLength(8));
  const { storeSession } = await import('../../src/session/auth.js');
  await storeSession({ accessToken: 'of.another.account', refreshToken: 'r', agentCredential: null });
  const [second, third] = await Promise.all(others);
  expect(second).toMatchObject({ cancelled: true });
  expect(third).toBe(second);
  expect(scanner.getScanState()).toEqual({ phase: 'idle', lastResult: second });
  expect(home.desktop.notificationsShown).toEqual([]);
});
