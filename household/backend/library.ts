/** The account's library folders, and the id of the agent that owns them. */
import { randomUUID } from 'node:crypto';
import type { Answer, Router } from './router.js';

/**
 * The folder routes share one map of rows, keyed by account, and change its arrays and rows in
 * place, so the holder of the returned state sees each change at once. Ids are looked up only in
 * the caller's own list, so an id from another account gives 404. Switching the feature off hides
 * the folders without deleting them.
 */
export interface FolderRow {
  id: string;
  agent_id: string;
  path: string;
  enabled: boolean;
}

export interface LibraryState {
  /** If false, the routes for folders answer 404, as for an account without a library. */
  featureOn: boolean;
  /** By account. */
  folders: Map<string, FolderRow[]>;
}

const NOT_FOUND: Answer = { status: 404, body: { error: 'not found' } };

export function addLibraryRoutes(router: Router): LibraryState {
  const state: LibraryState = { featureOn: true, folders: new Map() };
  // Stores an empty list on an account's first request, so that a push to or splice of the
  // returned array changes the state itself.
  const foldersOf = (account: string | null): FolderRow[] => {
    const owner = account ?? '';
    if (!state.folders.has(owner)) state.folders.set(owner, []);
    return state.folders.get(owner) ?? [];
  };

  router.route('POST /system/agent', ({ account }) => ({ body: { device_id: `device-of-${account}` } }));

  router.route('GET /api/library/folders', ({ account }) =>
    state.featureOn ? { body: { folders: foldersOf(account) } } : NOT_FOUND,
  );

  router.route('POST /api/library/folders', ({ account, body }) => {
    if (!state.featureOn) return NOT_FOUND;
    const folders = foldersOf(account);
    // Paths are compared exactly, so `/tv` and `/tv/` count as two folders.
    if (folders.some(({ path }) => path === body.path)) return { status: 409, body: { error: 'duplicate' } };
    const row = {
      id: randomUUID(),
      agent_id: String(body.agent_id),
      path: String(body.path),
      enabled: true,
    };
    folders.push(row);
    return { status: 201, body: { folder: row } };
  });

  router.route('PATCH /api/library/folders/:id', ({ account, params, body }) => {
    const row = foldersOf(account).find(({ id }) => id === params.id);
    if (!state.featureOn || !row) return NOT_FOUND;
    // Anything but a literal true disables the folder, including a body without the field.
    row.enabled = body.enabled === true;
    return { body: { folder: row } };
  });

  router.route('DELETE /api/library/folders/:id', ({ account, params }) => {
    const folders = foldersOf(account);
    const at = folders.findIndex(({ id }) => id === params.id);
    if (!state.featureOn || at < 0) return NOT_FOUND;
    folders.splice(at, 1);
    return { status: 204 };
  });

  return state;
}
