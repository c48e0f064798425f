/**
 * Searches for tuners in a simulated home network with a network card and broadcasts, and prints each result.
 */
import { execFileSync } from 'node:child_process';
import { startBackend } from '../../household/backend/backend.js';
import { startTunerBox } from '../../household/tuner/box.js';
import type { TunerDevice } from '../../src/services/tuners/deviceClient.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';

const backend = await startBackend();
const desktop = createFakeShell();
await backend.session.signIn(desktop.keychain);
setShell(desktop);
process.env.BACKEND_URL = backend.url;
const { followPrimaryDevice, rediscoverNow, runDiscovery, stopDiscoveryRetry } = await import(
  '../../src/services/tuners/discovery.js'
);

const { getCachedDevices } = await import('../../src/services/tuners/deviceCache.js');

/** Repeats a search until it finds all of these tuners. On a busy machine, one can answer after the time limit of a scan. */
async function find(count: number, search = runDiscovery): ReturnType<typeof runDiscovery> {
  const found = await search();
  return found.devices.length < count ? find(count, search) : found;
}
const print = (step: string, found: Awaited<ReturnType<typeof runDiscovery>> | readonly TunerDevice[]) => {
  const { status, devices } = 'status' in found ? found : { status: 'known', devices: found };
  process.stdout.write(`${JSON.stringify([step, status, ...devices.map((device) => device.ip)])}\n`);
};

print('nothing there', await runDiscovery());
const first = await startTunerBox({ ip: '192.168.77.20' });
print('deaf to broadcasts', await find(1));
const second = await startTunerBox({ ip: '192.168.77.21', answersBroadcasts: true });
print('a second one, bought later', await runDiscovery());
print('the user looks again', await find(2, rediscoverNow));
await second.moveTo('192.168.77.22');
await first.powerOff();
print('one moved, one switched off', await runDiscovery());
await second.moveTo('192.168.77.23');
await followPrimaryDevice();
print('moved while it was in use', getCachedDevices());
execFileSync('ip', ['route', 'del', 'default']);
await second.moveTo('192.168.77.25');
print('moved, in a network without a router', await runDiscovery());
await second.powerOff();
await first.moveTo('192.168.77.24');
print('moved and deaf to broadcasts', await runDiscovery());
print('the user looks for it', await find(1, rediscoverNow));
const realNow = Date.now;
await first.powerOff();
Date.now = () => realNow() + 300_000; // the agent looks for a lost tuner every five minutes
await followPrimaryDevice();
await first.moveTo('192.168.77.23');
for (let hours = 1; getCachedDevices()[0]?.ip === '192.168.77.24'; hours += 1) {
  Date.now = () => realNow() + hours * 3_600_000; // in the meantime, it was at its old address again
  await followPrimaryDevice();
}
print('moved while it was in use, and deaf to broadcasts', getCachedDevices());
stopDiscoveryRetry();
await Promise.all([first.close(), second.close(), backend.close()]);
