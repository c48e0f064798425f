/** Answers questions about the agent and its tuners. */
import { config } from '../../../config.js';
import { getBuildIdentity, warnIfStale } from '../../update/buildIdentity.js';
import { json } from './answers.js';
import type { RouteRequest } from './route.js';

/** Alive, and with which code: a superseded process still answers 200 and says so. */
export function health({ res }: RouteRequest): void {
  const build = getBuildIdentity(config.agentVersion);
  warnIfStale(build);
  json(res, 200, {
    ok: true,
    uptimeSec: Math.floor(process.uptime()),
    ts: new Date().toISOString(),
    build,
  });
}
