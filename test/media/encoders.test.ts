import {
  chmodSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeShell } from '../../src/shell/fake.js';

/**
 * Replaces ffmpeg and simulates the hardware: encoders in the file `working` pass, the other hardware
 * encoders fail. While the file `hold` exists, hardware trials do not end. Everything else is passed on to
 * the real ffmpeg.
 */
const BENCH = `#!/bin/sh
here=$(dirname "$0")
echo "$*" >> "$here/runs"
case "$*" in *-c:v\\ h264_*) ;; *) exec ffmpeg "$@" ;; esac
while [ -e "$here/hold" ]; do sleep 0.02; done
for encoder in $(cat "$here/working"); do
  case "$*" in *"-c:v $encoder "*) exit 0 ;; esac
done
echo "Cannot load the driver" >&2
exit 1
`;

const system = process.platform;
const pretend = (platform: string) => Object.defineProperty(process, 'platform', { value: platform });
const state = join(homedir(), '.trevik');
const cache = join(state, 'encoder-capability.json');
let bench: string;
let caps: typeof import('../../src/services/media/ffmpegCaps.js');
let pipeline: typeof import('../../src/services/media/hwPipeline.js');

/** Starts a new run of the agent on a computer where these hardware encoders work. */
async function start(platform: string, ...working: string[]): Promise<void> {
  pretend(platform);
  writeFileSync(join(bench, 'working'), working.join(' '));
  vi.resetModules();
  vi.doMock('../../src/services/media/platform.js', async (original) => ({
    ...(await original<typeof import('../../src/services/media/platform.js')>()),
    resolveFfmpegBin: () => join(bench, 'ffmpeg'),
  }));
  caps = await import('../../src/services/media/ffmpegCaps.js');
  pipeline = await import('../../src/services/media/hwPipeline.js');
}

/** Returns the encoders tried since the last call, in order. */
function tried(): string[] {
  const runs = existsSync(join(bench, 'runs')) ? readFileSync(join(bench, 'runs'), 'utf8') : '';
  rmSync(join(bench, 'runs'), { force: true });
  return [...runs.matchAll(/-c:v (\w+) -f null/g)].map((run) => run[1] ?? '');
}

beforeEach(() => {
  bench = mkdtempSync(join(tmpdir(), 'bench-'));
  writeFileSync(join(bench, 'ffmpeg'), BENCH);
  chmodSync(join(bench, 'ffmpeg'), 0o755);
});

afterEach(() => {
  vi.useRealTimers();
  pretend(system);
  rmSync(state, { recursive: true, force: true });
  delete process.env.TREVIK_HW_PIPELINE;
  delete process.env.APPDIR;
});

test('chooses the first encoder that passes its trial, stores it for the next run and shows its name', async () => {
  await start('win32', 'h264_qsv');
  expect([caps.selectedEncoder(), caps.encoderSummary()]).toEqual(['libx264', caps.ENCODER_UNKNOWN_LABEL]);
  expect(await Promise.all([caps.detectBestEncoder(), caps.detectBestEncoder()])).toEqual([
    'h264_qsv',
    'h264_qsv',
  ]);
  expect(tried()).toEqual(['h264_nvenc', 'h264_qsv']);
  expect(caps.encoderSummary()).toBe('Quick Sync — hardware accelerated');
  expect(caps.hardwareEncoderFound()).toBe(true);

  await start('win32');
  expect(await caps.detectBestEncoder()).toBe('h264_qsv');
  expect(tried()).toEqual([]);
});

test('uses libx264 after a real trial when no hardware encoder works', async () => {
  await start('linux');
  expect(await caps.detectBestEncoder()).toBe('libx264');
  expect(JSON.parse(readFileSync(cache, 'utf8'))).toMatchObject({
    [caps.cacheKey(join(bench, 'ffmpeg'))]: {
      encoder: 'libx264',
      probed: { h264_nvenc: false, h264_vaapi: false, h264_qsv: false, libx264: true },
    },
  });
  expect([caps.encoderVerdict(), caps.hardwareEncoderFound()]).toEqual(['fallback', false]);
});

test('prefers software encoding on macOS', async () => {
  await start('darwin', 'h264_videotoolbox');
  expect(await caps.detectBestEncoder()).toBe('libx264');
  expect(caps.encoderVerdict()).toBe('preferred');
  expect(caps.encoderSummary()).toMatch(/^libx264 — software by design on Mac/);
  expect([caps.hardwareEncodingIsAChoice(), caps.hardwareEncoderFound()]).toEqual([false, null]);
});

test('treats a trial that hangs as failed', async () => {
  await start('linux', 'h264_nvenc', 'h264_vaapi', 'h264_qsv');
  writeFileSync(join(bench, 'hold'), '');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const answer = caps.detectBestEncoder();
  await vi.advanceTimersByTimeAsync(50_000);
  expect(await answer).toBe('libx264');
});

test('uses libx264 when hardware encoding is turned off during the trials', async () => {
  await start('linux', 'h264_qsv');
  writeFileSync(join(bench, 'hold'), '');
  const first = caps.detectBestEncoder();
  await vi.waitUntil(() => existsSync(join(bench, 'runs')));
  pipeline.applyHardwareEncoding(false, 'tray');
  rmSync(join(bench, 'hold'));
  expect(await first).toBe('libx264');
  expect([caps.selectedEncoder(), caps.encoderVerdict()]).toEqual(['libx264', 'disabled']);
  expect(existsSync(cache)).toBe(false); // an interrupted trial must not be stored
});

test('does not store trials that the end of the login session interrupted', async () => {
  await start('linux', 'h264_qsv');
  const desktop = createFakeShell();
  (await import('../../src/shell/index.js')).setShell(desktop);
  (await import('../../src/quit.js')).installQuit([], []);
  writeFileSync(join(bench, 'hold'), '');
  const answer = caps.detectBestEncoder();
  await vi.waitUntil(() => existsSync(join(bench, 'runs')));
  desktop.lifecycle.quit();
  writeFileSync(join(bench, 'working'), '');
  rmSync(join(bench, 'hold'));
  expect(await answer).toBe('libx264');
  expect(existsSync(cache)).toBe(false);
});

test('turning hardware encoding off and on takes effect for the next stream', async () => {
  await start('linux', 'h264_qsv');
  expect(await pipeline.detectHardwarePipeline()).toMatchObject({ encoder: 'h264_qsv' });
  pipeline.applyHardwareEncoding(false, 'tray');
  expect(pipeline.activeHwPipeline()).toBeNull();

  await start('linux', 'h264_qsv');
  expect(await pipeline.detectHardwarePipeline()).toBeNull();
  expect([caps.encoderVerdict(), caps.hardwareEncoderFound()]).toEqual(['disabled', null]);
  tried();
  pipeline.applyHardwareEncoding(true, 'glance');
  await vi.waitUntil(() => pipeline.activeHwPipeline() !== null);
  expect(caps.encoderVerdict()).toBe('accelerated');
  expect(tried()).toEqual([]); // the stored result was used
});

test('the pipeline is not used any more when a stream has failed and the driver does not work', async () => {
  await start('linux', 'h264_qsv');
  expect(await pipeline.detectHardwarePipeline()).not.toBeNull();
  writeFileSync(join(bench, 'working'), '');
  expect(await pipeline.hasHardwareFailed()).toBe(true);
  expect(pipeline.activeHwPipeline()).toBeNull();
  expect(caps.encoderVerdict()).toBe('fallback');
});

test('does not report acceleration when only the encoder, but not the whole pipeline, runs in hardware', async () => {
  await start('linux', 'h264_nvenc');
  expect(await pipeline.detectHardwarePipeline()).toBeNull();
  expect([caps.encoderVerdict(), caps.encoderLabel()]).toEqual(['fallback', 'libx264']);
});

test('tries the pipeline on interlaced MPEG-2 and deletes the sample afterwards', async () => {
  const samples = () => readdirSync(tmpdir()).filter((name) => name === `trevik-hwprobe-${process.pid}.ts`);
  await start('linux', 'h264_qsv');
  await caps.detectBestEncoder();
  writeFileSync(join(bench, 'hold'), '');
  const answer = pipeline.detectHardwarePipeline();
  await vi.waitUntil(() =>
    readFileSync(join(bench, 'runs'), 'utf8').includes('vpp_qsv=deinterlace=2,vpp_qsv=w=320:h=240'),
  );
  expect(samples()).toHaveLength(1);
  writeFileSync(join(bench, 'working'), '');
  rmSync(join(bench, 'hold'));
  expect(await answer).toBeNull();
  expect(samples()).toEqual([]);
});

test('starts no trial when TREVIK_HW_PIPELINE is off', async () => {
  process.env.TREVIK_HW_PIPELINE = ' OFF ';
  await start('linux', 'h264_qsv');
  expect(await pipeline.detectHardwarePipeline()).toBeNull();
  expect(tried()).toEqual([]);
});

test('an AppImage keeps its stored result when it is mounted elsewhere', async () => {
  await start('linux');
  process.env.APPDIR = bench;
  const key = `linux/${process.arch}/appimage:ffmpeg@${BENCH.length}`;
  expect(caps.cacheKey(join(bench, 'ffmpeg'))).toBe(key);
  expect(caps.cacheKey(join(bench, 'none'))).toMatch(/appimage:none@unknown$/);
  expect(caps.cacheKey('/usr/bin/ffmpeg')).toBe(`linux/${process.arch}//usr/bin/ffmpeg`);
});

test('an old ffmpeg gets the older name of an option, and no filter that it may lack', async () => {
  await start('linux');
  writeFileSync(
    join(bench, 'ffmpeg'),
    '#!/bin/sh\n[ "$1" = -h ] && echo "-vsync  video sync method" || echo "$*"\n',
  );
  const { learnFfmpegOptions, runMediaProcess } = await import('../../src/services/media/mediaProcess.js');
  await learnFfmpegOptions();
  const args = ['-fps_mode', 'passthrough', '-vf', 'fps=source_fps,yadif'];
  const { output } = await runMediaProcess('ffmpeg', args);
  expect(output.toString()).toBe('-vsync passthrough -vf null,yadif\n');
});
