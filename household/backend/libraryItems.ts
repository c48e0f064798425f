/** The items of the account's library with their subtitles, and the files that agents should delete. */
import { randomUUID } from 'node:crypto';
import type { JsonRecord } from '../../src/util/records.js';
import { isRecord } from '../../src/util/records.js';
import type { Answer, Router } from './router.js';

/**
 * Agents report items by path, and the routes keep them in one array for all accounts, which
 * lookups narrow to the caller's items. The routes for markers and subtitles then address an item
 * by its id and write straight into the stored row. The purge queue is separate: deleting an item
 * here does not add to it, and the routes only list and shorten it.
 */
export interface SubtitleRow extends JsonRecord {
  id: string;
  source_path: string;
}

/** An item contains all fields that an agent has reported. */
export interface ItemRow extends JsonRecord {
  id: string;
  source_path: string;
  agent_id?: string;
  subtitles?: SubtitleRow[];
}

export interface LibraryItemsState {
  items: ItemRow[];
  /** The items that the user has removed. Each stays here until its agent confirms that the file is deleted. */
  purgeQueue: ItemRow[];
}

const NOT_FOUND: Answer = { status: 404, body: { error: 'not found' } };

export function addLibraryItemRoutes(router: Router): LibraryItemsState {
  const state: LibraryItemsState = { items: [], purgeQueue: [] };
  // An item without an agent id belongs to every account. Otherwise the id must be the one derived
  // from the account: for `ann`, only `device-of-ann` matches.
  const isOf = (account: string | null, { agent_id }: ItemRow) =>
    agent_id === undefined || agent_id === `device-of-${account}`;
  const itemsOf = (account: string | null) => state.items.filter((row) => isOf(account, row));
  const find = (account: string | null, id?: string) =>
    state.items.find((row) => row.id === id && isOf(account, row));

  router.route('GET /api/library/items', ({ account, query }) => {
    const agentId = query.get('agent_id');
    const offset = Number(query.get('offset') ?? 0);
    const rows = itemsOf(account).filter((row) => agentId === null || row.agent_id === agentId);
    // With offset 50 and no limit, this gives the rows at 50 to 99. An offset past the end gives
    // an empty list.
    return { body: { items: rows.slice(offset, offset + Number(query.get('limit') ?? 50)) } };
  });

  router.route('POST /api/library/items', ({ account, body }) => {
    if (body.agent_id !== `device-of-${account}`) return { status: 403, body: { error: 'not your device' } };
    // Indexed by path, because reports are matched by path and not by id. A later report of a
    // known path updates its row and answers `created: false`.
    const known = new Map(itemsOf(account).map((row) => [row.source_path, row]));
    const results = (Array.isArray(body.items) ? body.items.filter(isRecord) : []).map((item) => {
      const source_path = String(item.source_path);
      const older = known.get(source_path);
      const row = older ?? { id: randomUUID(), source_path, agent_id: `device-of-${account}` };
      // Merges into the stored row, so fields that this report leaves out, such as earlier
      // markers, survive. `is_recording` is derived anew each time: a report without a recording
      // id sets it to false.
      Object.assign(row, item, { is_recording: item.recording_id !== undefined });
      if (!older) state.items.push(row);
      return { id: row.id, source_path, created: !older };
    });
    return { body: { results, failures: [] } };
  });

  router.route('GET /api/library/items/:id', ({ account, params }) => {
    const item = find(account, params.id);
    // The item is spread last, so its stored subtitles replace the empty default.
    return item ? { body: { item: { subtitles: [], ...item } } } : NOT_FOUND;
  });

  router.route('DELETE /api/library/items/:id', ({ account, params }) => {
    const item = find(account, params.id);
    if (!item) return NOT_FOUND;
    // Assigns a new array, so a reference to `state.items` taken earlier still contains the item.
    state.items = state.items.filter((row) => row !== item);
    return { status: 204 };
  });

  router.route('POST /api/library/items/:id/skip-markers', ({ account, params, body }) => {
    const item = find(account, params.id);
    if (!item) return NOT_FOUND;
    item.skip_markers = body.markers;
    return { body: {} };
  });

  router.route('POST /api/library/items/:id/segment-markers', ({ account, params, body }) => {
    const item = find(account, params.id);
    if (!item) return NOT_FOUND;
    item.segment_markers = body.markers;
    item.segment_rule_version = body.rule_version;
    return { body: {} };
  });

  router.route('POST /api/library/items/:id/subtitles', ({ account, params, body }) => {
    const item = find(account, params.id);
    if (!item) return NOT_FOUND;
    item.subtitles ??= [];
    // Within an item, the source path identifies a subtitle, so posting the same path again
    // updates the row instead of adding one.
    let subtitle = item.subtitles.find((row) => row.source_path === body.source_path);
    if (!subtitle) {
      subtitle = { id: randomUUID(), source_path: String(body.source_path) };
      item.subtitles.push(subtitle);
    }
    Object.assign(subtitle, body);
    return { body: { subtitle } };
  });

  router.route('DELETE /api/library/items/:id/subtitles/:subtitle', ({ account, params }) => {
    const item = find(account, params.id);
    // A missing item, an item without subtitles and an unknown subtitle id all end as -1, hence
    // the single 404.
    const at = item?.subtitles?.findIndex(({ id }) => id === params.subtitle) ?? -1;
    if (at < 0) return NOT_FOUND;
    item?.subtitles?.splice(at, 1);
    return { status: 204 };
  });

  router.route('GET /api/agent/library-warming', ({ account }) => {
    const items = itemsOf(account);
    const paths = ({ id, source_path }: ItemRow | SubtitleRow) => ({ id, source_path });
    const subtitles = items.flatMap((item) => item.subtitles ?? []);
    return { body: { items: items.map(paths), subtitles: subtitles.map(paths) } };
  });

  router.route('GET /api/library/purge-pending', () => ({ body: { items: state.purgeQueue } }));

  router.route('POST /api/library/purge-confirm', ({ body }) => {
    const gone = Array.isArray(body.ids) ? body.ids : [];
    // Ids that are not in the queue are ignored, so a confirmation can be repeated. Without an
    // array of ids, the queue keeps all its rows.
    state.purgeQueue = state.purgeQueue.filter((row) => !gone.includes(row.id));
    return { body: {} };
  });

  return state;
}
