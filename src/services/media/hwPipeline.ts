/**
 * Finds out whether the whole video pipeline of a live stream (decode, deinterlace, scale, encode) runs in
 * this computer's hardware.
 */

import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { config } from '../../config.js';
import { updateTray } from '../core/agentState.js';
import { getHardwareEncoding, setHardwareEncoding } from '../core/userConfig.js';
import {
  detectBestEncoder,
  resetEncoderSelection,
  setStreamsInSoftwareProbe,
  tryFfmpeg,
} from './ffmpegCaps.js';

export interface HwPipeline {
  name: string;
  encoder: string;
  /** Makes each forced keyframe an IDR picture. Segments can only begin with one, and would otherwise be too long. */
  keyframeOptions: string[];
  /** Returns the input arguments for a source codec; empty when software decodes it. */
  decodeArgs(codec: string): string[];
  deinterlace: string;
  /** Returns a scale filter. Width and height are pixels or expressions of the input's size `iw` and `ih`. */
  scale(width: number | string, height: number | string): string;
}

const QSV_DECODERS: Record<string, string> = { mpeg2video: 'mpeg2_qsv', h264: 'h264_qsv' };
const QUICK_SYNC: HwPipeline = {
  name: 'qsv',
  encoder: 'h264_qsv',
  keyframeOptions: ['-forced_idr', '1'],
  decodeArgs(codec) {
    const decoder = QSV_DECODERS[codec];
    return decoder ? ['-hwaccel', 'qsv', '-hwaccel_output_format', 'qsv', '-c:v', decoder] : [];
  },
  deinterlace: 'vpp_qsv=deinterlace=2',
  scale: (width, height) => `vpp_qsv=w=${width}:h=${height}`,
};

const SAMPLE_LIMIT_MS = 20_000;
const TRIAL_LIMIT_MS = 25_000;

/**
 * The result. `hardwareOn` false means that nothing was tried because hardware encoding was off; the result
 * is then only valid while it stays off.
 */
let finding: { pipeline: HwPipeline | null; hardwareOn: boolean } | null = null;
let asking: Promise<HwPipeline | null> | null = null;

setStreamsInSoftwareProbe(() => isAnswered() && activeHwPipeline() === null);

/** Returns the pipeline that passed its trial; null means software filters and libx264. */
export function activeHwPipeline(): HwPipeline | null {
  return getHardwareEncoding() ? (finding?.pipeline ?? null) : null;
}

/** Tries the pipeline unless that has been done; concurrent callers share the trial. Never rejects. */
export function detectHardwarePipeline(): Promise<HwPipeline | null> {
  return isAnswered() ? Promise.resolve(activeHwPipeline()) : ask();
}

/**
 * Returns whether the pipeline has stopped working since it was tried, as after an update or a crash of the graphics driver.
 * The next streams then use software.
 */
export async function hasHardwareFailed(): Promise<boolean> {
  if (activeHwPipeline() === null || (await ask()) !== null) return false;
  updateTray();
  return true;
}

/**
 * Turns hardware encoding on or off for streams that start from now on. `who` says where the user changed it,
 * for the log.
 */
export function applyHardwareEncoding(enabled: boolean, who: string): void {
  setHardwareEncoding(enabled);
  resetEncoderSelection();
  const [state, encoder] = enabled ? ['on', 'the best working encoder'] : ['off', 'libx264'];
  console.log(`[${who}] hardware encoding ${state} — streams started from now use ${encoder}`);
  updateTray();
  void Promise.all([detectBestEncoder(), detectHardwarePipeline()]).then(updateTray);
}

function isAnswered(): boolean {
  return finding !== null && (finding.hardwareOn || !getHardwareEncoding());
}

function ask(): Promise<HwPipeline | null> {
  asking ??= findOut().finally(() => {
    asking = null;
  });
  return asking;
}

async function findOut(): Promise<HwPipeline | null> {
  if (config.hardwarePipeline?.trim().toLowerCase() === 'off') {
    console.log('[ffmpegCaps] hardware pipeline disabled by TREVIK_HW_PIPELINE=off');
    finding = { pipeline: null, hardwareOn: true };
    return null;
  }
  const encoder = await detectBestEncoder();
  const hardwareOn = getHardwareEncoding(); // read after the detection, which used this setting
  let pipeline: HwPipeline | null = null;
  if (encoder !== QUICK_SYNC.encoder) {
    console.log(`[ffmpegCaps] no hardware pipeline defined for ${encoder} — software filters`);
  } else if (await runsEndToEnd(QUICK_SYNC)) {
    pipeline = QUICK_SYNC;
    console.log(`[ffmpegCaps] hardware pipeline ${pipeline.name} usable end to end`);
  } else {
    console.log(
      `[ffmpegCaps] hardware pipeline ${QUICK_SYNC.name} FAILED its end-to-end trial — software filters`,
    );
  }
  finding = { pipeline, hardwareOn };
  return activeHwPipeline();
}

/** Runs the pipeline on one second of interlaced MPEG-2 in a transport stream, which is what tuners send. */
async function runsEndToEnd(chain: HwPipeline): Promise<boolean> {
  const quiet = ['-hide_banner', '-loglevel', 'error'];
  const sample = join(tmpdir(), `trevik-hwprobe-${process.pid}.ts`);
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=size=640x480:rate=30:duration=1'];
  const interlaced = ['-vf', 'setfield=tff', '-c:v', 'mpeg2video', '-flags', '+ilme+ildct'];
  const filters = `${chain.deinterlace},${chain.scale(320, 240)}`;
  const input = [...chain.decodeArgs('mpeg2video'), '-i', sample];
  const encoder = ['-c:v', chain.encoder, ...chain.keyframeOptions];
  const output = ['-vf', filters, ...encoder, '-frames:v', '5', '-f', 'null', '-'];
  try {
    const made = await tryFfmpeg(
      [...quiet, '-y', ...picture, ...interlaced, '-f', 'mpegts', sample],
      SAMPLE_LIMIT_MS,
    );
    if (!made.passed) return false;
    const { passed, complaint } = await tryFfmpeg([...quiet, ...input, ...output], TRIAL_LIMIT_MS);
    if (complaint !== '') console.log(`[ffmpegCaps] hw pipeline trial failed: ${complaint}`);
    return passed;
  } finally {
    await rm(sample, { force: true }).catch(() => {});
  }
}
