/*
 * Tests that the input arguments for a tuner let ffmpeg keep receiving when a broadcast changes
 * its stream PIDs. It generates two short transport streams, joins them into one broadcast, copies
 * that with the arguments under test and counts the pictures that arrive.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { tunerInputArgs } from '../../src/services/tuners/tunerUrl.js';

const folder = mkdtempSync(join(tmpdir(), 'tuner-url-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('ffmpeg goes on receiving a station that changes the PIDs of its picture and sound', () => {
  const parts = [0, 1].map((part) => {
    const file = join(folder, `${part}.ts`);
    const sources = ['-f', 'lavfi', '-i', 'testsrc2=s=320x240:r=30', '-f', 'lavfi', '-i', 'sine=r=48000'];
    // The second part starts its PIDs at 0x200 instead of 0x100 and carries a new table version,
    // which tells a receiver that the tables have changed.
    const tables = ['-mpegts_start_pid', String(0x100 * (part + 1)), '-tables_version', String(part)];
    // The second part is shifted by three seconds, the length of the first, so that the timestamps
    // continue across the join.
    const codecs = ['-t', '3', '-c:v', 'mpeg2video', '-c:a', 'ac3', '-output_ts_offset', String(part * 3)];
    execFileSync('ffmpeg', ['-v', 'error', ...sources, ...codecs, ...tables, file]);
    return readFileSync(file);
  });
  const [broadcast, recording] = [join(folder, 'broadcast.ts'), join(folder, 'recording.ts')];
  writeFileSync(broadcast, Buffer.concat(parts));
  execFileSync('ffmpeg', ['-v', 'error', ...tunerInputArgs(broadcast), '-c', 'copy', recording]);
  const packets = ['-count_packets', '-show_entries', 'stream=nb_read_packets', '-of', 'csv=p=0'];
  const pictures = execFileSync('ffprobe', ['-v', 'error', '-select_streams', 'v', ...packets, recording]);
  // Two parts of 3 seconds at 30 pictures per second make 180. Losing the second part would leave
  // about 90, while the limit of 170 tolerates a few missing at the join.
  expect(Number(/\d+/.exec(pictures.toString()))).toBeGreaterThan(170);
});
