/** Watches a channel whose live buffer is on a drive that stops answering, and prints what the player receives. */
import { setTimeout as delay } from 'node:timers/promises';
import { startHousehold } from '../household.js';
import { mountDeadDrive } from '../library/deadDrives.js';

const home = await startHousehold({ tuners: 2 });
const { resolveLiveBufferDir } = await import('../../src/services/core/paths.js');
const { LOCAL_PORT } = await import('../../src/services/core/localPort.js');
(await import('../../src/services/server/localServer.js')).startLocalServer();
const request = async (path: string) => {
  const { status } = await fetch(`http://127.0.0.1:${LOCAL_PORT}${path}`);
  process.stdout.write(`> ${path}: ${status}\n`);
};

await delay(100); // until the server listens
await request('/stream/2.2/playlist.m3u8');
const drive = mountDeadDrive(resolveLiveBufferDir(), 'dead');
const stuck = request('/stream/2.2/stream.m3u8');
await delay(1500);
await request('/health');
await stuck;
await request('/stream/2.2/playlist.m3u8');
await request('/stream/2.2/stream.m3u8');
process.kill(drive);
await home.close();
process.exit(0);
