/** An agent with a library of two films, and what it is measured by. */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { config } from '../../src/config.js';
import { setHlsCachedPlaylist } from '../../src/services/core/hlsCachedPlaylist.js';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import { getLocalStreamToken } from '../../src/services/core/userConfig.js';
import { sweepCache } from '../../src/services/library/hlsCache.js';
import { addLibraryFolder } from '../../src/services/library/libraryFolders.js';
import { registerLocalItem } from '../../src/services/library/libraryMaps.js';
import { startLocalServer } from '../../src/services/server/localServer.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';
import { startBackend } from '../backend/backend.js';
import { freePort } from '../harness.js';
import type { Programme } from '../tuner/programmes.js';
import { loadProgramme } from '../tuner/programmes.js';
import { compareWithNginx, nginxIsMissing, startNginx } from './nginx.js';

const FILM_SEC = 30;
const SEGMENTS = 20;
/**
 * In each round, the four clients of compareWithNginx fetch all 20 segments, which makes 400 MB
 * from each server.
 */
const SEGMENT_BYTES = 5_000_000; // six seconds in HD
const SWEPT_FILMS = 20;
const SWEPT_SEGMENTS = 20_000;

const films = join(homedir(), 'Films');
/**
 * Must be the folder where the agent writes its converted films, because the functions below read
 * segments from it and place their own files there.
 */
const renditions = join(homedir(), 'Trevik', '.cache', 'hls', 'lib');
/**
 * Taken before console.log is replaced, since the replacement needs the real function to print.
 */
const { log } = console;
console.log = (line: unknown) => {
  if (!String(line).startsWith('[')) log(line); // the agent's own lines begin with a tag
};

/**
 * The backend has to listen on the port that the agent's configuration already names.
 * benchPlayback chose that port and passed it in the environment.
 */
const backend = await startBackend(Number(new URL(config.backendUrl).port));
const desktop = createFakeShell();
// Signing in fills the keychain of this desktop, so it comes before the agent receives the desktop
// as its shell.
await backend.session.signIn(desktop.keychain);
setShell(desktop);
mkdirSync(films);
await addLibraryFolder(films);
setHlsCachedPlaylist(true);
startLocalServer();

const broadcast = await saveProgramme('hd');
const film = join(films, 'film.mp4');
const output = ['-c:v', 'copy', '-c:a', 'aac', film];
// The video is copied as it is and only the sound is encoded to AAC, which keeps this step short.
// An ffmpeg that fails makes execFileSync throw, and the program ends.
execFileSync('ffmpeg', ['-v', 'error', '-i', await saveProgramme('h264'), ...output]);
// Has to run before compareSegments, which writes into the folder that this first play leaves
// behind for the film and does not create it.
await timeFirstPlay('a film that needs no conversion', 'film', film);
if (!nginxIsMissing()) await compareSegments();
await timeSweep();
await timeFirstPlay('a broadcast in MPEG-2, 1080i', 'broadcast', broadcast); // last: its conversion goes on
// The local server, the backend and a conversion that is still running would otherwise keep the
// process alive, and benchPlayback waits for it to close.
process.exit(0);

async function saveProgramme(name: Programme): Promise<string> {
  const path = join(films, `${name}.ts`);
  writeFileSync(path, (await loadProgramme(name)).between(0, FILM_SEC));
  return path;
}

async function timeFirstPlay(name: string, id: string, path: string): Promise<void> {
  registerLocalItem(id, path);
  const from = performance.now();
  // The promise resolves when the headers arrive, so the time measured is the wait for the answer
  // to begin, without reading the playlist.
  const { ok, status } = await fetch(`http://127.0.0.1:${LOCAL_PORT}/library/${id}/stream.m3u8`);
  const took = performance.now() - from;
  if (!ok) throw new Error(`the film was answered with ${status}`);
  // Segments are numbered from 0, so seg_00001.ts is the second one. File times follow the wall
  // clock, so this needs Date.now() and not performance.now(). If the segment does not exist,
  // statSync throws.
  const afterSecond = Date.now() - statSync(join(renditions, id, 'seg_00001.ts')).mtimeMs;
  console.log(
    `${name}: playable after ${took.toFixed(0)} ms, ${afterSecond.toFixed(0)} ms after its second segment`,
  );
}

async function compareSegments(): Promise<void> {
  const segments = Array.from({ length: SEGMENTS }, (_, n) => `seg_${String(n).padStart(5, '0')}.ts`);
  // Replaces segments 0 to 19 of the film with random data of equal size, so both servers send the
  // same known amount.
  for (const name of segments) writeFileSync(join(renditions, 'film', name), randomBytes(SEGMENT_BYTES));
  // With the home folder as its root, nginx finds /library/film/seg_00000.ts through this link, in
  // the same file that the agent serves.
  symlinkSync(renditions, join(homedir(), 'library')); // the same addresses at both servers
  const ports = { nginx: await freePort(), ours: LOCAL_PORT };
  const settings = `listen 127.0.0.1:${ports.nginx}; root ${homedir()};`;
  const stopNginx = await startNginx(homedir(), ports.nginx, settings);
  const token = getLocalStreamToken(); // the clients come from addresses of the home network
  await compareWithNginx('segments of a film, with all checks', ports, (port) =>
    segments.map((name) => ({ url: `http://127.0.0.1:${port}/library/film/${name}?token=${token}` })),
  );
  await stopNginx();
}

async function timeSweep(): Promise<void> {
  for (let n = 0; n < SWEPT_SEGMENTS; n++) {
    const dir = join(renditions, `swept-${n % SWEPT_FILMS}`);
    // The first 20 passes visit each folder once and create it. From n = 20 on, the remainder
    // leads back to swept-0, which exists by then, so each folder ends up with 1000 segments.
    if (n < SWEPT_FILMS) mkdirSync(dir);
    writeFileSync(join(dir, `seg_${n}.ts`), 'segment');
  }
  // Measured after the files are written, because the synchronous writes above block the event
  // loop themselves.
  const idleMs = await longestDelay(() => sleep(5000));
  const from = performance.now();
  const busyMs = await longestDelay(sweepCache); // deletes them all, because none is complete
  const seconds = ((performance.now() - from) / 1000).toFixed(1);
  console.log(
    `sweeping ${SWEPT_SEGMENTS} segments: ${seconds} s; delays the event loop by at most ${busyMs} ms (100 allowed), ${idleMs} ms while idle`,
  );
}

/** Returns by how many milliseconds the event loop was late at most while the work was done. */
async function longestDelay(work: () => Promise<void>): Promise<string> {
  // Each call has its own histogram, so the idle measurement and the sweep do not influence each
  // other's maximum.
  const loop = monitorEventLoopDelay({ resolution: 1 });
  loop.enable();
  await work();
  loop.disable();
  return (loop.max / 1e6).toFixed(0);
}
