/** Takes pictures from a video file with ffmpeg, and measures them. Only keyframes are read. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { orNull } from '../../util/orNull.js';
import { asRecord, isRecord, numberOrNull } from '../../util/records.js';
import { createTaskQueue } from '../../util/taskQueue.js';
import type { MediaResult } from '../media/mediaProcess.js';
import { runMediaProcess } from '../media/mediaProcess.js';
import { grayFrames, SAME_COLOURS } from './grayFrames.js';
import { BACKGROUND_NICENESS } from './houseBusy.js';
import { LOGO_ON_SCORE, partPresence } from './logoBreaks.js';
import { roundToTenth } from './markers.js';
import type { LogoMask } from './stationLogo.js';
import { packedEdges } from './stationLogo.js';

export interface FrameProbe {
  width: number;
  height: number;
  interlaced: boolean;
  /** 0 when it is unknown. */
  durationSec: number;
}

/** The picture without black bars, in pixels. */
export interface CropRect {
  w: number;
  h: number;
  x: number;
  y: number;
}

/** The average brightness, and the brightness of the dark and the bright pixels, from 16 to 235. */
export interface LumaStats {
  yavg: number;
  ylow?: number;
  yhigh?: number;
}

/** The pictures of this many seconds are compared. */
export const WINDOW_SEC = 12;
export const MASTER_W = 960;
export const MASTER_H = 540;
const MASTER_QUALITY = '3'; // from 2, the best, to 31
const RUN_TIMEOUT_MS = 30_000;
const FIELD_ORDERS = ['tt', 'bb', 'tb', 'bt'];
const MIN_BAR_FRACTION = 0.02;
/** The share of the width and height that is kept. The edges of broadcast pictures are often dark. */
const EDGE_INSET = 0.975;
/** Keyframes are rare, so the logo is looked for somewhat before and after the window, too. */
const LOGO_GUARD_SEC = 6;

const waitForTurn = createTaskQueue();

/**
 * Runs a program at low priority. Two programs never start in the same turn of the event loop: each start can take 50 ms,
 * in which no request is answered.
 */
export async function runQuietly(
  program: 'ffmpeg' | 'ffprobe',
  args: readonly string[],
): Promise<MediaResult> {
  await waitForTurn(nextTurn);
  return runMediaProcess(program, args, { niceness: BACKGROUND_NICENESS, timeLimitMs: RUN_TIMEOUT_MS });
}

/** Returns null when the file has no video that can be read. */
export async function probe(file: string): Promise<FrameProbe | null> {
  const entries = 'stream=codec_type,width,height,sample_aspect_ratio,field_order:format=duration';
  const args = ['-v', 'error', '-select_streams', 'V:0', '-show_entries', entries, '-of', 'json', file];
  const { code, output } = await runQuietly('ffprobe', args);
  if (code !== 0) return null;
  const { streams, format } = asRecord(orNull(() => JSON.parse(output.toString('utf8'))));
  const [video] = Array.isArray(streams) ? streams.filter(isRecord) : [];
  const [width, height] = [numberOrNull(video?.width), numberOrNull(video?.height)];
  if (!video || !width || !height) return null;
  const interlaced = FIELD_ORDERS.includes(String(video.field_order));
  return { width, height, interlaced, durationSec: numberOrNull(asRecord(format).duration) ?? 0 };
}

/** Returns the arguments that read the keyframes of a window. */
function windowInput(file: string, at: number, seconds = WINDOW_SEC): string[] {
  return [
    ...['-v', 'info', '-nostdin', '-hide_banner', '-benchmark', '-skip_frame', 'nokey'],
    // The length belongs before the file: after it, the search for the most typical picture would read on beyond it.
    ...['-ss', at.toFixed(1), '-t', String(seconds), '-i', file, '-an', '-sn', '-dn', '-threads', '1'],
  ];
}

export interface Grab {
  /** Whether a picture was written. */
  ok: boolean;
  stats: LumaStats | null;
  /** Null when the picture had no bars. */
  crop: CropRect | null;
  /** The processor time that it took. */
  cpuSec: number;
}

/** Writes the most typical picture of a window as a JPEG, without black bars. */
export async function grab(file: string, video: FrameProbe, at: number, path: string): Promise<Grab> {
  // One field is enough, and shows no comb where something moves.
  const field = video.interlaced ? ['field=top'] : [];
  // The limit is for 8 bits per colour: in the 10 bits of many films, black is brighter than that. By default, the first
  // two pictures would be skipped, and some films have only one keyframe in a window.
  const detection = [...field, 'format=yuv420p', 'cropdetect=limit=24:round=2:reset=0:skip=0'].join(',');
  const bars = await runQuietly('ffmpeg', [...windowInput(file, at), '-vf', detection, '-f', 'null', '-']);
  const frameH = video.interlaced ? Math.floor(video.height / 2) : video.height;
  const crop = bars.code === 0 ? parseCropdetect(bars.errors, video.width, frameH) : null;
  const filters = [
    ...field,
    ...(crop ? [`crop=${crop.w}:${crop.h}:${crop.x}:${crop.y}`] : []),
    `scale=trunc(iw*sar/2)*2:${video.interlaced ? 'ih*2' : 'ih'}`,
    'setsar=1',
    `crop=trunc(iw*${EDGE_INSET}/2)*2:trunc(ih*${EDGE_INSET}/2)*2`,
    'thumbnail=n=24',
    `scale=${MASTER_W}:${MASTER_H}:force_original_aspect_ratio=increase:flags=lanczos`,
    `crop=${MASTER_W}:${MASTER_H}:(iw-${MASTER_W})/2:(ih-${MASTER_H})*0.3`, // heads are in the upper part
    'setsar=1,signalstats,metadata=mode=print',
  ];
  const output = ['-vf', filters.join(','), '-frames:v', '1', '-q:v', MASTER_QUALITY, '-y', path];
  const { code, errors } = await runQuietly('ffmpeg', [...windowInput(file, at), ...output]);
  return {
    ok: code === 0,
    stats: parseSignalstats(errors),
    crop,
    cpuSec: cpuOf(bars.errors) + cpuOf(errors),
  };
}

/** Returns the share of the pictures around a window that show the logo; null when there is none to look at. */
export async function logoShare(
  file: string,
  at: number,
  { parts }: LogoMask,
): Promise<{ share: number | null; cpuSec: number }> {
  const from = Math.max(0, at - LOGO_GUARD_SEC);
  const seconds = roundToTenth(at - from + WINDOW_SEC + LOGO_GUARD_SEC);
  const filter = `${SAME_COLOURS},scale=w=320:h=180:flags=area,format=gray`;
  const output = ['-vf', filter, '-fps_mode', 'passthrough', '-f', 'rawvideo', 'pipe:1'];
  const {
    code,
    output: raw,
    errors,
  } = await runQuietly('ffmpeg', [...windowInput(file, from, seconds), ...output]);
  const cpuSec = cpuOf(errors);
  if (code !== 0) return { share: null, cpuSec };
  let [pictures, shown] = [0, 0];
  for await (const frame of grayFrames([raw])) {
    const bits = packedEdges(frame);
    pictures += 1;
    if (parts.some((part) => partPresence(bits, part) >= LOGO_ON_SCORE)) shown += 1;
  }
  return { share: pictures > 0 ? shown / pictures : null, cpuSec };
}

/** Returns null when there are no bars. `width` and `height` are those of the picture that was searched. */
export function parseCropdetect(errors: string, width: number, height: number): CropRect | null {
  const last = [...errors.matchAll(/crop=(\d+):(\d+):(\d+):(\d+)/g)].at(-1)?.slice(1).map(Number);
  const [w = 0, h = 0, x = 0, y = 0] = last ?? [];
  if (w < width / 2 || h < height / 2) return null; // a dark scene
  const hasSideBars = (width - w) / width >= MIN_BAR_FRACTION;
  const hasTopBars = (height - h) / height >= MIN_BAR_FRACTION;
  if (!hasSideBars && !hasTopBars) return null;
  return {
    ...(hasSideBars ? { w, x } : { w: width, x: 0 }),
    ...(hasTopBars ? { h, y } : { h: height, y: 0 }),
  };
}

function parseSignalstats(errors: string): LumaStats | null {
  const last = (key: string) => {
    const values = [...errors.matchAll(new RegExp(String.raw`lavfi\.signalstats\.${key}=([\d.]+)`, 'g'))];
    return values.length > 0 ? Number(values.at(-1)?.[1]) : undefined;
  };
  const yavg = last('YAVG');
  return yavg === undefined ? null : { yavg, ylow: last('YLOW'), yhigh: last('YHIGH') };
}

/** Returns the processor time that ffmpeg has used, in seconds. */
function cpuOf(errors: string): number {
  const [, user, system] = /bench: utime=([\d.]+)s stime=([\d.]+)s/.exec(errors) ?? [];
  return Number(user ?? 0) + Number(system ?? 0);
}
