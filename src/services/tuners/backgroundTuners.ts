/**
 * Knows who holds a tuner for the agent's own background work. Whoever claims a tuner for a viewer or a recording
 * first makes all of them give theirs up, and only then counts: background work never costs anybody a tuner.
 */

export interface BackgroundHolder {
  /** For logs. */
  label: string;
  /** Gives the tuner up at once: the stream connection is destroyed within this call. */
  yieldTuner(reason: string): void;
}

const holders = new Set<BackgroundHolder>();

/** Registers a holder for as long as it holds a tuner; the answer takes it off again, however often it is called. */
export function holdBackgroundTuner(holder: BackgroundHolder): () => void {
  holders.add(holder);
  return () => void holders.delete(holder);
}

/** Makes every holder give its tuner up now; answers how many did. */
export function yieldBackgroundTuners(reason: string): number {
  const yielding = [...holders];
  holders.clear();
  for (const holder of yielding) {
    try {
      holder.yieldTuner(reason);
    } catch (error) {
      console.warn(`[backgroundTuners] ${holder.label} threw while yielding`, error);
    }
    console.log(`[backgroundTuners] ${holder.label} yielded its tuner — ${reason}`);
  }
  return yielding.length;
}

export function backgroundTunerCount(): number {
  return holders.size;
}
