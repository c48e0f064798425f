/** The files that the household's library lists, and those that it wants deleted. */
import type { Router } from './router.js';

export interface ItemRow {
  id: string;
  source_path: string;
  agent_id?: string;
  origin_agent?: string;
  poster_url?: string;
}

export interface LibraryItemsState {
  items: ItemRow[];
  /** What the user removed; a row leaves when its agent confirms that the file is gone. */
  purgeQueue: ItemRow[];
}

export function addLibraryItemRoutes(router: Router): LibraryItemsState {
  const state: LibraryItemsState = { items: [], purgeQueue: [] };

  router.route('GET /api/library/items', ({ query }) => {
    const agentId = query.get('agent_id');
    const offset = Number(query.get('offset') ?? 0);
    const rows = state.items.filter((row) => agentId === null || row.agent_id === agentId);
    return { body: { items: rows.slice(offset, offset + Number(query.get('limit') ?? 50)) } };
  });

  router.route('GET /api/library/purge-pending', () => ({ body: { items: state.purgeQueue } }));

  router.route('POST /api/library/purge-confirm', ({ body }) => {
    const gone = Array.isArray(body.ids) ? body.ids : [];
    state.purgeQueue = state.purgeQueue.filter((row) => !gone.includes(row.id));
    return { body: {} };
  });

  return state;
}
