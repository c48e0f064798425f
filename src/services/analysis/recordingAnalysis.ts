/** Analyses a finished recording: one ffmpeg run finds the signals from which the commercial breaks are concluded. */
import { once } from 'node:events';
import { createWriteStream, rmSync } from 'node:fs';
import { mkdtemp, open, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { startMediaProcess } from '../media/mediaProcess.js';
import { computeMarkers } from './blackSilenceBreaks.js';
import { grayFrames, SAME_COLOURS, SAMPLED_PICTURES } from './grayFrames.js';
import { BACKGROUND_NICENESS, isHouseBusy } from './houseBusy.js';
import { logoBreaks, logoTimeline, partPresence } from './logoBreaks.js';
import { readCachedLogoMask, rememberLogoMask } from './logoCache.js';
import type { Marker } from './markers.js';
import type { EdgeBits, LogoMask, LogoPart } from './stationLogo.js';
import { EDGE_BITS_BYTES, LogoLearner, packedEdges } from './stationLogo.js';
import { StderrSignals } from './stderrSignals.js';

export interface AnalysisSignals {
  signals: StderrSignals;
  /** A file with the edges of every sampled picture, one after the other. */
  bitsPath: string;
  /** The number of pictures. */
  frames: number;
  /** The logo of this recording, if it has one. */
  mask: LogoMask | null;
}

export interface SkipVerdict {
  markers: Marker[];
  /** The recording's own logo, the one that its channel had before, or black and silent moments. */
  method: 'logo' | 'logo-cached' | 'black-silence';
  /** The number of parts of the logo; 0 without one. */
  parts: number;
}

/** The analysis was stopped because a recording or live stream has started. */
export class AnalysisPreempted extends Error {
  constructor() {
    super('a capture started; analysis stopped and re-queued');
  }
}

/**
 * An analysis fails when it gets no new picture for half the length of the recording, but at least for 20 minutes. As long as
 * it advances it may take longer, because that of a recording in 4K can take as long as the programme.
 */
const ANALYSIS_TIMEOUT_MIN_MS = 1_200_000;
const ANALYSIS_TIMEOUT_PER_S = 0.5;
const CAPTURE_ABORT_POLL_MS = 10_000;
/** The least share of pictures that must show a remembered logo. The station may have another one now. */
const CACHED_LOGO_MIN_ON_FRAC = 0.5;
const MAPS_PER_READ = 256;

/** The folders of the running analyses. They can be large, and nobody needs them after the agent has ended. */
const folders = new Set<string>();
process.on('exit', () => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

/** Rejects with `AnalysisPreempted` when a recording or live stream starts. */
export async function analyzeFile(
  path: string,
  durationSec: number | null,
  channel: string | null,
): Promise<SkipVerdict & Pick<AnalysisSignals, 'signals' | 'frames'>> {
  const folder = await mkdtemp(join(tmpdir(), 'trevik-skip-'));
  folders.add(folder);
  try {
    const found = await runFfmpegAnalysis(path, durationSec, join(folder, 'edges.bin'));
    const verdict = await verdictFromSignals(found, durationSec, channel);
    return { ...verdict, signals: found.signals, frames: found.frames };
  } finally {
    await rm(folder, { recursive: true, force: true });
    folders.delete(folder);
  }
}

/** Exported for the benchmark, which runs the same command without the agent. */
export function analysisArgs(path: string): string[] {
  const graph = [
    `[0:v:0]${SAME_COLOURS},split=2[a][b]`,
    '[a]blackdetect=d=0.3:pix_th=0.1,scale=w=160:h=90:flags=fast_bilinear,scdet=t=8,nullsink',
    `[b]${SAMPLED_PICTURES}[logo]`,
    '[0:a:0]silencedetect=n=-35dB:d=0.3,ebur128=framelog=verbose[sound]',
  ];
  return [
    ...['-hide_banner', '-nostdin', '-nostats'],
    // A damaged header would otherwise rebuild the filters for an impossible picture size.
    ...['-reinit_filter:v', '0', '-threads', '2', '-i', path],
    ...['-filter_complex', graph.join(';')],
    // An output, because ffmpeg 7 aborts when all outputs have ended before the sound, as with `anullsink`.
    ...['-map', '[sound]', '-f', 'null', '-'],
    ...['-map', '[logo]', '-fps_mode', 'passthrough', '-f', 'rawvideo', '-threads', '2', 'pipe:1'],
  ];
}

async function runFfmpegAnalysis(
  path: string,
  durationSec: number | null,
  bitsPath: string,
): Promise<AnalysisSignals> {
  const stop = new AbortController();
  const limitMs = Math.max(ANALYSIS_TIMEOUT_MIN_MS, (durationSec ?? 0) * ANALYSIS_TIMEOUT_PER_S * 1000);
  const limit = setTimeout(() => {
    stop.abort(new Error(`analysis timed out after ${Math.round(limitMs / 60_000)} min`));
  }, limitMs).unref();
  const watch = setInterval(() => {
    if (isHouseBusy()) stop.abort(new AnalysisPreempted());
  }, CAPTURE_ABORT_POLL_MS).unref();

  const signals = new StderrSignals();
  const learner = new LogoLearner();
  let frames = 0;
  async function* learnEdges(output: Readable): AsyncGenerator<EdgeBits> {
    for await (const frame of grayFrames(output)) {
      const bits = packedEdges(frame);
      learner.add(bits);
      frames += 1;
      limit.refresh();
      yield bits;
    }
  }
  try {
    const child = startMediaProcess('ffmpeg', analysisArgs(path), {
      niceness: BACKGROUND_NICENESS,
      signal: stop.signal,
      onErrorLine: (line) => signals.push(line),
    });
    if (!child.stdout) throw new Error('ffmpeg has no output');
    const [[code, killedBy]] = await Promise.all([
      once(child, 'close'),
      pipeline(child.stdout, learnEdges, createWriteStream(bitsPath), { signal: stop.signal }),
    ]);
    if (code !== 0) throw new Error(`ffmpeg exited ${code ?? killedBy}`);
  } catch (error) {
    throw stop.signal.aborted ? stop.signal.reason : error;
  } finally {
    clearTimeout(limit);
    clearInterval(watch);
  }
  return { signals, bitsPath, frames, mask: learner.finish() };
}

async function verdictFromSignals(
  found: AnalysisSignals,
  durationSec: number | null,
  channel: string | null,
): Promise<SkipVerdict> {
  const { signals, mask } = found;
  const own = mask && (await breaksByLogo(found, mask, durationSec));
  if (own) {
    if (channel !== null) rememberLogoMask(channel, mask);
    return { markers: own.markers, method: 'logo', parts: mask.parts.length };
  }
  const known = channel === null ? null : readCachedLogoMask(channel);
  const cached = known && (await breaksByLogo(found, known, durationSec));
  if (cached && cached.onShare >= CACHED_LOGO_MIN_ON_FRAC)
    return { markers: cached.markers, method: 'logo-cached', parts: known.parts.length };
  const markers = computeMarkers(signals.black, signals.silence, durationSec);
  return { markers, method: 'black-silence', parts: 0 };
}

/** Returns null when the recording does not show the logo, or shows it all the time. */
async function breaksByLogo(
  { signals, bitsPath, frames }: AnalysisSignals,
  { parts }: LogoMask,
  durationSec: number | null,
): Promise<{ markers: Marker[]; onShare: number } | null> {
  const times = signals.frameTimes.slice(0, frames);
  const logoOn = logoTimeline(await readPresence(bitsPath, times.length, parts));
  const { black, silence, scenes } = signals;
  const markers = logoBreaks({ times, logoOn, black, silence, scenes, durationSec });
  if (logoOn === null || markers === null) return null;
  return { markers, onShare: logoOn.reduce((sum, on) => sum + on, 0) / times.length };
}

/** Measures every part of a logo in the first `count` pictures. Other work runs between the reads. */
async function readPresence(
  bitsPath: string,
  count: number,
  parts: readonly LogoPart[],
): Promise<Float32Array[]> {
  const series = parts.map(() => new Float32Array(count));
  const block = Buffer.alloc(MAPS_PER_READ * EDGE_BITS_BYTES);
  const file = await open(bitsPath);
  try {
    for (let first = 0; first < count; first += MAPS_PER_READ) {
      await file.read(block, 0, block.length, first * EDGE_BITS_BYTES);
      for (let i = first; i < Math.min(count, first + MAPS_PER_READ); i += 1) {
        const bits = block.subarray((i - first) * EDGE_BITS_BYTES, (i - first + 1) * EDGE_BITS_BYTES);
        for (const [n, part] of parts.entries()) series[n]?.fill(partPresence(bits, part), i, i + 1);
      }
    }
  } finally {
    await file.close();
  }
  return series;
}
