/**
 * Decides which requests prove that somebody watches. A playlist request does not, because a paused player
 * keeps sending them.
 */

export type TouchKind = 'viewer' | 'poll';

export interface LivenessClocks {
  lastAccess: number;
  warmSince: number | null;
}

export interface Touch {
  state: LivenessClocks;
  /** True when a viewer returned to a stream that was kept. */
  reclaimed: boolean;
  /** True when the request does not prove a viewer. */
  ignored: boolean;
}

export function applyTouch(state: LivenessClocks, kind: TouchKind, now: number): Touch {
  if (kind === 'poll') return { state, reclaimed: false, ignored: true };
  return {
    state: { lastAccess: now, warmSince: null },
    reclaimed: state.warmSince !== null,
    ignored: false,
  };
}
