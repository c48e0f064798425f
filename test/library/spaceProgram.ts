/** Plays films and records on a drive that becomes too small for both, and prints which of them still work. */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, statfsSync, writeFileSync } from 'node:fs';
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
const { getActiveRecordings } = await import('../../src/services/recording/recorder.js');

/** Resizes the drive so that it has `spareMb` more space than recordings need. Negative for less. */
function leaveMb(spareMb: number): void {
  const { blocks, bfree, bsize } = statfsSync(homedir());
  const size = (blocks - bfree) * bsize + config.minDiskPreflightGb * 1e9 + spareMb * MB;
  execFileSync('mount', ['-o', `remount,size=${Math.round(size)}`, homedir()]);
}
async function until(isSo: () => unknown): Promise<void> {
  while (!(await isSo())) await new Promise((resolve) => setTimeout(resolve, 50));
}
const print = (text: string) => void process.stdout.write(`> ${text}\n`);
const play = async (id: string, path: string) =>
  print(`${id} ${(await ensurePlaylist(id, 'lib', path)) ? 'plays' : 'does not play'}`);

const short = await makeFilm(join(homedir(), 'short.ts'), { video: 'mpeg2', audio: 'ac3' });
const long = await lengthenFilm(short, 200, join(homedir(), 'long.ts'));
const old = join(homedir(), 'Trevik', '.cache', 'hls', 'lib', 'old');
mkdirSync(old, { recursive: true });
writeFileSync(join(old, 'seg_00000.ts'), Buffer.alloc(100 * MB));
setHlsCachedPlaylist(true);
startSpaceWatch();

leaveMb(-50);
await play('short', short);
await play('long', long);
await home.record();
print(`recordings: ${getActiveRecordings().length}`);

leaveMb(-2000); // more than the size of the caches
await until(() => !existsSync(join(dirname(old), 'short')));
await play('short', short);
leaveMb(100);
await until(() => !isSpaceNeededToRecord());
await play('short', short);
print(`recordings: ${getActiveRecordings().length}`);
await home.close();
process.exit(0); // otherwise the conversion of the long film delays the exit
