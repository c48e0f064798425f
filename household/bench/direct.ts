/** Compares the speed of the direct listener with nginx. Both forward to the same local server. */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mintTicket } from '../backend/direct.js';
import { freePort } from '../harness.js';
import { compareWithNginx, nginxIsMissing, startNginx } from './nginx.js';

const SEGMENTS = 40; // fewer than the 60 requests that one address can send at once
const SEGMENT_BYTES = 2_621_440; // two seconds of a broadcast channel
const KEY = randomBytes(32);

export async function benchDirect(): Promise<void> {
  if (nginxIsMissing()) return;
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  for (let n = 0; n < SEGMENTS; n++) writeFileSync(join(folder, `part${n}.ts`), randomBytes(SEGMENT_BYTES));
  process.env.TREVIK_RECORDINGS_DIR = folder;
  // Imported here, because the benchmark of the tunnel must first set the port of the local server.
  const { LOCAL_PORT } = await import('../../src/services/core/localPort.js');
  const { startLocalServer, stopLocalServer } = await import('../../src/services/server/localServer.js');
  const { startDirectServer } = await import('../../src/services/away/directServer.js');
  const { generateP256, keyToPem, makeSelfSignedCert } = await import(
    '../../src/services/away/directCert.js'
  );

  const key = generateP256();
  const pair = { keyPem: keyToPem(key), certPem: await makeSelfSignedCert(key, ['bench.invalid']) };
  startLocalServer();
  const getCredentials = () => ({ deviceKey: KEY, deviceId: 'bench' });
  const listener = await startDirectServer({ port: 0, ...pair, getCredentials });
  const ports = { nginx: await freePort(), ours: listener.port };
  writeFileSync(join(folder, 'key'), pair.keyPem);
  writeFileSync(join(folder, 'certificate'), pair.certPem);
  const stopNginx = await startNginx(
    folder,
    ports.nginx,
    `listen 127.0.0.1:${ports.nginx} ssl; ssl_certificate certificate; ssl_certificate_key key;
     location / { proxy_pass http://127.0.0.1:${LOCAL_PORT}; }`,
  );
  const ticket = mintTicket(KEY, { u: 'bench', d: 'bench', s: 'direct', e: Date.now() / 1000 + 3600 });
  try {
    await compareWithNginx('segments over TLS', ports, (port) =>
      Array.from({ length: SEGMENTS }, (_, n) => ({
        url: `https://127.0.0.1:${port}/recording/1/part${n}.ts`,
        header: `Authorization: Bearer ${ticket}`,
      })),
    );
  } finally {
    await listener.close();
    stopLocalServer();
    await stopNginx();
    rmSync(folder, { recursive: true, force: true });
  }
}
