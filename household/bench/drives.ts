/** Compares how fast a film reaches a player from the agent's own disk and from another drive, which has its own process. */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SEGMENT_TYPE, serveFile } from '../../src/services/server/localServer/files.js';

const FILM_BYTES = 2e9;
const ROUNDS = 3;

/** Measures both drives by turns, and prints the best round of each. Needs `curl`. */
export async function benchDrives(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const [disk, empty, drive] = [join(folder, 'disk'), join(folder, 'empty'), join(folder, 'drive')];
  for (const path of [disk, empty, drive]) mkdirSync(path);
  const film = join(disk, 'film.ts');
  writeFileSync(film, '');
  truncateSync(film, FILM_BYTES);
  // The same files once more, as a drive of their own.
  execFileSync('mount', ['-t', 'overlay', 'drive', '-o', `lowerdir=${disk}:${empty}`, drive]);
  const server = createServer((req, res) => void serveFile(res, join(folder, req.url ?? ''), SEGMENT_TYPE));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  try {
    const best = new Map<string, { mbPerSecond: number; cpu: number }>();
    for (let round = 0; round < ROUNDS; round += 1)
      for (const place of ['disk', 'drive']) {
        const [startedAt, before] = [performance.now(), process.cpuUsage()];
        await once(spawn('curl', ['-so', '/dev/null', `http://127.0.0.1:${port}/${place}/film.ts`]), 'exit');
        const mbPerSecond = FILM_BYTES / 1000 / (performance.now() - startedAt);
        const { user, system } = process.cpuUsage(before);
        if (mbPerSecond < (best.get(place)?.mbPerSecond ?? 0)) continue;
        best.set(place, { mbPerSecond, cpu: (user + system) / 1e6 / (FILM_BYTES / 1e9) });
      }
    for (const [place, { mbPerSecond, cpu }] of best)
      console.log(
        `${place === 'disk' ? 'own disk' : 'other drive'}: ${mbPerSecond.toFixed(0)} MB/s, ${cpu.toFixed(2)} s of the agent's processor time for each GB`,
      );
  } finally {
    server.close();
    execFileSync('umount', ['-l', drive]);
    rmSync(folder, { recursive: true, force: true });
  }
}
