/** Reads the household's library items from the backend. */
import { getApiClient } from '../../session/api.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, isRecord, numberOrNull, textOrNull } from '../../util/records.js';
import { getAgentId } from '../core/userConfig.js';

/** A span that players can skip, in seconds from the start of the file. */
export interface ItemMarker {
  start_sec: number;
  end_sec: number;
  kind?: string;
}

/** One library item as the backend lists it. Fields that are missing or of a wrong type are undefined. */
export interface LibraryItemRow {
  id: string;
  /** The path that an agent reported. It is untrusted: check that it is in a library folder before opening the file. */
  source_path?: string;
  size_bytes?: number;
  /** Null when the agent could not read the duration from the file. */
  duration_seconds?: number | null;
  /** The id of the agent's installation that reported the file. Two computers of a household can share one device row. */
  origin_agent?: string;
  is_recording?: boolean;
  recording_id?: string;
  channel_number?: string;
  program_title?: string;
  title_clean?: string;
  category?: string;
  season?: number;
  episode?: number;
  tmdb_id?: string;
  /** ISO 8601. */
  added_at?: string;
  /** Null until commercial detection has reported on the item. */
  skip_markers?: ItemMarker[] | null;
  segment_markers?: ItemMarker[] | null;
  segment_rule_version?: number;
  /** `commercial_detection` is false when the user has disabled it for this recording. */
  save_as?: { commercial_detection?: boolean };
}

/** The largest page that the backend sends. */
const PAGE_SIZE = 200;

/** Returns false if another computer of the household has reported the file. */
export function isReportedHere({ origin_agent }: LibraryItemRow): boolean {
  return origin_agent === undefined || origin_agent === getAgentId();
}

/** Fetches the items page by page. With `agentId`, only those of that device. Rejects when a request fails. */
export async function* fetchItemPages(agentId?: string): AsyncGenerator<LibraryItemRow[]> {
  for (let offset = 0; ; offset += PAGE_SIZE) {
    const params = { agent_id: agentId, limit: PAGE_SIZE, offset };
    const { items } = asRecord((await getApiClient().get('/api/library/items', { params })).data);
    const rows = Array.isArray(items) ? items : [];
    yield rows.flatMap((row) => parseItemRow(row) ?? []);
    if (rows.length < PAGE_SIZE) return;
  }
}

/** Returns one item with all its fields, such as its `subtitles`. Rejects when the request fails. */
export async function fetchItem(id: string, timeoutMs?: number): Promise<JsonRecord> {
  const path = `/api/library/items/${encodeURIComponent(id)}`;
  const { data } = await getApiClient().get(path, { timeout: timeoutMs });
  return asRecord(asRecord(data).item);
}

/** Returns null for a row without an id. */
export function parseItemRow(value: unknown): LibraryItemRow | null {
  const row = asRecord(value);
  const id = textOrNull(row.id);
  if (id === null) return null;
  const text = (field: unknown) => textOrNull(field) ?? undefined;
  const number = (field: unknown) => numberOrNull(field) ?? undefined;
  const tmdbId = numberOrNull(row.tmdb_id);
  return {
    id,
    source_path: text(row.source_path),
    size_bytes: number(row.size_bytes),
    duration_seconds: row.duration_seconds === null ? null : number(row.duration_seconds),
    origin_agent: text(row.origin_agent),
    is_recording: row.is_recording === true,
    recording_id: text(row.recording_id),
    channel_number: text(row.channel_number),
    program_title: text(row.program_title),
    title_clean: text(row.title_clean),
    category: text(row.category),
    season: number(row.season),
    episode: number(row.episode),
    tmdb_id: tmdbId === null ? text(row.tmdb_id) : String(tmdbId),
    added_at: text(row.added_at),
    skip_markers: parseMarkers(row.skip_markers),
    segment_markers: parseMarkers(row.segment_markers),
    segment_rule_version: number(row.segment_rule_version),
    save_as: { commercial_detection: asRecord(row.save_as).commercial_detection !== false },
  };
}

function parseMarkers(value: unknown): ItemMarker[] | null {
  if (!Array.isArray(value)) return null;
  return value.filter(isRecord).flatMap(({ start_sec, end_sec, kind }) => {
    const [start, end] = [numberOrNull(start_sec), numberOrNull(end_sec)];
    if (start === null || end === null) return [];
    return { start_sec: start, end_sec: end, kind: textOrNull(kind) ?? undefined };
  });
}
