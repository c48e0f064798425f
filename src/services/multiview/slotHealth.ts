/** Decides whether a tile works, from what its feeder has delivered. A running feeder alone proves nothing. */
import { formatFileSize } from '../core/units.js';

export interface SlotHealth {
  state: 'idle' | 'failed' | 'starting' | 'stalled' | 'ok';
  /** A sentence for the user; null for "idle" and "ok". */
  reason: string | null;
}

export interface HealthThresholds {
  /** How long a new feeder may take until its first video and audio. */
  firstByteGraceMs: number;
  /** How long video may be missing, or the feeder itself. */
  stallMs: number;
}

export interface SlotHealthFacts extends Partial<HealthThresholds> {
  /** True when the slot has a channel. */
  assigned: boolean;
  /** True when the slot has given up on its channel. */
  failed: boolean;
  failReason: string | null;
  feederAlive: boolean;
  /** The time since the slot has lost its last feeder. */
  feederDownMs: number;
  /** How long the slot has been waiting for video, or the time since its feeder was started. */
  ageMs: number;
  /** What the present feeder has delivered. */
  videoBytes: number;
  audioBytes: number;
  /** The time since its last video; infinite before the first. */
  sinceVideoMs: number;
  /** True when the source has no audio. */
  noAudio: boolean;
}

export const HEALTH_THRESHOLDS: HealthThresholds = { firstByteGraceMs: 12_000, stallMs: 8000 };
/** A playlist must be read before its first segment, and a provider's servers answer unevenly. */
export const HEALTH_THRESHOLDS_M3U: HealthThresholds = { firstByteGraceMs: 20_000, stallMs: 12_000 };

export function deriveSlotHealth(facts: SlotHealthFacts): SlotHealth {
  const { firstByteGraceMs, stallMs } = { ...HEALTH_THRESHOLDS, ...facts };
  const { feederDownMs, ageMs, sinceVideoMs, videoBytes, audioBytes } = facts;
  const isLate = ageMs > firstByteGraceMs;
  if (!facts.assigned) return { state: 'idle', reason: null };
  if (facts.failed) return { state: 'failed', reason: facts.failReason ?? 'feeder failed' };
  if (!facts.feederAlive) {
    if (feederDownMs <= stallMs) return { state: 'starting', reason: 'feeder restarting' };
    return stalled(`feeder has not restarted for ${seconds(feederDownMs)}`);
  }
  if (videoBytes === 0) {
    if (!isLate) return { state: 'starting', reason: `tuning (${seconds(ageMs)})` };
    const heard = `(audio bytes: ${audioBytes})`;
    return stalled(`feeder is running but has produced no video ${seconds(ageMs)} after start ${heard}`);
  }
  if (sinceVideoMs > stallMs) {
    const produced = formatFileSize(videoBytes, { zero: '0 B' });
    return stalled(`video stalled: no bytes for ${seconds(sinceVideoMs)} (produced ${produced})`);
  }
  if (!facts.noAudio && audioBytes === 0 && isLate)
    return stalled(`video is flowing but no audio bytes ${seconds(ageMs)} after feeder start`);
  return { state: 'ok', reason: null };
}

function stalled(reason: string): SlotHealth {
  return { state: 'stalled', reason };
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)}s`;
}
