/**
 * Measures the cost of relaying a TV provider's networks. This file is also the program of the provider and the
 * relay.
 */
import { fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { AUTHORITY_FILE } from '../provider/authority.js';
import { EDGE, LOGIN } from '../provider/pages.js';
import { startProvider } from '../provider/site.js';

const NETWORKS = 6; // each sends 8 Mbit/s
const MEASURED_SEC = 20;
const THIS_FILE = fileURLToPath(import.meta.url);

/** Prints the relay's processor time and event loop delay while one ffmpeg process plays each network. */
export async function benchProvider(): Promise<void> {
  const env = { ...process.env, NODE_EXTRA_CA_CERTS: AUTHORITY_FILE };
  const provider = fork(THIS_FILE, ['provider-process'], { execArgv: ['--import', 'tsx'] });
  await once(provider, 'message');
  const relay = fork(THIS_FILE, ['relay-process'], { execArgv: ['--import', 'tsx'], env });
  const [row] = await once(relay, 'message');
  console.log(row);
  for (const child of [relay, provider]) child.kill();
}

async function relayNetworks(): Promise<string> {
  const print = console.log;
  console.log = () => {}; // hides the log lines of the relay
  const { createFakeShell } = await import('../../src/shell/fake.js');
  const { setShell } = await import('../../src/shell/index.js');
  const { startTveRelay } = await import('../../src/services/tve/relay.js');
  const { readText, sessionUpstreamFetch } = await import('../../src/services/tve/tveSession.js');
  setShell(createFakeShell());
  const base = await startTveRelay({
    async harvest({ id }) {
      const { text } = await readText(sessionUpstreamFetch, `${LOGIN}/authorize?network=${id}`, {});
      const masterUrl = `${EDGE}/${id}/master.m3u8?token=${JSON.parse(text).token}`;
      const master = await readText(sessionUpstreamFetch, masterUrl, {});
      return {
        ok: true,
        masterUrl,
        masterBase: masterUrl,
        masterText: master.text,
        headers: {},
        encryption: 'none',
      };
    },
    fetch: sessionUpstreamFetch,
    target: (id) => ({ id, liveUrl: '' }),
    onVerdict: () => {},
    now: Date.now,
  });
  const readers = Array.from({ length: NETWORKS }, (_, index) =>
    spawn('ffmpeg', ['-v', 'error', '-i', `${base}/n${index}/master.m3u8`, '-c', 'copy', '-f', 'null', '-'], {
      stdio: 'ignore',
    }),
  );
  await sleep(10_000); // the first segments are read without waiting
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const before = process.cpuUsage();
  await sleep(MEASURED_SEC * 1000);
  const { user, system } = process.cpuUsage(before);
  delay.disable();
  const reading = readers.filter(({ exitCode }) => exitCode === null).length;
  for (const reader of readers) reader.kill();
  console.log = print;
  const processors = ((user + system) / 1e6 / MEASURED_SEC).toFixed(2);
  const p99 = (delay.percentile(99) / 1e6).toFixed(1);
  return `${reading} networks of 8 Mbit/s: ${processors} of a processor (0.2 allowed), event loop delay p99 ${p99} ms (10 allowed)`;
}

if (process.argv[2] === 'provider-process') {
  (await startProvider()).signsInByItself = true;
  process.send?.('ready');
} else if (process.argv[2] === 'relay-process') {
  process.send?.(await relayNetworks());
}
