import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { siteCertificate } from '../../household/provider/authority.js';
import {
  canDownloadInApp,
  getDownloadStatus,
  installerFileName,
  openInstaller,
  resetUpdateDownload,
  startUpdateDownload,
} from '../../src/services/update/updateDownload.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';
import { until } from '../household.js';
import { COMMIT, mac, NOT_NOTARIZED } from './macTools.js';

vi.mock('../../src/services/uptime/runTool.js', () => import('./macTools.js'));

/** Where the download is written instead of its file. */
const drive = vi.hoisted(() => ({ path: null as string | null }));
vi.mock('node:fs', async (original) => {
  const real = await original<typeof import('node:fs')>();
  return { ...real, createWriteStream: (path: string) => real.createWriteStream(drive.path ?? path) };
});

const IMAGE = Buffer.alloc(3_000_000, 'dmg');
const seen: unknown[] = [];
const routes: Record<string, (response: ServerResponse) => unknown> = {
  '/a.dmg': (response) => response.writeHead(200, { 'content-length': IMAGE.length }).end(IMAGE),
  '/unsized': (response) => response.writeHead(200).end(IMAGE),
  '/plain': (response) => response.writeHead(302, { location: 'http://localhost/a.dmg' }).end(),
  '/lost': (response) => response.writeHead(304).end(),
  '/cut': (response) =>
    response.writeHead(200, { 'content-length': 9_000_000 }).write(IMAGE, () => response.destroy()),
  '/silent': (response) => response.writeHead(200, { 'content-length': 9_000_000 }).write(IMAGE),
};
const server = createServer(siteCertificate(), (request, response) => {
  const path = request.url ?? '';
  seen.push(request.headers);
  const hops = Number(/^\/hops\/(\d)$/.exec(path)?.[1]);
  if (hops > 0) response.writeHead(307, { location: hops > 1 ? `${hops - 1}` : '/a.dmg' }).end();
  else if (routes[path]) routes[path](response);
  else response.writeHead(404).end('not here');
});
let origin: string;
const folders = () => readdirSync(join(homedir(), 'tmp'));

beforeAll(async () => {
  process.env.TMPDIR = join(homedir(), 'tmp');
  mkdirSync(process.env.TMPDIR);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  origin = `https://localhost:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.close();
  server.closeAllConnections();
});
beforeEach(() => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  mac.reset();
  drive.path = null;
  resetUpdateDownload();
});

const download = (path: string, notes = `Commit: ${COMMIT}`) =>
  startUpdateDownload({ version: '2.0.1', pageUrl: origin, downloadUrl: `${origin}${path}`, notes });

test('downloads and verifies an image, one at a time', async () => {
  const first = download('/hops/5');
  expect(getDownloadStatus()).toMatchObject({ phase: 'downloading', version: '2.0.1', percent: null });
  await download('/404');
  await first;
  const { installerPath, findings, ...status } = getDownloadStatus();
  expect(status).toEqual({
    ...{ phase: 'ready', version: '2.0.1', error: null },
    ...{ receivedBytes: 3_000_000, totalBytes: 3_000_000, percent: 100, progressText: '3 MB of 3 MB' },
  });
  expect(findings).toHaveLength(8);
  expect(readFileSync(installerPath ?? '').equals(IMAGE)).toBe(true);
  expect(installerPath).toMatch(/KORVA-2\.0\.1-arm64\.dmg$/);
  expect(seen).toHaveLength(6);
  expect(seen[0]).toMatchObject({ 'user-agent': 'KORVA-Agent' });
  expect(seen[0]).not.toHaveProperty('authorization');

  await download('/unsized'); // a newer release while an older one is ready
  expect(getDownloadStatus()).toMatchObject({
    phase: 'ready',
    totalBytes: null,
    percent: null,
    progressText: '3 MB',
  });
});

test.each<[string, string, string | RegExp]>([
  ['a sixth redirect', '/hops/6', 'Download failed: too many redirects'],
  ['a redirect to plain HTTP', '/plain', 'Download failed: http://localhost is not an HTTPS address'],
  ['a missing file', '/404', 'Download failed: the download server answered 404'],
  ['a redirect without a target', '/lost', 'Download failed: the download server answered 304'],
  ['a lost connection', '/cut', 'Download failed: aborted'],
])('%s fails the download and leaves no folder behind', async (_case, path, error) => {
  const before = folders();
  await download(path);
  expect(getDownloadStatus()).toMatchObject({ phase: 'failed', error, installerPath: null });
  expect(folders()).toEqual(before);
});

test('a full drive fails the download', async () => {
  const before = folders();
  drive.path = '/dev/full';
  await download('/a.dmg');
  expect(getDownloadStatus().error).toBe('Download failed: ENOSPC: no space left on device, write');
  expect(folders()).toEqual(before);
});

test('a server that falls silent fails the download', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const attempt = download('/silent');
  await until(() => getDownloadStatus().receivedBytes === IMAGE.length);
  expect(getDownloadStatus().progressText).toBe('3 MB of 9 MB');
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await attempt;
  expect(getDownloadStatus().error).toBe('Download failed: the download server sent nothing for 60 s');
});

test('deletes an image that does not pass the verification', async () => {
  const before = folders();
  await download('/a.dmg', 'Faster');
  const reason = 'nothing advertised a commit to compare against';
  expect(getDownloadStatus()).toMatchObject({
    phase: 'failed',
    error: `This download did not pass verification and was deleted. commit: ${reason}`,
    findings: expect.arrayContaining([{ name: 'commit', ok: false, detail: reason }]),
  });
  expect(folders()).toEqual(before);
});

test('opens a verified image, but deletes it instead if it has been replaced since the download', async () => {
  const desktop = createFakeShell();
  setShell(desktop);
  const before = folders();
  await openInstaller();
  await download('/a.dmg');
  await openInstaller();
  const { phase, installerPath } = getDownloadStatus();
  expect([phase, desktop.opened]).toEqual(['ready', [installerPath]]);

  mac.answers['spctl open'] = NOT_NOTARIZED;
  await openInstaller();
  expect(desktop.opened).toHaveLength(1);
  expect(getDownloadStatus()).toMatchObject({
    phase: 'failed',
    installerPath: null,
    error: expect.stringMatching(/^This download did not pass verification and was deleted\. dmg-gatekeeper/),
  });
  expect(folders()).toEqual(before);
});

test('does not eject the volume of an image that the user has open', async () => {
  setShell(createFakeShell());
  mac.openVolume = join(homedir(), 'Volumes/KORVA');
  await download('/a.dmg');
  await openInstaller();
  expect(getDownloadStatus().phase).toBe('ready');
  expect([...mac.mounted]).toEqual([mac.openVolume]);
});

test('says so when the system has deleted the verified image from its temporary folder', async () => {
  const desktop = createFakeShell();
  setShell(desktop);
  await download('/a.dmg');
  rmSync(getDownloadStatus().installerPath ?? '');
  await openInstaller();
  expect(desktop.opened).toEqual([]);
  expect(getDownloadStatus()).toMatchObject({
    ...{ phase: 'failed', version: '2.0.1', installerPath: null },
    error: 'The download is no longer on this computer.',
  });
});

test('downloads only releases with an image, only on macOS, and names the file so that macOS recognises it', async () => {
  const release = { version: '2.0.1', pageUrl: origin, downloadUrl: 'https://x/a.dmg' };
  expect(['win32', 'linux', 'darwin'].map((os) => canDownloadInApp(release, os as NodeJS.Platform))).toEqual([
    false,
    false,
    true,
  ]);
  await startUpdateDownload({ ...release, downloadUrl: null });
  expect(getDownloadStatus().error).toBe('This build cannot be downloaded in the app.');
  const names = [
    ['https://x/mac/2.0.1', '2.0.1'],
    ['https://x/K_1.DMG?a', '2.0.1'],
    ['https://x/%2e%2e%2fa.dmg', '2.0'],
  ];
  expect(names.map(([url = '', version = '']) => installerFileName(url, version))).toEqual([
    'KORVA-2.0.1-arm64.dmg',
    'K_1.DMG',
    'KORVA.dmg',
  ]);
});
