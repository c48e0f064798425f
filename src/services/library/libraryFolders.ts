/** Stores the account's library folders, and checks that a served file really is in an enabled one. */
import { sep } from 'node:path';
import { getApiClient } from '../../session/api.js';
import { onAccountChange } from '../../session/auth.js';
import { failedStatus, failureMessage } from '../../session/http.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { createAccountMemory } from '../core/accountMemory.js';
import { updateTray } from '../core/agentState.js';
import { realpath } from '../core/drives.js';

export interface LibraryFolder {
  id: string;
  /** The backend's id of the agent that owns the folder. */
  agent_id: string;
  path: string;
  enabled: boolean;
}

type Failure = { kind: 'error'; status: number | null; message: string };

export type FolderListResult = { kind: 'ok'; folders: LibraryFolder[] } | { kind: 'flag_off' } | Failure;

export type FolderOpResult =
  /** `folder` is missing after a deletion. */
  | { kind: 'ok'; folder?: LibraryFolder }
  | { kind: 'no_agent' | 'flag_off' | 'duplicate' | 'not_found' }
  | Failure;

const FOLDERS = '/api/library/folders';
const RELOAD_COOLDOWN_MS = 10_000;
const RETRY_DELAYS_MS = [15_000, 60_000, 180_000, 600_000];
const IGNORES_CASE = process.platform === 'darwin' || process.platform === 'win32';

/** The folders of one account. Another account gets a new object, so that late answers change only the old one. */
interface Registry {
  featureOn: boolean | null;
  folders: LibraryFolder[];
  load: { kind: 'never' } | { kind: 'loaded' | 'stale'; atMs: number; lastError?: string };
  agentId: string | null;
  reload: Promise<unknown> | null;
  /** Counts the changes made by this agent. A list that was requested before a change is requested again. */
  changes: number;
}

const emptyRegistry = (): Registry => ({
  featureOn: null,
  folders: [],
  load: { kind: 'never' },
  agentId: null,
  reload: null,
  changes: 0,
});

let registry = emptyRegistry();
const memory = createAccountMemory('library-folders.json');

onAccountChange(() => {
  registry = emptyRegistry();
});

/** Returns null before the first answer of the backend. */
export function isLibraryFeatureEnabled(): boolean | null {
  return registry.featureOn;
}

/** Returns the folders of this agent, or of all agents while its own id is unknown. */
export function getCachedLibraryFolders(): LibraryFolder[] {
  const { agentId, folders } = registry;
  return agentId === null ? folders : folders.filter((folder) => folder.agent_id === agentId);
}

/** Returns a summary for the log line about a refused library request. */
export function describeFolderCache(): string {
  const { load, featureOn, folders } = registry;
  const age = load.kind === 'never' ? 'never' : `${Math.round((Date.now() - load.atMs) / 1000)}s ago`;
  const enabled = folders.filter((folder) => folder.enabled).length;
  const error = load.kind === 'stale' ? ` lastError=${load.lastError}` : '';
  return `load=${load.kind}(${age}) flag=${featureOn} folders=${folders.length} enabled=${enabled}${error}`;
}

/** Returns the backend's id of this agent, or null when the backend does not answer. */
export async function resolveAgentId(): Promise<string | null> {
  const known = registry;
  if (known.agentId !== null) return known.agentId;
  try {
    const { data } = await getApiClient().post('/system/agent', {});
    known.agentId = textOrNull(asRecord(data).device_id);
    if (known.agentId === null) console.warn('[libraryFolders] /system/agent returned no device_id');
    else setFolders(known, known.folders);
  } catch (error) {
    console.error('[libraryFolders] failed to resolve agent_id', failureMessage(error));
  }
  return known.agentId;
}

/** Uses the folders of the last run until the backend lists them, so that films also play after a start during an outage. */
export function recallLibraryFolders(): void {
  registry.folders = parseFolders(memory.recall());
}

export async function refreshLibraryFolders(): Promise<FolderListResult> {
  const known = registry;
  const { changes } = known;
  try {
    const { data } = await getApiClient().get(FOLDERS);
    if (changes !== known.changes) return refreshLibraryFolders();
    const { folders } = asRecord(data);
    known.featureOn = true;
    known.load = { kind: 'loaded', atMs: Date.now() };
    setFolders(known, parseFolders(folders));
    return { kind: 'ok', folders: known.folders };
  } catch (error) {
    const failure = failureOf(error);
    if (failure.status === 404) {
      known.featureOn = false;
      known.load = { kind: 'loaded', atMs: Date.now() };
      setFolders(known, []);
      return { kind: 'flag_off' };
    }
    const { status, message } = failure;
    known.load = { kind: 'stale', atMs: Date.now(), lastError: `${status ?? 'no-status'}:${message}` };
    console.warn(
      `[libraryFolders] refresh FAILED status=${status ?? 'none'} err=${message} — ` +
        `library requests will deny until a reload succeeds (${describeFolderCache()})`,
    );
    return failure;
  }
}

/** Fetches the folders, with retries. Until this succeeds, library requests are refused. */
export async function refreshLibraryFoldersWithRetry(): Promise<void> {
  for (const [index, delay] of [...RETRY_DELAYS_MS, null].entries()) {
    const answer = await refreshLibraryFolders();
    if (answer.kind !== 'error') {
      if (index > 0) console.log(`[main] library folder refresh succeeded on attempt ${index + 1}`);
      break;
    }
    if (delay === null) {
      console.error(
        '[main] library folder refresh failed on every startup attempt — library playback will retry per-request until one succeeds',
      );
    } else {
      await new Promise<void>((resolve) => setTimeout(resolve, delay).unref());
    }
  }
  updateTray();
}

export async function addLibraryFolder(rawPath: string): Promise<FolderOpResult> {
  const known = registry;
  const agentId = await resolveAgentId();
  if (agentId === null) return { kind: 'no_agent' };
  try {
    const body = { agent_id: agentId, path: withoutTrailingSeparators(rawPath) };
    const folder = parseFolder(asRecord((await getApiClient().post(FOLDERS, body)).data).folder);
    noteChange(known);
    if (folder === null) return { kind: 'error', status: null, message: 'POST returned no folder' };
    setFolders(known, [...foldersWithout(known, folder.id), folder]);
    return { kind: 'ok', folder };
  } catch (error) {
    const failure = failureOf(error);
    if (failure.status === 409) return { kind: 'duplicate' };
    if (failure.status !== 404) return failure;
    known.featureOn = false;
    return { kind: 'flag_off' };
  }
}

export async function setLibraryFolderEnabled(id: string, enabled: boolean): Promise<FolderOpResult> {
  const known = registry;
  try {
    const { data } = await getApiClient().patch(folderPath(id), { enabled });
    const folder = parseFolder(asRecord(data).folder);
    noteChange(known);
    if (folder === null) return { kind: 'error', status: null, message: 'PATCH returned no folder' };
    const folders = known.folders.map((row) => (row.id === id ? folder : row));
    setFolders(known, folders);
    return { kind: 'ok', folder };
  } catch (error) {
    return missingOrFailed(known, id, error);
  }
}

export async function deleteLibraryFolder(id: string): Promise<FolderOpResult> {
  const known = registry;
  try {
    await getApiClient().delete(folderPath(id));
    noteChange(known);
    setFolders(known, foldersWithout(known, id));
    return { kind: 'ok' };
  } catch (error) {
    return missingOrFailed(known, id, error);
  }
}

/**
 * Returns the real path of a file in an enabled folder, or null. Open the returned path, not the requested one. Callers
 * answer null like a missing file, to reveal nothing about other files on this computer.
 */
export async function assertPathUnderEnabledFolder(sourcePath: string): Promise<string | null> {
  const enabled = () => getCachedLibraryFolders().filter((folder) => folder.enabled);
  if (enabled().length === 0 && registry.load.kind !== 'loaded') await reloadForDecision();
  return assertPathUnderFolders(sourcePath, enabled());
}

export async function assertPathUnderFolders(
  sourcePath: string,
  folders: readonly LibraryFolder[],
): Promise<string | null> {
  const enabled = folders.filter((folder) => folder.enabled);
  if (enabled.length === 0) return null;
  const candidate = await realpath(sourcePath).catch(() => null);
  if (candidate === null) return null;
  // Try the folder that the path names first: another one may be on a drive that does not answer.
  const isNamed = ({ path }: LibraryFolder) => liesUnder(sourcePath, path);
  for (const folder of enabled.toSorted((a, b) => Number(isNamed(b)) - Number(isNamed(a)))) {
    const root = await realpath(folder.path).catch(() => null);
    if (root !== null && liesUnder(candidate, root)) return candidate;
  }
  return null;
}

/**
 * Reloads the folders for a request. Concurrent requests share one reload, and a failed one is repeated only after a
 * pause.
 */
async function reloadForDecision(): Promise<void> {
  const known = registry;
  const { load } = known;
  if (known.reload === null && load.kind === 'stale' && Date.now() - load.atMs < RELOAD_COOLDOWN_MS) return;
  known.reload ??= refreshLibraryFolders().finally(() => {
    known.reload = null;
  });
  await known.reload;
}

function liesUnder(candidate: string, root: string): boolean {
  const prefix = root.endsWith(sep) ? root : root + sep;
  return IGNORES_CASE
    ? candidate.toLowerCase().startsWith(prefix.toLowerCase())
    : candidate.startsWith(prefix);
}

function noteChange(known: Registry): void {
  known.featureOn = true;
  known.changes += 1;
}

/** A 404 means that the folder does not exist, unless the feature is switched off for this account. */
function missingOrFailed(known: Registry, id: string, error: unknown): FolderOpResult {
  const failure = failureOf(error);
  if (failure.status !== 404) return failure;
  if (known.featureOn === false) return { kind: 'flag_off' };
  setFolders(known, foldersWithout(known, id));
  return { kind: 'not_found' };
}

function foldersWithout({ folders }: Registry, id: string): LibraryFolder[] {
  return folders.filter((row) => row.id !== id);
}

/** Changes the folders, and stores those of this agent for its next start. */
function setFolders(known: Registry, folders: LibraryFolder[]): void {
  known.folders = folders;
  if (known === registry) memory.store(getCachedLibraryFolders());
}

function failureOf(error: unknown): Failure {
  return { kind: 'error', status: failedStatus(error), message: failureMessage(error) };
}

function folderPath(id: string): string {
  return `${FOLDERS}/${encodeURIComponent(id)}`;
}

function parseFolders(rows: unknown): LibraryFolder[] {
  return Array.isArray(rows) ? rows.flatMap((row) => parseFolder(row) ?? []) : [];
}

function parseFolder(value: unknown): LibraryFolder | null {
  const row = asRecord(value);
  const id = textOrNull(row.id);
  const path = textOrNull(row.path);
  if (id === null || path === null) return null;
  return { id, agent_id: textOrNull(row.agent_id) ?? '', path, enabled: row.enabled === true };
}

function withoutTrailingSeparators(path: string): string {
  let rest = path;
  while (rest.length > 1 && /[\\/]$/.test(rest) && !/^[a-z]:[\\/]$/i.test(rest)) rest = rest.slice(0, -1);
  return rest;
}
