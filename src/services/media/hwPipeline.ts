/** Knows whether a live stream's whole video chain (decode, deinterlace, scale, encode) runs in this computer's hardware. */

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
  /** The input arguments for a source codec; none where software decodes. */
  decodeArgs(codec: string): string[];
  deinterlace: string;
  /** A filter for a size in pixels; both may be expressions of the input's size `iw` and `ih`. */
  scale(width: number | string, height: number | string): string;
}

const QSV_DECODERS: Record<string, string> = { mpeg2video: 'mpeg2_qsv', h264: 'h264_qsv' };
const QUICK_SYNC: HwPipeline = {
  name: 'qsv',
  encoder: 'h264_qsv',
  decodeArgs(codec) {
    const decoder = QSV_DECODERS[codec];
    return decoder ? ['-hwaccel', 'qsv', '-hwaccel_output_format', 'qsv', '-c:v', decoder] : [];
  },
  deinterlace: 'vpp_qsv=deinterlace=2',
  scale: (width, height) => `vpp_qsv=w=${width}:h=${height}`,
};

const SAMPLE_LIMIT_MS = 20_000;
const TRIAL_LIMIT_MS = 25_000;

/** What was found out; with hardware encoding off nothing was tried, and the finding holds only as long as it stays off. */
let finding: { pipeline: HwPipeline | null; hardwareOn: boolean } | null = null;
let asking: Promise<HwPipeline | null> | null = null;

setStreamsInSoftwareProbe(() => isAnswered() && activeHwPipeline() === null);

/** The chain that has proven itself, or null: then software filters and libx264 do the work. */
export function activeHwPipeline(): HwPipeline | null {
  return getHardwareEncoding() ? (finding?.pipeline ?? null) : null;
}

/** Finds out once a run; late callers join. Never rejects. */
export function detectHardwarePipeline(): Promise<HwPipeline | null> {
  if (isAnswered()) return Promise.resolve(activeHwPipeline());
  asking ??= findOut().finally(() => {
    asking = null;
  });
  return asking;
}

/** The user's switch. Streams started from now follow it; `who` names the surface that was used, for the log. */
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

async function findOut(): Promise<HwPipeline | null> {
  if (config.hardwarePipeline?.trim().toLowerCase() === 'off') {
    console.log('[ffmpegCaps] hardware pipeline disabled by TREVIK_HW_PIPELINE=off');
    finding = { pipeline: null, hardwareOn: true };
    return null;
  }
  const encoder = await detectBestEncoder();
  const hardwareOn = getHardwareEncoding(); // read now: this is the setting that the encoder was chosen under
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

/** Runs the chain on a second of what tuners send: interlaced MPEG-2 in a transport stream. */
async function runsEndToEnd(chain: HwPipeline): Promise<boolean> {
  const quiet = ['-hide_banner', '-loglevel', 'error'];
  const sample = join(tmpdir(), `trevik-hwprobe-${process.pid}.ts`);
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=size=640x480:rate=30:duration=1'];
  const interlaced = ['-c:v', 'mpeg2video', '-flags', '+ilme+ildct', '-top', '1'];
  const filters = `${chain.deinterlace},${chain.scale(320, 240)}`;
  const input = [...chain.decodeArgs('mpeg2video'), '-i', sample];
  const output = ['-vf', filters, '-c:v', chain.encoder, '-frames:v', '5', '-f', 'null', '-'];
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
