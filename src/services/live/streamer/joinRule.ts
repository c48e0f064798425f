/** Decides whether a request joins the channel's running stream or restarts it for all viewers. */
import type { SpeculationState } from '../prewarm.js';
import { isSpeculative, prewarmMayRespawn } from '../prewarm.js';
import type { QualityName } from './quality.js';
import { QUALITY_RANK } from './quality.js';

export interface RunningStream extends SpeculationState {
  quality: QualityName;
  surround: boolean;
}

export interface JoinRequest {
  quality: QualityName;
  /** True for requests from the home network. Only they may raise the quality of a running stream. */
  mayRaise: boolean;
  /** True when the viewer's path may not carry `best`. */
  capped: boolean;
  /** True when the player supports surround sound. */
  surround: boolean;
  prewarm: boolean;
  /** Set when a slow viewer asks for a lower quality: the other viewers of the channel. */
  others: string[] | null;
}

export type JoinDecision =
  | { kind: 'join'; why: string }
  /** `quality` is the running one when only the sound has to change. */
  | { kind: 'respawn'; quality: QualityName; why: string };

export function decideJoin(running: RunningStream, request: JoinRequest): JoinDecision {
  const { quality, others } = request;
  const step = QUALITY_RANK[quality] - QUALITY_RANK[running.quality];
  const respawn = (why: string, at = quality): JoinDecision => ({ kind: 'respawn', quality: at, why });
  const change = `${running.quality} → ${quality}`;

  if (request.capped && running.quality === 'best') {
    return respawn(`${change} — a request on a path that may not carry best never joins it`);
  }
  if (!prewarmMayRespawn(running, request.prewarm)) {
    return { kind: 'join', why: 'a request that asks ahead never restarts a watched stream' };
  }
  if (step !== 0 && isSpeculative(running)) return respawn(`${change} — nobody is watching it`);
  if (step < 0 && others?.length === 0) {
    return respawn(`${change} — a slow path's step down, asked by the only viewer`);
  }
  if (step > 0 && request.mayRaise) return respawn(`upgrading ${change} — respawning`);
  if (running.surround && !request.surround) {
    const why = 'stereo again — a request without the surround opt-in never joins surround sound';
    return respawn(why, running.quality);
  }
  return { kind: 'join', why: whyNotAsAsked(step, others) };
}

function whyNotAsAsked(step: number, others: string[] | null): string {
  if (step > 0) return 'a remote request joins the running stream, it never respawns it';
  if (others === null) return 'a later request never lowers quality';
  return `a step down never lowers a stream someone else is watching (${others.join(', ')})`;
}
