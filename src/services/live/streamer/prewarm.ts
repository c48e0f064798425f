/** Streams that a player at home starts ahead of its viewer's choice: nobody's yet, they yield to everything real. */

export interface SpeculationState {
  prewarm: boolean;
  /** Released and held for a return. */
  warm: boolean;
}

export const PREWARM_MAX_MS = 120_000;

export function isPrewarmQuery(params: URLSearchParams): boolean {
  const flag = params.get('prewarm');
  return flag === '1' || flag === 'true';
}

/** Only a start asks ahead; segments and rung playlists never do. */
export function isPrewarmUrl(url: string): boolean {
  const query = /^\/stream\/[^/?]+\/playlist\.m3u8\?(.*)$/s.exec(url)?.[1];
  return query !== undefined && isPrewarmQuery(new URLSearchParams(query));
}

export function prewarmCapReached(prewarmSince: number | null, now: number): boolean {
  return prewarmSince !== null && now - prewarmSince > PREWARM_MAX_MS;
}

/** What a stream is after a request joined it: a real request takes it over for good. */
export function prewarmAfterJoin(
  state: SpeculationState,
  requestIsPrewarm: boolean,
): { prewarm: boolean; promoted: boolean } {
  if (!requestIsPrewarm) return { prewarm: false, promoted: state.prewarm };
  return { prewarm: state.prewarm || state.warm, promoted: false };
}

/** A request that only asks ahead never restarts what somebody watches. */
export function prewarmMayRespawn(state: SpeculationState, requestIsPrewarm: boolean): boolean {
  return !requestIsPrewarm || isSpeculative(state);
}

/** Nobody is watching. */
export function isSpeculative(state: SpeculationState): boolean {
  return state.warm || state.prewarm;
}
