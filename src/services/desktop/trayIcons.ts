/** Draws the tray icons: a shape for the state of the agent, and a dot for unread alerts. */
import type { Bitmap } from '../../shell/types.js';

export type TrayGlyph = 'ok' | 'recording' | 'error';

/** Returns the distance of a point to the shape, which is negative inside it. The icon is a square with side 1. */
type Shape = (x: number, y: number) => number;
type Colour = readonly [red: number, green: number, blue: number];

const SIZE = 32;
/** Edges are smoothed over one pixel. A dark rim makes every colour visible on a light panel. */
const EDGE = 1 / SIZE;
const RIM = 1.4 / SIZE;
const RIM_COLOUR: Colour = [12, 12, 12];
const BADGE_COLOUR: Colour = [255, 255, 255];
const BADGE = { x: 0.83, y: 0.17, radius: 0.15 };

const GLYPHS: Record<TrayGlyph, { shape: Shape; colour: Colour }> = {
  ok: { shape: disc(0.5, 0.5, 0.34), colour: [34, 197, 94] },
  recording: {
    shape: (x, y) => Math.min(disc(0.5, 0.5, 0.17)(x, y), Math.abs(disc(0.5, 0.5, 0.37)(x, y)) - 0.055),
    colour: [251, 191, 36],
  },
  error: {
    shape: polygon([
      [0.5, 0.09],
      [0.95, 0.86],
      [0.05, 0.86],
    ]),
    colour: [239, 68, 68],
  },
};

const drawn = new Map<string, Bitmap>();

export function trayGlyphImage(glyph: TrayGlyph, badged = false): Bitmap {
  const key = badged ? `${glyph}+badge` : glyph;
  const bitmap = drawn.get(key) ?? draw(glyph, badged);
  drawn.set(key, bitmap);
  return bitmap;
}

function draw(glyph: TrayGlyph, badged: boolean): Bitmap {
  const { shape, colour } = GLYPHS[glyph];
  const badge = disc(BADGE.x, BADGE.y, BADGE.radius);
  const gap = disc(BADGE.x, BADGE.y, BADGE.radius + 2 / SIZE);
  const whole: Shape = badged ? (x, y) => Math.min(Math.max(shape(x, y), -gap(x, y)), badge(x, y)) : shape;

  const data = Buffer.alloc(SIZE * SIZE * 4);
  for (let pixel = 0; pixel < SIZE * SIZE; pixel += 1) {
    const x = ((pixel % SIZE) + 0.5) / SIZE;
    const y = (Math.floor(pixel / SIZE) + 0.5) / SIZE;
    const distance = whole(x, y);
    const fill = coverage(distance, 0);
    const rim = Math.max(0, coverage(distance, RIM) - fill);
    const alpha = Math.min(1, fill + rim);
    if (alpha === 0) continue;
    const inside = badged && badge(x, y) < 0 ? BADGE_COLOUR : colour;
    const share = rim / alpha;
    const channels = inside.map((value, index) => value * (1 - share) + (RIM_COLOUR[index] ?? 0) * share);
    data.set([...channels, alpha * 255].map(Math.round), pixel * 4);
  }
  return { width: SIZE, height: SIZE, data };
}

function coverage(distance: number, edge: number): number {
  return Math.min(1, Math.max(0, 0.5 - (distance - edge) / EDGE));
}

function disc(cx: number, cy: number, radius: number): Shape {
  return (x, y) => Math.hypot(x - cx, y - cy) - radius;
}

/** The polygon must be convex, with its corners in clockwise order on the screen. */
function polygon(corners: readonly (readonly [number, number])[]): Shape {
  const edges = corners.map(([ax, ay], index) => {
    const [bx, by] = corners[(index + 1) % corners.length] ?? [ax, ay];
    const length = Math.hypot(bx - ax, by - ay);
    return { ax, ay, nx: (by - ay) / length, ny: (ax - bx) / length };
  });
  return (x, y) => Math.max(...edges.map(({ ax, ay, nx, ny }) => (x - ax) * nx + (y - ay) * ny));
}
