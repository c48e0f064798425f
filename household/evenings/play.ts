/** Draws and plays evenings of each kind. */
import type { Evening, Fault } from './evening.js';
import { drawRecordings, playRecordings } from './recordings/evening.js';
import { drawViewers, playViewers } from './viewers/evening.js';

export const draw = { recordings: drawRecordings, viewers: drawViewers };

/** Returns what the household would complain about. With `print`, everything that happens is told. */
export function play(evening: Evening, print: ((line: string) => void) | null = null): Promise<Fault[]> {
  return evening.kind === 'recordings' ? playRecordings(evening, print) : playViewers(evening, print);
}
