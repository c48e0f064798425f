/** Reads and changes the place of a window through the browser. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { JsonRecord } from '../../util/records.js';
import { asRecord } from '../../util/records.js';
import type { Rect } from '../types.js';
import type { Browser } from './browser.js';

const MOVE_LIMIT_MS = 1000;
/** With a scale such as 1.75, the browser rounds the place of a window by up to this many pixels. */
const ROUNDING = 2;

/** Returns an empty record when the window is closed. */
export async function readBounds(browser: Browser, windowId: unknown): Promise<JsonRecord> {
  const answer = await browser.send('Browser.getWindowBounds', { windowId }).catch(() => null);
  return asRecord(answer?.bounds);
}

/** Changes the place, the size or the state of a window. Does nothing when the window is closed. */
export async function setBounds(browser: Browser, windowId: unknown, bounds: JsonRecord): Promise<void> {
  await browser.send('Browser.setWindowBounds', { windowId, bounds }).catch(() => {});
}

/**
 * Moves a window to a place. Repeats the request until the window is there, or until `isWanted` returns false, because the browser
 * loses the request while the window manager restores a hidden window.
 */
export async function moveWindow(
  browser: Browser,
  windowId: unknown,
  place: Rect,
  isWanted = () => true,
): Promise<void> {
  const wanted = { left: place.x, top: place.y, width: place.width, height: place.height };
  const end = Date.now() + MOVE_LIMIT_MS;
  for (; isWanted() && Date.now() < end; await sleep(20)) {
    await setBounds(browser, windowId, wanted);
    const bounds = await readBounds(browser, windowId);
    const isThere = (side: string, value: number) => Math.abs(Number(bounds[side]) - value) <= ROUNDING;
    if (Object.entries(wanted).every(([side, value]) => isThere(side, value))) return;
  }
}
