/** Makes one result of the values that a tuner showed while it was tuned to a channel. */
import type { TunerFacts } from '../../tuners/deviceClient.js';

export type Sample = Pick<TunerFacts, 'signalStrengthPct' | 'signalQualityPct' | 'symbolQualityPct'>;

export interface ScanReading {
  signalStrengthPct: number | null;
  signalQualityPct: number | null;
  symbolQualityPct: number | null;
  ok: boolean;
  /** Why there is no measurement. */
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

/** Returns the medians of the last samples with a lock. Without any, the error and the last values. */
export function summarize(samples: readonly Sample[], error: string): ScanReading {
  const locked = samples.filter(isLocked).slice(-LOCKED_SAMPLES);
  const considered = locked.length > 0 ? locked : samples.slice(-1);
  const of = (field: keyof Sample) => median(considered.map((sample) => sample[field]));
  return {
    signalStrengthPct: of('signalStrengthPct'),
    signalQualityPct: of('signalQualityPct'),
    symbolQualityPct: of('symbolQualityPct'),
    ...(locked.length > 0 ? { ok: true } : { ok: false, error }),
  };
}

/** Null stands for a missing value. */
function median(values: readonly (number | null)[]): number | null {
  const sorted = values.filter((value) => value !== null).sort((a, b) => a - b);
  const [low, high] = [sorted[Math.floor((sorted.length - 1) / 2)], sorted[Math.floor(sorted.length / 2)]];
  return low === undefined || high === undefined ? null : Math.round((low + high) / 2);
}

export function failedReading(error: string): ScanReading {
  return { signalStrengthPct: null, signalQualityPct: null, symbolQualityPct: null, ok: false, error };
}
