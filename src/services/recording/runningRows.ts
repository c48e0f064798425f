/** Fetches the recordings that the backend lists as running. */
import { getApiClient } from '../../session/api.js';
import { asRecord, textOrNull } from '../../util/records.js';

export interface RunningRow {
  id: string;
  title: string;
  /** Missing when the backend does not say to which schedule the recording belongs. */
  scheduleId?: string;
}

/** Rejects when the backend does not answer. */
export async function fetchRunningRows(): Promise<RunningRow[]> {
  const { data } = await getApiClient().get('/api/recordings?status=recording');
  const { recordings, data: listed } = asRecord(data);
  const rows = [data, recordings, listed].find((value) => Array.isArray(value)) ?? [];
  return rows.flatMap((raw) => {
    const row = asRecord(raw);
    const id = textOrNull(row.id ?? row.recording_id);
    const title = row.title ?? row.program_title;
    const scheduleId = textOrNull(row.schedule_id ?? row.scheduleId) ?? undefined;
    if (id !== null) return [{ id, title: typeof title === 'string' ? title : 'Untitled', scheduleId }];
    console.warn('[reconciliation] row missing id — skipping', raw);
    return [];
  });
}
