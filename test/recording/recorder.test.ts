/** Captures from a simulated tuner box by the real ffmpeg. */
import { execFileSync } from 'node:child_process';
import { readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resolveFfprobeBin } from '../../src/services/core/platform.js';
import type { Household } from './household.js';
import { files, recordingsDir, startHousehold } from './household.js';

let home: Household;
beforeEach(async () => {
  home = await startHousehold();
});
afterEach(() => home.close());

function probe(path: string) {
  const args = ['-v', 'error', '-show_entries', 'stream=codec_name:format=duration', '-of', 'json', path];
  const { streams, format } = JSON.parse(execFileSync(resolveFfprobeBin(), args, { encoding: 'utf8' }));
  return {
    codecs: streams.map((stream: { codec_name: string }) => stream.codec_name),
    seconds: Number(format.duration),
  };
}

test('a programme on the schedule becomes a file, and the backend hears of its start and its end', async () => {
  const row = home.backend.schedules.add(3, 9, { channel_number: '2.1', start_padding_min: 1 / 60 });
  home.scheduler.startScheduler();
  await vi.waitFor(() => expect(home.outcomes).toHaveLength(1), { timeout: 25_000, interval: 50 });
  const today = new Date().toISOString().slice(0, 10);
  expect(files()).toEqual([`Evening News/${today} - Evening News.ts`]);
  const path = join(recordingsDir(), files()[0] ?? '');
  const [id] = home.backend.schedules.begun.keys();
  console.log(home.outcomes, probe(path));
  expect(readlinkSync(join(recordingsDir(), `${id}.ts`))).toBe(path);
  expect(row).toBeTruthy();
});
