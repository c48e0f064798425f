/** The video and audio of the provider's networks, as live HLS segments. */
import { readFileSync } from 'node:fs';
import { Broadcast } from '../tuner/broadcast.js';
import { makeOnce } from '../tuner/programmes.js';

const LOOP_SEC = 32; // contains whole numbers of video frames (30 a second) and audio frames (46.875 a second)
const AAC_FRAME_SEC = 1024 / 48_000;
export const SEGMENT_SEC = 2;
const WINDOW_SEGMENTS = 15;
const PACKET = 188;

const picture = (size: string, bitrate: string) => [
  ...['-f', 'lavfi', '-i', `testsrc2=s=${size}:r=30:d=${LOOP_SEC}`, '-c:v', 'libx264', '-preset', 'veryfast'],
  ...['-pix_fmt', 'yuv420p', '-bf', '0', '-g', String(30 * SEGMENT_SEC), '-sc_threshold', '0'],
  ...['-b:v', bitrate, '-minrate', bitrate, '-maxrate', bitrate, '-bufsize', bitrate],
  ...['-x264-params', 'nal-hrd=cbr'],
];
const RECIPES = {
  '1080': picture('1920x1080', '8M'),
  '720': picture('1280x720', '1M'),
  sound: [
    ...['-f', 'lavfi', '-i', `sine=f=440:b=4:r=48000:d=${LOOP_SEC - AAC_FRAME_SEC}`], // the encoder adds a frame
    ...['-c:a', 'aac', '-b:a', '128k'],
  ],
} as const;

export type Rendition = keyof typeof RECIPES;

interface Loaded {
  broadcast: Broadcast;
  /** The tables of the transport stream, which every segment starts with. */
  tables: Buffer;
}

const loaded = new Map<string, Promise<Loaded>>();
const startedAt = Date.now();

export async function prepareBroadcasts(): Promise<void> {
  await Promise.all((Object.keys(RECIPES) as Rendition[]).map(load));
}

/** Returns the numbers of the segments that exist now. */
export function currentSegments(): number[] {
  const last = Math.floor((Date.now() - startedAt) / 1000 / SEGMENT_SEC) + WINDOW_SEGMENTS;
  return Array.from({ length: WINDOW_SEGMENTS }, (_, index) => last - WINDOW_SEGMENTS + index);
}

export async function segment(rendition: Rendition, number: number): Promise<Buffer> {
  const { broadcast, tables } = await load(rendition);
  const from = number * SEGMENT_SEC;
  return Buffer.concat([tables, broadcast.between(from, from + SEGMENT_SEC)]);
}

export function isRendition(name: string): name is Rendition {
  return name in RECIPES;
}

function load(rendition: Rendition): Promise<Loaded> {
  let loading = loaded.get(rendition);
  if (loading !== undefined) return loading;
  loading = makeOnce(`provider-${rendition}-2.ts`, [...RECIPES[rendition]]).then((path) => {
    const data = readFileSync(path);
    return { broadcast: new Broadcast(data, LOOP_SEC), tables: data.subarray(0, 3 * PACKET) };
  });
  loaded.set(rendition, loading);
  return loading;
}
