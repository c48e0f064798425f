/** Decides which tuner a scan may use, if any. */

export interface ScanTunerInput {
  tunerCount: number;
  atsc3Capable: readonly number[];
  deviceBusy: ReadonlySet<number>;
  agentHeld: ReadonlySet<number>;
  /** How many tuners the agent uses or has requested that the device does not report as busy yet. */
  unseenClaims: number;
  /** How many recordings are about to start. */
  dueSoon: number;
  wantAtsc3: boolean;
}

export type ScanTunerChoice =
  { kind: 'tuner'; index: number; atsc3: boolean } | { kind: 'none'; reason: string };

/** Prefers free tuners with high numbers, because live TV and recordings take the lowest first. */
export function chooseScanTuner(input: ScanTunerInput): ScanTunerChoice {
  const { tunerCount, atsc3Capable, deviceBusy, agentHeld, unseenClaims, dueSoon, wantAtsc3 } = input;
  const none = (reason: string): ScanTunerChoice => ({ kind: 'none', reason });
  if (!Number.isInteger(tunerCount) || tunerCount < 1) return none('tuner count unknown');
  const free = Array.from({ length: tunerCount }, (_, index) => tunerCount - 1 - index).filter(
    (index) => !deviceBusy.has(index) && !agentHeld.has(index),
  );
  const [highest] = free;
  if (highest === undefined) return none('every tuner is in use');
  if (free.length <= Math.max(0, unseenClaims) + Math.max(0, dueSoon))
    return none(dueSoon > 0 ? 'a recording is about to start' : 'every free tuner is already claimed');
  const isCapable = (index: number) => atsc3Capable.includes(index);
  const capable = wantAtsc3 ? free.find(isCapable) : undefined;
  const index = capable ?? free.find((tuner) => !isCapable(tuner)) ?? highest;
  return { kind: 'tuner', index, atsc3: isCapable(index) };
}
