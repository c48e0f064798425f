/** Tests that a quit ends the multiview of the whole agent. */
import { mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { processesOf, startAgent, stopAgents } from '../../household/harness.js';
import { removeFolder } from '../../household/removeFolder.js';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';

let box: TunerBox;
let home: string;
beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'mv-'));
  box = await startTunerBox({ ip: '127.9.0.2' });
});
afterEach(stopAgents);
afterAll(async () => {
  await box.close();
  await removeFolder(home);
});

test('a quit leaves no ffmpeg, tuner or folder of the multiview, and the next agent starts it again', async () => {
  const folders = () => readdirSync(home).filter((name) => name.startsWith('trevik-composite-'));
  for (const signal of ['SIGTERM', 'SIGINT'] as const) {
    const agent = await startAgent({ home, env: { HDHOMERUN_IP: box.ip, TMPDIR: home } });
    const url = `http://127.0.0.1:${agent.port}/composite`;
    const started = await fetch(`${url}/start?layout=2sym&channels=2.2,7.1`);
    expect(started.status).toBe(200);
    await agent.line('slot0:2.2] healthy');
    await agent.line('slot1:7.1] healthy');
    expect(folders()).toHaveLength(1);
    expect(box.busyTuners()).toHaveLength(2);
    expect(await agent.stop(signal)).toBe(0);
    expect(folders()).toEqual([]);
    await vi.waitFor(() => expect([processesOf(home), box.busyTuners()]).toEqual([[], []]));
  }
});
