/** The networks of the account's TV provider, and the agents' reports about them. */
import type { JsonRecord } from '../../src/util/records.js';
import { asRecord } from '../../src/util/records.js';
import type { Router } from './router.js';

export interface TveRoutesState {
  /** The networks, or null for an account without any. */
  catalog: JsonRecord[] | null;
  /** The latest report about each network. */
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
