/** Offers a release of the agent, in the replies to heartbeats and on a route of its own. */
import type { JsonRecord } from '../../src/util/records.js';
import type { Router } from './router.js';

/** The fields as the agent receives them. Undefined ones are omitted, as by an older backend. */
export interface ReleasesState {
  latestRelease?: JsonRecord | null;
  /** Agents below this version have a known security problem. */
  minVersion?: string | null;
  securityUpdate?: boolean;
}

export function addReleaseRoute(router: Router): ReleasesState {
  const state: ReleasesState = {};
  router.route('GET /api/agent/info', () => ({ body: { latestRelease: state.latestRelease } }));
  return state;
}
