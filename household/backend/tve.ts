/** The networks that the account's TV provider shows on the web, and what agents report of them. */
import type { JsonRecord } from '../../src/services/util/records.js';
import { asRecord } from '../../src/services/util/records.js';
import type { Router } from './router.js';

export interface TveRoutesState {
  /** Null for an account that the backend has no list for. */
  catalog: JsonRecord[] | null;
  /** The last reported verdict of each network. */
  verdicts: Map<string, JsonRecord>;
}

export function addTveRoutes(router: Router): TveRoutesState {
  const state: TveRoutesState = { catalog: null, verdicts: new Map() };
  router.route('GET /api/tve/catalog', () =>
    state.catalog === null
      ? { status: 404, body: { error: 'no networks' } }
      : { body: { networks: state.catalog } },
  );
  router.route('POST /api/tve/status', ({ body }) => {
    const verdicts = Array.isArray(body.networks) ? body.networks.map(asRecord) : [];
    for (const verdict of verdicts) state.verdicts.set(String(verdict.id), verdict);
    return { body: {} };
  });
  return state;
}
