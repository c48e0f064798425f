/** Where the tiles of each layout are drawn on the canvas. */

/** A tile's rectangle on the canvas, in pixels. */
export interface SlotRect {
  x: number;
  y: number;
  w: number;
  h: number;
}

export const CANVAS_W = 1920;
export const CANVAS_H = 1080;

const WHOLE = rect(0, 0, CANVAS_W, CANVAS_H);

const PIP_SIZES = { s: [480, 270], m: [640, 360], l: [800, 450] } as const;
const PIP_POSITIONS = ['tl', 'tr', 'bl', 'br'] as const;
const PIP_MARGIN = 32;

const PIP_EDGES = ['r', 'b', 'l', 't'] as const;
const PIP_EDGE_INSET_H = 96;
const PIP_EDGE_INSET_V = 54;
const PIP_EDGE_GAP = 24;
/** The width of a window as a share of the canvas. */
const PIP_EDGE_SHARE = { s: 0.18, m: 0.24, l: 0.3 } as const;

type Size = keyof typeof PIP_EDGE_SHARE;
type Edge = (typeof PIP_EDGES)[number];

/** The tiles of each layout in slot order. Later tiles are drawn over earlier ones. */
export const LAYOUTS: ReadonlyMap<string, readonly SlotRect[]> = new Map([
  ['1up', [WHOLE]],
  ['2sym', [rect(0, 270, 960, 540), rect(960, 270, 960, 540)]],
  ['2asym', [WHOLE, rect(1248, 32, 640, 360)]],
  ['3up', [rect(0, 180, 1280, 720), rect(1280, 180, 640, 360), rect(1280, 540, 640, 360)]],
  ['4sym', [rect(0, 0, 960, 540), rect(960, 0, 960, 540), rect(0, 540, 960, 540), rect(960, 540, 960, 540)]],
  ['grid3', [rect(0, 0, 960, 540), rect(960, 0, 960, 540), rect(480, 540, 960, 540)]],
  ['feat2', [rect(0, 180, 1280, 720), rect(1280, 360, 640, 360)]],
  [
    'feat4',
    [
      rect(0, 135, 1440, 810),
      rect(1440, 135, 480, 270),
      rect(1440, 405, 480, 270),
      rect(1440, 675, 480, 270),
    ],
  ],
  ['featb2', [rect(320, 0, 1280, 720), rect(640, 720, 640, 360)]],
  ['featb3', [rect(320, 0, 1280, 720), rect(320, 720, 640, 360), rect(960, 720, 640, 360)]],
  [
    'featb4',
    [rect(320, 0, 1280, 720), rect(0, 720, 640, 360), rect(640, 720, 640, 360), rect(1280, 720, 640, 360)],
  ],
  ['pip3', [WHOLE, rect(1408, 32, 480, 270), rect(1408, 318, 480, 270)]],
  ['pip4', [WHOLE, rect(1408, 32, 480, 270), rect(1408, 318, 480, 270), rect(1408, 604, 480, 270)]],
  ['strip2', [WHOLE, rect(1408, 778, 480, 270)]],
  ['strip3', [WHOLE, rect(912, 778, 480, 270), rect(1408, 778, 480, 270)]],
  ['strip4', [WHOLE, rect(416, 778, 480, 270), rect(912, 778, 480, 270), rect(1408, 778, 480, 270)]],
  ...pipVariants(),
  ...pipEdgeVariants(),
]);

/** Returns the layouts with one window in a corner of the full picture. */
function pipVariants(): [string, SlotRect[]][] {
  return PIP_POSITIONS.flatMap((position) =>
    Object.entries(PIP_SIZES).map(([size, [w, h]]): [string, SlotRect[]] => {
      const x = position.endsWith('l') ? PIP_MARGIN : CANVAS_W - PIP_MARGIN - w;
      const y = position.startsWith('t') ? PIP_MARGIN : CANVAS_H - PIP_MARGIN - h;
      return [`2asym-${position}-${size}`, [WHOLE, rect(x, y, w, h)]];
    }),
  );
}

/** Returns the layouts with two or three windows along an edge of the full picture. */
function pipEdgeVariants(): [string, SlotRect[]][] {
  const sizes = Object.keys(PIP_EDGE_SHARE) as Size[];
  return [3, 4].flatMap((tiles) =>
    PIP_EDGES.flatMap((edge) =>
      sizes.map((size): [string, SlotRect[]] => [
        `pip${tiles}-${edge}-${size}`,
        [WHOLE, ...pipEdgeWindows(tiles - 1, edge, size)],
      ]),
    ),
  );
}

function pipEdgeWindows(count: number, edge: Edge, size: Size): SlotRect[] {
  const isVertical = edge === 'r' || edge === 'l';
  const gaps = (count - 1) * PIP_EDGE_GAP;
  const widestFit = isVertical
    ? ((CANVAS_H - 2 * PIP_EDGE_INSET_V - gaps) / count) * (16 / 9)
    : (CANVAS_W - 2 * PIP_EDGE_INSET_H - gaps) / count;
  const w = evenBelow(Math.min(CANVAS_W * PIP_EDGE_SHARE[size], widestFit));
  const h = evenBelow((w * 9) / 16);
  const right = CANVAS_W - PIP_EDGE_INSET_H;
  return Array.from({ length: count }, (_, index) => {
    if (isVertical)
      return rect(
        edge === 'r' ? right - w : PIP_EDGE_INSET_H,
        PIP_EDGE_INSET_V + index * (h + PIP_EDGE_GAP),
        w,
        h,
      );
    const windowsFromHere = count - index;
    const x = right - windowsFromHere * w - (windowsFromHere - 1) * PIP_EDGE_GAP;
    return rect(x, edge === 't' ? PIP_EDGE_INSET_V : CANVAS_H - PIP_EDGE_INSET_V - h, w, h);
  });
}

/** The encoder's colour planes have half the size of the picture, so only even sizes can be placed exactly. */
function evenBelow(pixels: number): number {
  return Math.floor(pixels / 2) * 2;
}

function rect(x: number, y: number, w: number, h: number): SlotRect {
  return { x, y, w, h };
}
