/**
 * Background work, such as a scan, uses a tuner only as long as nobody else wants it. Whoever claims a tuner for a viewer
 * or a recording first calls `yieldBackgroundTuners`, and only then counts: background work never costs anybody a tuner.
 */
import { TunerUse, tunerUses } from './tunerUse.js';

export interface BackgroundHolder {
  /** For logs. */
  label: string;
  /** Gives the tuner up at once: the stream connection is destroyed within this call. */
  yieldTuner(reason: string): void;
}

/**
 * Enters background work that has just asked for a tuner, and returns the function that takes it off again.
 * `tuner` is null where the device chooses one.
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
    end(); // first: the work itself may make all background work yield
    holder.yieldTuner(reason);
  }
  return end;
}

/** Makes all background work give its tuners up now, and returns how many there were. */
export function yieldBackgroundTuners(reason: string): number {
  const yielding = tunerUses('background');
  for (const { user, state } of yielding) {
    if (state === 'leaving') continue; // it went with one of the others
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
