/** Plays films and records on a drive that becomes too small for them, and prints which of them still work. */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, statfsSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { startHousehold } from '../household.js';
import { lengthenFilm, makeFilm } from './films.js';

const MB = 1e6;

const home = await startHousehold({ tuners: 1 });
const { config } = await import('../../src/config.js');
const { setHlsCachedPlaylist } = await import('../../src/services/core/hlsCachedPlaylist.js');
const { isSpaceNeededToRecord, startSpaceWatch } = await import('../../src/services/library/cacheSpace.js');
const { ensurePlaylist } = await import('../../src/services/library/hlsCache.js');
const { requestDownload } = await import('../../src/services/library/downloadCache.js');
const { getActiveRecordings } = await import('../../src/services/recording/recorder.js');

/** Resizes the drive so that this much of it is free. */
function leaveMb(freeMb: number): void {
  const { blocks, bfree, bsize } = statfsSync(homedir());
  const size = (blocks - bfree) * bsize + freeMb * MB;
  execFileSync('mount', ['-o', `remount,size=${Math.round(size)}`, homedir()]);
}
async function until(isSo: () => unknown): Promise<void> {
  while (!(await isSo())) await new Promise((resolve) => setTimeout(resolve, 50));
}
const print = (text: string) => void process.stdout.write(`> ${text}\n`);
const play = async (id: string, path: string, caps = '') =>
  print(`${id} ${(await ensurePlaylist(id, 'lib', path, caps)) ? 'plays' : 'does not play'}`);
const cached = (id: string) => join(homedir(), 'Trevik', '.cache', 'hls', 'lib', id);
/** Creates a conversion of an earlier run. */
function addOld(id: string): void {
  mkdirSync(cached(id), { recursive: true });
  writeFileSync(join(cached(id), 'seg_00000.ts'), Buffer.alloc(100 * MB));
}

const short = await makeFilm(join(homedir(), 'short.ts'), { video: 'mpeg2', audio: 'ac3' });
const long = await lengthenFilm(short, 200, join(homedir(), 'long.ts'));
const neededMb = config.minDiskPreflightGb * 1000;
setHlsCachedPlaylist(true);

const film = await lengthenFilm(
  await makeFilm(join(homedir(), 'film.mp4')),
  20,
  join(homedir(), 'films.mp4'),
);
leaveMb(statSync(film).size / MB - 0.1); // only the end of the download does not fit, which ffmpeg reports as success
let download = '';
await until(async () => {
  download = (await requestDownload('film', 'source', film)).state;
  return download === 'ready' || download === 'failed';
});
print(`download: ${download}`);
leaveMb(1000);
startSpaceWatch();

addOld('oldest');
leaveMb(150);
await until(() => !existsSync(cached('oldest')));
leaveMb(105);
await play('long', long, 'am'); // does not fit, even when it is converted instead of copied
await until(() => readdirSync(dirname(cached('long'))).length === 0);

addOld('old');
leaveMb(neededMb - 50);
await play('short', short);
await play('long', long);
await home.record();
print(`recordings: ${getActiveRecordings().length}`);

leaveMb(neededMb - 2000); // more than the size of the caches
await until(() => !existsSync(cached('short')));
await play('short', short);
leaveMb(neededMb + 100);
await until(() => !isSpaceNeededToRecord());
await play('short', short);
print(`recordings: ${getActiveRecordings().length}`);
await home.close();
process.exit(0); // otherwise the conversion of the long film delays the exit
