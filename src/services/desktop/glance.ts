/** Shows the glance: a small window that opens beside the tray icon and closes when the user clicks elsewhere. */

import { shell } from '../../shell/index.js';
import type { Point, Rect } from '../../shell/types.js';
import { createSingleWindow } from './singleWindow.js';

const GLANCE_WIDTH = 340;
/** The height until the page has told how much it needs. */
const GLANCE_FALLBACK_HEIGHT = 320;
const MIN_HEIGHT = 120;
const MAX_HEIGHT = 720;
const GLANCE_MARGIN = 6;
const SCREEN_EDGE_MARGIN = 8;
/** A click on the tray icon first takes the focus from the glance, which hides it. That click must not open it again. */
const REOPEN_GUARD_MS = 250;
/** Many people double-click everything. Their second click must not close the glance again. */
const DOUBLE_CLICK_MS = 400;

/** It is hidden between openings. */
const glance = createSingleWindow('glance', async () => {
  const popover = shell().tray.isPresent(); // without a tray icon to click, the user closes the window by its frame
  const window = await shell().windows.open({
    title: 'KORVA',
    width: GLANCE_WIDTH,
    height: GLANCE_FALLBACK_HEIGHT,
    resizable: !popover,
    popover,
    position: icon ?? undefined,
    content: { page: 'glance.html' },
  });
  window.onBlur(hideGlance);
  return window;
});
let hiddenAt = Number.NEGATIVE_INFINITY;
/** When a click on the tray icon last opened the glance. */
let openedAt = Number.NEGATIVE_INFINITY;
let height = GLANCE_FALLBACK_HEIGHT;
/** Where the tray icon was clicked; null when the desktop does not tell. */
let icon: Point | null = null;

/** For a click on the tray icon. */
export function toggleGlance(at: Point | null): void {
  const now = performance.now();
  if (glance.current()?.isVisible()) {
    if (now - openedAt >= DOUBLE_CLICK_MS) hideGlance();
  } else if (now - hiddenAt >= REOPEN_GUARD_MS) {
    openedAt = now;
    void showGlance(at);
  }
}

export async function showGlance(at: Point | null): Promise<void> {
  icon = at;
  await glance.show(async (window) => placeGlance(icon, height, await window.workArea(icon ?? undefined)));
  glance.current()?.send('glance:shown');
}

export function hideGlance(): void {
  const window = glance.current();
  if (!window?.isVisible()) return;
  hiddenAt = performance.now(); // the clock may be set back meanwhile
  void window.hide();
}

/** Returns the place of a glance of this height beside the tray icon, within the part of the screen without panels. */
export function placeGlance(at: Point | null, wantedHeight: number, area: Rect): Rect {
  const height = Math.min(wantedHeight, area.height - 2 * SCREEN_EDGE_MARGIN);
  const size = { width: GLANCE_WIDTH, height };
  const left = area.x + SCREEN_EDGE_MARGIN;
  const right = area.x + area.width - SCREEN_EDGE_MARGIN - GLANCE_WIDTH;
  const top = area.y + SCREEN_EDGE_MARGIN;
  const bottom = area.y + area.height - SCREEN_EDGE_MARGIN - height;
  if (at === null) return { x: Math.round((left + right) / 2), y: Math.round((top + bottom) / 2), ...size };
  const isAtBottom = at.y > area.y + area.height / 2;
  const y = isAtBottom ? at.y - GLANCE_MARGIN - height : at.y + GLANCE_MARGIN;
  return {
    x: Math.min(right, Math.max(left, Math.round(at.x - GLANCE_WIDTH / 2))),
    y: Math.max(top, Math.min(bottom, Math.round(y))),
    ...size,
  };
}

/** The page tells how high it is. While the glance is hidden, the new height waits, because a resize would show it. */
export async function setGlanceHeight(asked: unknown): Promise<void> {
  if (typeof asked !== 'number' || !Number.isFinite(asked)) return;
  height = Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, Math.round(asked)));
  const window = glance.current();
  if (!window?.isVisible()) return;
  const place = placeGlance(icon, height, await window.workArea(icon ?? undefined));
  if (window.isVisible()) await window.show(place);
}
