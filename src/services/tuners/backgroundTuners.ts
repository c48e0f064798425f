/**
 * Background work, such as a scan, uses a tuner only while nobody else needs it. Before counting free tuners,
 * every live stream and recording calls `yieldBackgroundTuners`.
 */
import { TunerUse, tunerUses } from './tunerUse.js';

export interface BackgroundHolder {
  /** For logs. */
  label: string;
  /** Gives the tuner up at once: the stream connection is destroyed within this call. */
  yieldTuner(reason: string): void;
}

/**
 * Registers background work that has just requested a tuner; returns the function that removes it. `tuner` is
 * null when the device chooses.
 */
export function holdBackgroundTuner(
  holder: BackgroundHolder,
  { deviceIp = '', tuner = null }: { deviceIp?: string; tuner?: number | null } = {},
): () => void {
  const user = { purpose: 'background', channel: '', label: holder.label, giveUp } as const;
  const use = new TunerUse(user);
  const release = use.hold(deviceIp, tuner);
  function end(): void {
    use.leave();
    release();
  }
  function giveUp(reason: string): void {
    end(); // first, because the work may call `yieldBackgroundTuners` itself
    holder.yieldTuner(reason);
  }
  return end;
}

/** Makes all background work give its tuners up now, and returns how many there were. */
export function yieldBackgroundTuners(reason: string): number {
  const yielding = tunerUses('background');
  for (const { user, state } of yielding) {
    if (state === 'leaving') continue; // another holder's `yieldTuner` has already stopped it
    try {
      user.giveUp?.(reason);
    } catch (error) {
      console.warn(`[backgroundTuners] ${user.label} threw while yielding`, error);
    }
    console.log(`[backgroundTuners] ${user.label} yielded its tuner — ${reason}`);
  }
  return yielding.length;
}

export function backgroundTunerCount(): number {
  return tunerUses('background').length;
}
