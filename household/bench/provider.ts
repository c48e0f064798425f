/** Measures the processor time for relaying a TV provider's networks. The relay runs this file in a separate process. */
import { fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { AUTHORITY_FILE } from '../provider/authority.js';
import { startProvider } from '../provider/site.js';

/**
 * Forks this same module as a child that hosts the relay, so that the processor time read there
 * leaves out the simulated provider, which stays in the parent, and the ffmpeg readers, which are
 * processes of their own. The parent hands over the provider's two addresses as arguments and
 * waits for one message, the finished result row. The child starts the relay, attaches the
 * readers, lets them settle, measures, and sends that row. The parent then ends the child and
 * closes the provider.
 */
const NETWORKS = 6; // each sends 8 Mbit/s
const MEASURED_SEC = 20;
const RELAY_PROCESS = 'relay-process';
const THIS_FILE = fileURLToPath(import.meta.url);

/** Prints the relay's processor time and event loop delay while one ffmpeg process plays each network. */
export async function benchProvider(): Promise<void> {
  const provider = await startProvider();
  provider.signsInByItself = true;
  const relay = fork(THIS_FILE, [RELAY_PROCESS, provider.login, provider.edge], {
    execArgv: ['--import', 'tsx'],
    env: { ...process.env, NODE_EXTRA_CA_CERTS: AUTHORITY_FILE },
  });
  const [row] = await once(relay, 'message');
  console.log(row);
  relay.kill();
  await provider.close();
}

async function relayNetworks(login: string, edge: string): Promise<string> {
  const print = console.log;
  console.log = () => {}; // hides the log lines of the relay
  // Imported here and not at the top, because the parent loads this module too and has no use for
  // the relay.
  const { createFakeShell } = await import('../../src/shell/fake.js');
  const { setShell } = await import('../../src/shell/index.js');
  const { startTveRelay } = await import('../../src/services/tve/relay.js');
  const { fetchText, sessionUpstreamFetch } = await import('../../src/services/tve/tveSession.js');
  setShell(createFakeShell());
  const base = await startTveRelay({
    async harvest({ id }) {
      const { text } = await fetchText(sessionUpstreamFetch, `${login}/authorize?network=${id}`, {});
      const masterUrl = `${edge}/${id}/master.m3u8?token=${JSON.parse(text).token}`;
      const master = await fetchText(sessionUpstreamFetch, masterUrl, {});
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
  await sleep(10_000); // at first, ffmpeg reads the existing segments faster than in real time
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  // Taken after the wait, so that the start of the relay and the first burst of reading are not
  // counted.
  const before = process.cpuUsage();
  await sleep(MEASURED_SEC * 1000);
  const { user, system } = process.cpuUsage(before);
  delay.disable();
  // Counted before the readers are killed. A reader that has exited by itself has an exit code and
  // is left out, so a row with fewer than 6 networks was measured under less load.
  const reading = readers.filter(({ exitCode }) => exitCode === null).length;
  for (const reader of readers) reader.kill();
  console.log = print;
  // cpuUsage counts microseconds: 3,000,000 of them in 20 s give 0.15 of a processor.
  const processors = ((user + system) / 1e6 / MEASURED_SEC).toFixed(2);
  // The histogram holds nanoseconds, so 1e6 turns them into milliseconds.
  const p99 = (delay.percentile(99) / 1e6).toFixed(1);
  return `${reading} networks of 8 Mbit/s: ${processors} of a processor (0.2 allowed), event loop delay p99 ${p99} ms (10 allowed)`;
}

const [, , role, login = '', edge = ''] = process.argv;
// Does nothing when the module is merely imported for benchProvider, because the role argument is
// then absent or different.
if (role === RELAY_PROCESS) process.send?.(await relayNetworks(login, edge));
