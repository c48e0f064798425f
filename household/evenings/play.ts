/** Draws and plays evenings of each kind. */
import type { Evening, Fault } from './evening.js';
import { drawRecordings, playRecordings } from './recordings/evening.js';
import { drawViewers, playViewers } from './viewers/evening.js';
import { drawWide, playWide } from './wide/evening.js';

export const draw = { recordings: drawRecordings, viewers: drawViewers, wide: drawWide };

/** Returns what the household would complain about. With `print`, everything that happens is told. */
export function play(evening: Evening, print: ((line: string) => void) | null = null): Promise<Fault[]> {
  if (evening.kind === 'wide') return playWide(evening, print);
  return evening.kind === 'recordings' ? playRecordings(evening, print) : playViewers(evening, print);
}
