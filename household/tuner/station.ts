/** Makes the broadcast of a station that shows its logo during programmes and hides it during commercials. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createRandom } from '../random.js';

/** A part of the broadcast. `black` is also silent. */
export type Stretch = [kind: 'programme' | 'commercials' | 'black', seconds: number];

interface Shape {
  x: number;
  y: number;
  w: number;
  h: number;
  gray: number;
  dx: number;
  dy: number;
}

const [W, H, FPS] = [320, 180, 10];
const LOGO_GRAY = 235;
const LOGO = logoPixels();

export function secondsOf(plan: readonly Stretch[]): number {
  return plan.reduce((sum, [, seconds]) => sum + seconds, 0);
}

/** Writes the broadcast to a file. `output` are ffmpeg's arguments for the codecs. */
export async function makeStation(path: string, plan: readonly Stretch[], output: string[]): Promise<void> {
  const picture = `-v error -y -f rawvideo -pix_fmt gray -s ${W}x${H} -r ${FPS} -i -`.split(' ');
  const sound = ['-f', 'lavfi', '-i', `anoisesrc=a=0.3:c=pink:r=48000:d=${secondsOf(plan)}`];
  const filter = ['-af', `volume=0:enable='${blackTimes(plan)}'`, '-pix_fmt', 'yuv420p'];
  const ffmpeg = spawn('ffmpeg', [...picture, ...sound, ...filter, ...output, path], {
    stdio: ['pipe', 'inherit', 'inherit'],
  });
  const ended = once(ffmpeg, 'close');
  for (const frame of pictures(plan)) if (!ffmpeg.stdin.write(frame)) await once(ffmpeg.stdin, 'drain');
  ffmpeg.stdin.end();
  const [code] = await ended;
  if (code !== 0) throw new Error(`ffmpeg exited ${code}`);
}

/** Shots of moving rectangles: long ones in programmes, short ones in commercials. */
function* pictures(plan: readonly Stretch[]): Generator<Buffer> {
  const random = createRandom(1);
  for (const [kind, seconds] of plan) {
    let shapes: Shape[] = [];
    let background = 0;
    let left = 0;
    for (let frame = 0; frame < Math.round(seconds * FPS); frame += 1) {
      const picture = Buffer.alloc(W * H);
      if (kind !== 'black') {
        if (left <= 0) {
          left = FPS * (kind === 'programme' ? 12 + random() * 14 : 1.2 + random() * 2);
          background = 30 + random() * 170;
          shapes = Array.from({ length: 14 }, () => randomShape(random));
        }
        left -= 1;
        picture.fill(background);
        for (const shape of shapes) draw(picture, shape);
      }
      if (kind === 'programme')
        for (const pixel of LOGO) picture[pixel] = (picture[pixel] ?? 0) * 0.45 + LOGO_GRAY * 0.55;
      yield picture;
    }
  }
}

function randomShape(random: () => number): Shape {
  return {
    x: random() * W,
    y: random() * H,
    w: 10 + random() * 80,
    h: 8 + random() * 60,
    gray: 40 + random() * 180,
    dx: (random() - 0.5) * 16,
    dy: (random() - 0.5) * 10,
  };
}

/** Draws a shape and moves it. A shape that leaves the picture comes back on the other side. */
function draw(picture: Buffer, shape: Shape): void {
  shape.x = wrap(shape.x + shape.dx, -shape.w, W);
  shape.y = wrap(shape.y + shape.dy, -shape.h, H);
  const [left, right] = [Math.max(0, shape.x), Math.min(W, shape.x + shape.w)].map(Math.floor);
  if (left === undefined || right === undefined || right <= left) return;
  for (let y = Math.max(0, Math.floor(shape.y)); y < Math.min(H, shape.y + shape.h); y += 1)
    picture.fill(shape.gray, y * W + left, y * W + right);
}

function wrap(value: number, least: number, most: number): number {
  if (value < least) return most;
  return value > most ? least : value;
}

/** A framed letter in the lower right corner. */
function logoPixels(): number[] {
  const pixels: number[] = [];
  for (let y = 0; y < 14; y += 1)
    for (let x = 0; x < 26; x += 1) {
      const isFrame = y < 2 || y > 11 || x < 2 || x > 23;
      const isLetter = (x > 6 && x < 10) || Math.abs(x - 10 - Math.abs(y - 7)) < 2;
      if (isFrame || isLetter) pixels.push((150 + y) * W + 280 + x);
    }
  return pixels;
}

function blackTimes(plan: readonly Stretch[]): string {
  let at = 0;
  const spans = plan.map(([kind, seconds]) => {
    at += seconds;
    return kind === 'black' ? `between(t,${at - seconds},${at})` : '0';
  });
  return spans.join('+');
}
