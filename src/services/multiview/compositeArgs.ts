/** Builds the command line of the ffmpeg that draws all tiles into one picture. */
import { join } from 'node:path';
import type { SlotRect } from './layouts.js';
import { CANVAS_H, CANVAS_W } from './layouts.js';
import { ACH, AR, FPS, FPS_RATIONAL, TILE_H, TILE_W } from './tileFormat.js';

export interface CompositeOptions {
  rects: readonly SlotRect[];
  /** The port of the tile server. */
  port: number;
  outDir: string;
  /** Puts the sound of this tile into the video, in place of one audio rendition per tile. */
  muxAudioSlot: number | null;
}

const SEG_SEC = 2;
const HLS_LIST_SIZE = 6;

/** Nothing needs to be probed in raw inputs. ffmpeg opens them one after another, so every probe would delay the start. */
const UNPROBED = '-analyzeduration 0 -probesize 32 -seekable 0 -i'.split(' ');
const VIDEO_INPUT =
  `-f rawvideo -pix_fmt yuv420p -video_size ${TILE_W}x${TILE_H} -framerate ${FPS_RATIONAL}`.split(' ');
const AUDIO_INPUT = `-f s16le -ar ${AR} -ac ${ACH}`.split(' ');
/** With more threads, the tiles would be drawn at the same time, and a small one could end up behind a large one. */
export const IN_ORDER = ['-filter_complex_threads', '1'];
const VIDEO_ENCODER =
  '-c:v libx264 -preset ultrafast -tune zerolatency -crf 26 -maxrate 6000k -bufsize 12000k -profile:v high -level 4.1';

export function buildCompositeArgs({ rects, port, outDir, muxAudioSlot }: CompositeOptions): string[] {
  const muxed = muxAudioSlot !== null && muxAudioSlot < rects.length ? muxAudioSlot : null;
  const tiles = [...rects.keys()];
  const audible = muxed === null ? tiles : [muxed];
  const renditions = tiles.map((tile) => `a:${tile},agroup:aud,name:slot${tile}`);
  const url = (endpoint: string) => `http://127.0.0.1:${port}/${endpoint}`;
  return [
    ...'-nostdin -hide_banner -loglevel fatal -progress pipe:1 -stats_period 2'.split(' '),
    ...tiles.flatMap((tile) => [...VIDEO_INPUT, ...UNPROBED, url(`tile${tile}`)]),
    ...tiles.flatMap((tile) => [...AUDIO_INPUT, ...UNPROBED, url(`tile${tile}a`)]),
    ...[...IN_ORDER, '-filter_complex', buildFilter(rects), '-map', '[vout]'],
    ...audible.flatMap((tile) => ['-map', `${rects.length + tile}:a:0`]),
    ...VIDEO_ENCODER.split(' '),
    ...['-g', String(Math.round(FPS * SEG_SEC)), '-force_key_frames', `expr:gte(t,n_forced*${SEG_SEC})`],
    ...`-c:a aac -b:a 128k -ar ${AR} -ac ${ACH}`.split(' '),
    ...`-f hls -hls_time ${SEG_SEC} -hls_list_size ${HLS_LIST_SIZE}`.split(' '),
    ...['-hls_flags', 'delete_segments+omit_endlist+temp_file'],
    ...['-var_stream_map', muxed === null ? ['v:0,agroup:aud', ...renditions].join(' ') : 'v:0,a:0'],
    ...['-master_pl_name', 'master.m3u8', '-hls_segment_filename', join(outDir, 'seg_%v_%d.ts')],
    join(outDir, 'stream_%v.m3u8'),
  ];
}

/**
 * Returns the filter graph that draws the scaled tiles in slot order on a black canvas. `xstack` copies the pictures.
 * `overlay` would blend them, which takes more processor time than everything else in the composite.
 */
export function buildFilter(rects: readonly SlotRect[]): string {
  const canvas = `color=c=black:size=${CANVAS_W}x${CANVAS_H}:rate=${FPS_RATIONAL},format=yuv420p[base]`;
  const tiles = rects.map(({ w, h }, i) => `[${i}:v]scale=${w}:${h},setsar=1,fps=${FPS_RATIONAL}[s${i}]`);
  const inputs = ['[base]', ...rects.map((_, i) => `[s${i}]`)];
  const places = ['0_0', ...rects.map(({ x, y }) => `${x}_${y}`)];
  return [
    canvas,
    ...tiles,
    `${inputs.join('')}xstack=inputs=${inputs.length}:layout=${places.join('|')}[vout]`,
  ].join(';');
}
