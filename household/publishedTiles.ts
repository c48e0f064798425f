/** Keeps everything that the running multiview publishes, and measures what each tile showed and sounded like. */
import { spawn } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { SlotRect } from '../src/services/multiview/layouts.js';
import { FLASH_EVERY_SEC } from './tuner/programmes.js';

/** A frame of one tile. Luma and chroma each have the values of the darkest and the brightest pixel. */
export interface TileFrame {
  atSec: number;
  y: readonly [number, number];
  u: readonly [number, number];
  v: readonly [number, number];
}

interface Segment {
  /** "0" for the video, and "slot2" for the audio of the third tile. */
  rendition: string;
  /** In ms since 1970. */
  publishedAt: number;
  data: Buffer;
}

const COLLECT_EVERY_MS = 500;
const SEGMENT = /^seg_(0|slot\d)_(\d+)\.ts$/;
/** The encoder blurs the edge between two tiles. */
const EDGE_PX = 16;
const FLASH_LUMA = 200;

export class PublishedTiles {
  /** By path, oldest first. */
  readonly #segments = new Map<string, Segment>();
  readonly #timer: NodeJS.Timeout;

  /** `folder` returns the folder of the present composite. */
  constructor(folder: () => string | null) {
    this.#timer = setInterval(() => this.#collect(folder()), COLLECT_EVERY_MS);
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  /** Returns when the last segment was published, in ms since 1970. */
  latestAt(): number {
    return [...this.#segments.values()].at(-1)?.publishedAt ?? 0;
  }

  /** Returns the tile's frames in the segments that were published in this time, with the composite's own clock. */
  async frames({ x, y, w, h }: SlotRect, fromMs: number, toMs = Infinity): Promise<TileFrame[]> {
    const inner = `crop=${w - 2 * EDGE_PX}:${h - 2 * EDGE_PX}:${x + EDGE_PX}:${y + EDGE_PX}`;
    const filter = ['-vf', `${inner},signalstats,metadata=mode=print:file=-`];
    const printed = await measure(this.#published('0', fromMs, toMs), filter);
    return printed.split(/^frame:/m).flatMap((frame) => {
      const value = (name: string) => Number(new RegExp(`${name}[=:]([\\d.]+)`).exec(frame)?.[1]);
      const range = (plane: string) => [value(`${plane}MIN`), value(`${plane}MAX`)] as const;
      if (!frame.includes('YMIN')) return [];
      return [{ atSec: value('pts_time'), y: range('Y'), u: range('U'), v: range('V') }];
    });
  }

  /** Returns by how many ms the beep follows each flash of the tile. */
  async beepDelays(tile: SlotRect & { slot: number }, fromMs: number, toMs = Infinity): Promise<number[]> {
    const frames = await this.frames(tile, fromMs, toMs);
    const isLit = (frame: TileFrame | undefined) => frame !== undefined && frame.y[1] > FLASH_LUMA;
    const flashes = frames.filter((frame, index) => index > 0 && isLit(frame) && !isLit(frames[index - 1]));
    const silence = ['-af', 'silencedetect=n=-30dB:d=0.3,ametadata=mode=print:key=lavfi.silence_end:file=-'];
    const printed = await measure(this.#published(`slot${tile.slot}`, fromMs, toMs), silence);
    const beeps = [...printed.matchAll(/silence_end=([\d.]+)/g)].map(([, sec]) => Number(sec));
    // At both ends, the beep of a flash can be missing, or the flash of a beep.
    return flashes.flatMap(({ atSec }) =>
      beeps.map((beep) => (beep - atSec) * 1000).filter((ms) => Math.abs(ms) < (FLASH_EVERY_SEC * 1000) / 2),
    );
  }

  #published(rendition: string, fromMs: number, toMs: number): Buffer {
    const wanted = [...this.#segments.values()].filter(
      (segment) =>
        segment.rendition === rendition && segment.publishedAt >= fromMs && segment.publishedAt < toMs,
    );
    return Buffer.concat(wanted.map(({ data }) => data));
  }

  #collect(folder: string | null): void {
    if (folder === null || !existsSync(folder)) return;
    const found = readdirSync(folder).flatMap((name) => {
      const [, rendition = '', number = ''] = SEGMENT.exec(name) ?? [];
      const path = join(folder, name);
      return number === '' || this.#segments.has(path) ? [] : [{ path, rendition, number: Number(number) }];
    });
    for (const { path, rendition } of found.sort((a, b) => a.number - b.number))
      this.#segments.set(path, { rendition, publishedAt: Date.now(), data: readFileSync(path) });
  }
}

/** Returns what the filter has printed. */
async function measure(media: Buffer, filter: string[]): Promise<string> {
  const args = ['-v', 'fatal', '-copyts', '-f', 'mpegts', '-i', '-', ...filter, '-f', 'null', '-'];
  const process = spawn('ffmpeg', args, { stdio: ['pipe', 'pipe', 'inherit'] });
  process.stdin.on('error', () => {}); // ffmpeg may end before it has read everything
  process.stdin.end(media);
  return text(process.stdout);
}
