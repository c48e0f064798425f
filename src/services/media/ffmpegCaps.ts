/**
 * Finds the H.264 encoder that works on this computer. It tries them, because ffmpeg also lists encoders
 * whose hardware is missing.
 */
import { statSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { appHome, platformEnv } from '../../config.js';
import { isQuitting } from '../../quit.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';
import { createTaskQueue } from '../../util/taskQueue.js';
import { getHardwareEncoding } from '../core/userConfig.js';
import { runMediaProcess } from './mediaProcess.js';
import { resolveFfmpegBin } from './platform.js';

export type EncoderVerdict = 'unknown' | 'accelerated' | 'disabled' | 'fallback' | 'preferred';

/** Whether each encoder passed its trial, in the order tried. */
type TrialRecord = Record<string, boolean>;

const SOFTWARE = 'libx264';
/**
 * The encoders in order of preference. macOS has no hardware encoder here, because Apple's damages the
 * captions and supports about half as many streams as libx264.
 */
const CANDIDATES: Partial<Record<NodeJS.Platform, string[]>> = {
  win32: ['h264_nvenc', 'h264_qsv', 'h264_amf', 'h264_mf', SOFTWARE],
  linux: ['h264_nvenc', 'h264_vaapi', 'h264_qsv', SOFTWARE],
};

export const ENCODER_LABELS: Record<string, string> = {
  h264_videotoolbox: 'VideoToolbox',
  h264_qsv: 'Quick Sync',
  h264_nvenc: 'NVENC',
  h264_amf: 'AMD AMF',
  h264_mf: 'Media Foundation',
  h264_vaapi: 'VAAPI',
  libx264: 'libx264',
};
export const ENCODER_UNKNOWN_LABEL = "Couldn't determine which encoder is in use";
export const PREFERRED_SOFTWARE_REASON: Partial<Record<NodeJS.Platform, string>> = {
  darwin:
    "software by design on Mac — Apple's hardware encoder drops the broadcast's A/53 data and holds fewer streams at once",
};

const VERDICT_REASONS: Record<Exclude<EncoderVerdict, 'unknown'>, string> = {
  accelerated: 'hardware accelerated',
  disabled: 'hardware encoding is turned off in the tray',
  fallback: 'no working hardware encoder on this machine, encoding in software',
  preferred: PREFERRED_SOFTWARE_REASON[process.platform] ?? 'the best encoder available here',
};

const TRIAL_LIMIT_MS = 15_000;

/** The outcome of earlier trials, by `cacheKey`. */
const storedVerdicts = createStateFile({
  path: () => join(appHome(), '.trevik', 'encoder-capability.json'),
  parse: asRecord,
  toText: (verdicts) => `${JSON.stringify(verdicts, null, 2)}\n`,
  onWriteError: (error) => console.warn('[ffmpegCaps] could not persist encoder cache', error),
});
let selected: string | null = null;
let trials: TrialRecord | null = null;
let detection: Promise<string> | null = null;
let selectionRound = 0;
let streamsInSoftware = () => false;
const enqueue = createTaskQueue();

/** Returns the best encoder that works here. Concurrent callers share one detection. */
export function detectBestEncoder(): Promise<string> {
  detection ??= detect();
  return detection;
}

/**
 * Forgets the chosen encoder, so that the next detection uses the current setting. Running streams keep their
 * encoder.
 */
export function resetEncoderSelection(): void {
  selected = null;
  detection = null;
  selectionRound++;
}

/**
 * Sets the function that says whether streams encode in software although a hardware encoder works: streams
 * need decoder and filters in hardware, too.
 */
export function setStreamsInSoftwareProbe(probe: () => boolean): void {
  streamsInSoftware = probe;
}

/** Returns the encoder that streams use: libx264 until detection has finished. */
export function selectedEncoder(): string {
  return selected === null || streamsInSoftware() ? SOFTWARE : selected;
}

/** True when detection has finished. */
export function encoderProbed(): boolean {
  return selected !== null;
}

/** Returns whether a hardware encoder passed its trial; null when none has been tried. */
export function hardwareEncoderFound(system = process.platform): boolean | null {
  const hardware = candidatesOf(system).filter((encoder) => encoder !== SOFTWARE);
  if (trials === null || hardware.length === 0) return null;
  const results = hardware.map((encoder) => trials?.[encoder]);
  if (results.includes(true)) return true;
  return results.includes(undefined) ? null : false;
}

export function hardwareEncodingIsAChoice(system = process.platform): boolean {
  return candidatesOf(system).length > 1;
}

export function hardwareEncodingLabel(system = process.platform): string {
  return `Use hardware encoding (${system === 'linux' ? 'VA-API' : 'Quick Sync'} / NVENC)`;
}

export function encoderVerdict(): EncoderVerdict {
  if (!encoderProbed()) return 'unknown';
  if (selectedEncoder() !== SOFTWARE) return 'accelerated';
  if (!hardwareEncodingIsAChoice()) return 'preferred';
  return getHardwareEncoding() ? 'fallback' : 'disabled';
}

export function encoderLabel(): string {
  if (!encoderProbed()) return ENCODER_UNKNOWN_LABEL;
  return ENCODER_LABELS[selectedEncoder()] ?? selectedEncoder();
}

/** Returns one sentence for the status views. */
export function encoderSummary(): string {
  const verdict = encoderVerdict();
  if (verdict === 'unknown') return ENCODER_UNKNOWN_LABEL;
  return `${encoderLabel()} — ${VERDICT_REASONS[verdict]}`;
}

/**
 * Returns the key under which a trial's result is stored. An AppImage is mounted at a different path at every
 * launch, so its key is the path inside it and the file size.
 */
export function cacheKey(bin: string): string {
  const system = `${process.platform}/${process.arch}`;
  const mount = platformEnv.APPDIR;
  if (!mount || !bin.startsWith(`${mount}${sep}`)) return `${system}/${bin}`;
  return `${system}/appimage:${relative(mount, bin)}@${sizeOf(bin)}`;
}

export interface FfmpegResult {
  passed: boolean;
  /**
   * The first line that ffmpeg wrote to its standard error; empty when it passed, timed out or did not start.
   */
  complaint: string;
}

/**
 * Runs ffmpeg to find out whether it supports something. `passed` is true when it ended with code 0 in time.
 * Never rejects. The runs are queued, because some hardware allows only one session and would refuse a
 * second.
 */
export function tryFfmpeg(args: string[], limitMs: number): Promise<FfmpegResult> {
  return enqueue(async () => {
    const { code, errors } = await runMediaProcess('ffmpeg', args, { timeLimitMs: limitMs });
    const [complaint = ''] = code === 0 || code === null ? [] : errors.split('\n');
    return { passed: code === 0, complaint };
  });
}

function candidatesOf(system: NodeJS.Platform): string[] {
  return CANDIDATES[system] ?? [SOFTWARE];
}

async function detect(): Promise<string> {
  const round = selectionRound;
  const key = cacheKey(resolveFfmpegBin());
  const all = candidatesOf(process.platform);
  const candidates = getHardwareEncoding() ? all : [SOFTWARE];
  const stored = readStored(key);
  if (stored !== null && candidates.includes(stored.encoder)) {
    trials = stored.probed;
    selected = stored.encoder;
    console.log(`[ffmpegCaps] encoder ${selected} (cached)`);
    return selected;
  }
  const probed: TrialRecord = {};
  let winner = SOFTWARE;
  for (const encoder of candidates) {
    const passed = await trialEncode(encoder);
    // The setting has changed, so the newer detection decides.
    if (round !== selectionRound) return detectBestEncoder();
    probed[encoder] = passed;
    if (passed) {
      winner = encoder;
      break;
    }
  }
  selected = winner;
  trials = probed;
  // At the end of a login session ffmpeg is told to end as well. Such a result must not be stored, because
  // stored results are never renewed.
  if (candidates.length === all.length && !isQuitting())
    storedVerdicts.save({
      ...storedVerdicts.load(),
      [key]: { encoder: winner, probed, at: new Date().toISOString() },
    });
  const results = Object.entries(probed).map(([encoder, passed]) => `${encoder}=${passed ? 'ok' : 'no'}`);
  console.log(`[ffmpegCaps] encoder ${winner} (trial-encoded; ${results.join(' ')})`);
  return winner;
}

/** Encodes five frames of a test picture and discards them. */
async function trialEncode(encoder: string): Promise<boolean> {
  const source = ['-f', 'lavfi', '-i', 'testsrc=size=320x240:rate=10', '-frames:v', '5'];
  const args = ['-hide_banner', '-loglevel', 'error', ...source, '-c:v', encoder, '-f', 'null', '-'];
  const { passed, complaint } = await tryFfmpeg(args, TRIAL_LIMIT_MS);
  if (complaint !== '') console.log(`[ffmpegCaps] ${encoder} unusable: ${complaint}`);
  return passed;
}

function readStored(key: string): { encoder: string; probed: TrialRecord | null } | null {
  const entry = asRecord(storedVerdicts.load()[key]);
  const encoder = textOrNull(entry.encoder);
  if (encoder === null) return null;
  const probed = Object.entries(asRecord(entry.probed)).filter(
    (result): result is [string, boolean] => typeof result[1] === 'boolean',
  );
  return { encoder, probed: probed.length > 0 ? Object.fromEntries(probed) : null };
}

function sizeOf(path: string): number | 'unknown' {
  try {
    return statSync(path).size;
  } catch {
    return 'unknown';
  }
}
