/** Knows which H.264 encoder this computer can really run. Only a trial counts: ffmpeg also lists encoders whose hardware is missing. */
import { statSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { appHome, platformEnv } from '../../config.js';
import { isQuitting } from '../../quit.js';
import { getHardwareEncoding } from '../core/userConfig.js';
import { asRecord, textOrNull } from '../util/records.js';
import { createStateFile } from '../util/stateFile.js';
import { createTaskQueue } from '../util/taskQueue.js';
import { runMediaProcess } from './mediaProcess.js';
import { resolveFfmpegBin } from './platform.js';

export type EncoderVerdict = 'unknown' | 'accelerated' | 'disabled' | 'fallback' | 'preferred';

/** Encoder name → whether its trial passed, in the order tried. */
type TrialRecord = Record<string, boolean>;

const SOFTWARE = 'libx264';
/**
 * In order of preference. macOS has no hardware candidate: its encoder damages the captions
 * and sustains about half as many streams as libx264.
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
const inTurn = createTaskQueue();

/** The best encoder that works here; libx264 when nothing else does. Late callers join the detection under way. */
export function detectBestEncoder(): Promise<string> {
  detection ??= detect();
  return detection;
}

/** Forgets the choice, so that the next detection follows the current setting. Running streams keep their encoder. */
export function resetEncoderSelection(): void {
  selected = null;
  detection = null;
  selectionRound++;
}

/** Streams need a whole hardware chain, not just an encoder: the chain's owner says when they have none. */
export function setStreamsInSoftwareProbe(probe: () => boolean): void {
  streamsInSoftware = probe;
}

/** The encoder that streams use; libx264 until detection has finished. */
export function selectedEncoder(): string {
  return selected === null || streamsInSoftware() ? SOFTWARE : selected;
}

/** Whether detection has finished: asked before anything is said about the encoder. */
export function encoderProbed(): boolean {
  return selected !== null;
}

/** Whether any hardware encoder passed its trial; null while none has been tried. */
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

/** One sentence for the status views. */
export function encoderSummary(): string {
  const verdict = encoderVerdict();
  if (verdict === 'unknown') return ENCODER_UNKNOWN_LABEL;
  return `${encoderLabel()} — ${VERDICT_REASONS[verdict]}`;
}

/** What a stored verdict belongs to. An AppImage is mounted elsewhere at every launch: there the path inside it and the size count. */
export function cacheKey(bin: string): string {
  const system = `${process.platform}/${process.arch}`;
  const mount = platformEnv.APPDIR;
  if (!mount || !bin.startsWith(`${mount}${sep}`)) return `${system}/${bin}`;
  return `${system}/appimage:${relative(mount, bin)}@${sizeOf(bin)}`;
}

export interface FfmpegResult {
  passed: boolean;
  /** The first line that ffmpeg wrote to its error output when it failed by itself. */
  complaint: string;
}

/**
 * Runs ffmpeg to see whether it can do something: passed means exit code 0 within the limit. Never rejects.
 * One run at a time: hardware that takes a single session would refuse a second one and be written off.
 */
export function tryFfmpeg(args: string[], limitMs: number): Promise<FfmpegResult> {
  return inTurn(async () => {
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
    if (round !== selectionRound) return detectBestEncoder(); // the setting has changed: the newer detection decides
    probed[encoder] = passed;
    if (passed) {
      winner = encoder;
      break;
    }
  }
  selected = winner;
  trials = probed;
  // At the end of a login session the trials are told to end as well, and a stored verdict is never renewed.
  if (candidates.length === all.length && !isQuitting())
    storedVerdicts.save({
      ...storedVerdicts.load(),
      [key]: { encoder: winner, probed, at: new Date().toISOString() },
    });
  const results = Object.entries(probed).map(([encoder, passed]) => `${encoder}=${passed ? 'ok' : 'no'}`);
  console.log(`[ffmpegCaps] encoder ${winner} (trial-encoded; ${results.join(' ')})`);
  return winner;
}

/** Five frames of a test picture to nowhere. */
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
