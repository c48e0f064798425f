/** Ends the simulated ffmpeg processes that a crash has left running. */
import { outside } from '../../../outside.js';

export async function sweepOrphanFfmpeg(): Promise<void> {
  outside.endOrphans();
}
