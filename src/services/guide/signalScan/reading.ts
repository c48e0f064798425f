/** Combines the signal values that a tuner reported for one channel into one result. */
import { median } from '../../../util/median.js';
import type { TunerFacts } from '../../tuners/deviceClient.js';

export type Sample = Pick<TunerFacts, 'signalStrengthPct' | 'signalQualityPct' | 'symbolQualityPct'>;

export interface ScanReading {
  signalStrengthPct: number | null;
  signalQualityPct: number | null;
  symbolQualityPct: number | null;
  ok: boolean;
  /** Why the channel could not be measured. */
  error?: string;
}

const LOCKED_SAMPLES = 3;

const isLocked = ({ signalQualityPct }: Sample) => (signalQualityPct ?? 0) > 0;

export function isSteady(samples: readonly Sample[]): boolean {
  const latest = samples.filter(isLocked).slice(-LOCKED_SAMPLES);
  return (
    latest.length === LOCKED_SAMPLES && latest.every(({ symbolQualityPct }) => (symbolQualityPct ?? 0) > 0)
  );
}

/** Returns the medians of the last three samples with a lock. Without a lock, returns the last values and the error. */
export function summarize(samples: readonly Sample[], error: string): ScanReading {
  const locked = samples.filter(isLocked).slice(-LOCKED_SAMPLES);
  const considered = locked.length > 0 ? locked : samples.slice(-1);
  const of = (field: keyof Sample) => {
    const middle = median(considered.map((sample) => sample[field]).filter((value) => value !== null));
    return middle === null ? null : Math.round(middle);
  };
  return {
    signalStrengthPct: of('signalStrengthPct'),
    signalQualityPct: of('signalQualityPct'),
    symbolQualityPct: of('symbolQualityPct'),
    ...(locked.length > 0 ? { ok: true } : { ok: false, error }),
  };
}

export function failedReading(error: string): ScanReading {
  return { signalStrengthPct: null, signalQualityPct: null, symbolQualityPct: null, ok: false, error };
}
