/** Which requests prove that somebody watches. A paused player refreshes its playlist for ever; that proves nothing. */

export type TouchKind = 'viewer' | 'poll';

export interface LivenessClocks {
  lastAccess: number;
  warmSince: number | null;
}

export interface Touch {
  state: LivenessClocks;
  /** The stream was warm and a viewer came back. */
  reclaimed: boolean;
  /** The request proved nothing. */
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
