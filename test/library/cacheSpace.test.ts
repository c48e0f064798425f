import { execFile } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { promisify } from 'node:util';
import { beforeAll, expect, test, vi } from 'vitest';
import { setHlsCachedPlaylist } from '../../src/services/core/hlsCachedPlaylist.js';
import { startSpaceWatch, stopSpaceWatch } from '../../src/services/library/cacheSpace.js';
import { ensurePlaylist, getSegmentPath, PROFILE_FILENAME } from '../../src/services/library/hlsCache.js';
import { CONVERSION_LIMIT_MS, makeFilm } from './films.js';

const drive = vi.hoisted(() => ({ availGb: 0.5 }));
const recordings = vi.hoisted((): unknown[] => []);
vi.mock('../../src/services/recording/recorder.js', async (original) => ({
  ...(await original<typeof import('../../src/services/recording/recorder.js')>()),
  getActiveRecordings: () => recordings,
}));
vi.mock('../../src/services/core/driveState.js', async (original) => ({
  ...(await original<typeof import('../../src/services/core/driveState.js')>()),
  readVolumeSpace: async () => ({ volumePresent: true, unverified: false, ...drive }),
}));
beforeAll(() => setHlsCachedPlaylist(true));

test('on a full drive, stops a conversion that does not fit; for a recording, also deletes those being watched', async () => {
  const program = new URL('./spaceProgram.ts', import.meta.url).pathname;
  const drive = 'ip link set lo up && mount -t tmpfs -o size=8g home "$HOME" && exec "$0" "$@"';
  const args = ['-rmn', 'sh', '-c', drive, process.execPath, '--import', 'tsx', program];
  const { stdout, stderr } = await promisify(execFile)('unshare', args);
  expect(stderr).toContain('[hlsCache] generate failed lib:long.d-am: the drive is full');
  expect(stderr).toContain('[downloadCache] failed film (source): the drive is full');
  expect(stdout.match(/(?<=^> ).*/gm)).toEqual([
    'download: failed',
    'long plays',
    'short plays',
    'long plays',
    'recordings: 1',
    'short does not play',
    'short plays',
    'recordings: 1',
  ]);
  expect(stdout.match(/(?<=\[cacheSpace\] deleted lib:)\w+/g)).toEqual([
    ...['oldest', 'old', 'long', 'short'],
  ]);
}, 300_000); // it takes 45 seconds on an idle machine

test('on a nearly full drive, keeps a conversion that a viewer opens while others are being deleted', async () => {
  const conversions = join(process.env.HOME ?? '', 'Trevik', '.cache', 'hls', 'lib');
  const add = (id: string, files: string[]) => {
    mkdirSync(join(conversions, id), { recursive: true });
    for (const name of files) writeFileSync(join(conversions, id, name), '');
  };
  add(
    'old',
    Array.from({ length: 2000 }, (_, index) => `seg_${index}.ts`),
  );
  add('chosen', ['seg_0.ts', '.complete']);
  const log = vi.spyOn(console, 'log');
  startSpaceWatch();
  while (existsSync(join(conversions, 'old'))) await setImmediate();
  expect(await getSegmentPath('chosen', 'seg_0.ts', 'lib')).not.toBeNull();
  await vi.waitFor(() => expect(log).toHaveBeenCalledWith(expect.stringContaining('deleted lib:old')));
  stopSpaceWatch();
  expect(readdirSync(conversions)).toEqual(['chosen']);
});

test('converts a large film whose copy would fill the drive', async () => {
  const film = await makeFilm(join(process.env.HOME ?? '', 'film.mp4'));
  const howIsVideo = async (id: string) => {
    const cached = await ensurePlaylist(id, 'lib', film);
    return JSON.parse(readFileSync(join(cached?.cacheDir ?? '', PROFILE_FILENAME), 'utf8')).video;
  };
  expect(await howIsVideo('small')).toBe('copy');
  truncateSync(film, 1e9);
  expect(await howIsVideo('large')).toBe('transcode');
  drive.availGb = 6;
  expect(await howIsVideo('large-alone')).toBe('copy');
  recordings.push({ recordingId: 'news' });
  expect(await howIsVideo('large-beside-recording')).toBe('transcode');
  recordings.pop();
});

test('converts a film with less detail when it would not fit on the drive otherwise', async () => {
  const film = await makeFilm(join(process.env.HOME ?? '', 'detailed.ts'), {
    video: 'mpeg2',
    size: '640x360',
  });
  const convertedMb = async (id: string) => {
    const { cacheDir = '' } = (await ensurePlaylist(id, 'lib', film)) ?? {};
    await vi.waitFor(() => expect(readdirSync(cacheDir)).toContain('.complete'), CONVERSION_LIMIT_MS);
    return readdirSync(cacheDir).reduce((sum, name) => sum + statSync(join(cacheDir, name)).size, 0) / 1e6;
  };
  const usualMb = await convertedMb('usual');
  const roomMb = 0.6 * usualMb;
  drive.availGb = 0.1 + roomMb / 1000; // the first 0.1 GB are for other programs
  expect(await convertedMb('limited')).toBeLessThan(roomMb);
});
