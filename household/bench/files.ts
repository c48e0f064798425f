/**
 * Compares the speed of the local server's file responses with a dedicated web server, for the same files and
 * clients.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SEGMENT_TYPE, serveFile, serveFileWithRange } from '../../src/services/server/localServer/files.js';
import { freePort } from '../harness.js';
import { compareWithNginx, nginxIsMissing, startNginx } from './nginx.js';

const MIB = 1024 * 1024;
const SEGMENTS = 40;
const SEGMENT_BYTES = 2.5 * MIB; // two seconds of a broadcast channel
const RECORDING_MIB = 512;

/** Needs `nginx` and `curl`; prints a row for whole segments and one for ranges of a recording. */
export async function benchFiles(): Promise<void> {
  if (nginxIsMissing()) return;
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const server = createServer((req, res) => {
    const path = join(folder, req.url ?? '');
    void (req.headers.range
      ? serveFileWithRange(req, res, path, SEGMENT_TYPE)
      : serveFile(res, path, SEGMENT_TYPE));
  });
  const ports = { nginx: await freePort(), ours: await freePort() };
  const stopNginx = await startNginx(folder, ports.nginx, `listen 127.0.0.1:${ports.nginx}; root ${folder};`);
  try {
    await once(server.listen(ports.ours, '127.0.0.1'), 'listening');
    for (let n = 0; n < SEGMENTS; n++) writeFileSync(join(folder, `seg${n}.ts`), randomBytes(SEGMENT_BYTES));
    writeFileSync(join(folder, 'recording.ts'), randomBytes(RECORDING_MIB * MIB));

    await compareWithNginx('whole segments', ports, (port) =>
      Array.from({ length: SEGMENTS }, (_, n) => ({ url: `http://127.0.0.1:${port}/seg${n}.ts` })),
    );
    await compareWithNginx('1 MiB ranges', ports, (port) =>
      Array.from({ length: 100 }, (_, n) => {
        const first = ((n * 97) % RECORDING_MIB) * MIB;
        return { url: `http://127.0.0.1:${port}/recording.ts`, range: `${first}-${first + MIB - 1}` };
      }),
    );
  } finally {
    server.close();
    server.closeAllConnections();
    await stopNginx();
    rmSync(folder, { recursive: true, force: true });
  }
}
