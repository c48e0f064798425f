/**
 * Rules for pre-warmed streams: a player at home starts them before its viewer has chosen. Until a viewer
 * takes them over, they give way to every real request.
 */

export interface SpeculationState {
  prewarm: boolean;
  /** True when the stream was released and is kept for a quick return. */
  warm: boolean;
}

export const PREWARM_MAX_MS = 120_000;

export function isPrewarmQuery(params: URLSearchParams): boolean {
  const flag = params.get('prewarm');
  return flag === '1' || flag === 'true';
}

/** Returns true for pre-warm requests. Only the first playlist request can be one. */
export function isPrewarmUrl(url: string): boolean {
  const query = /^\/stream\/[^/?]+\/playlist\.m3u8\?(.*)$/s.exec(url)?.[1];
  return query !== undefined && isPrewarmQuery(new URLSearchParams(query));
}

export function prewarmCapReached(prewarmSince: number | null, now: number): boolean {
  return prewarmSince !== null && now - prewarmSince > PREWARM_MAX_MS;
}

/**
 * Returns the state after a request joined the stream. A real request turns a pre-warmed stream into a normal
 * one.
 */
export function prewarmAfterJoin(
  state: SpeculationState,
  requestIsPrewarm: boolean,
): { prewarm: boolean; promoted: boolean } {
  if (!requestIsPrewarm) return { prewarm: false, promoted: state.prewarm };
  return { prewarm: state.prewarm || state.warm, promoted: false };
}

/** Returns false when a pre-warm request would restart a stream that somebody watches. */
export function prewarmMayRespawn(state: SpeculationState, requestIsPrewarm: boolean): boolean {
  return !requestIsPrewarm || isSpeculative(state);
}

/** Returns true when nobody is watching the stream. */
export function isSpeculative(state: SpeculationState): boolean {
  return state.warm || state.prewarm;
}
