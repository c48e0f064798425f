/** The account's recordings. An agent starts each of them, and ends it with one report. */
import type { JsonRecord } from '../../src/util/records.js';
import type { Answer, BackendRequest, Router } from './router.js';

/**
 * A row starts as `recording` and moves at most once to a final status, through the `end` function
 * that both report routes share. The schedule routes create rows with `begin` and later read their
 * status from the same map to decide which schedules to list.
 */
export interface RecordingRow {
  id: string;
  title: string;
  status: 'recording' | 'completed' | 'partial' | 'failed';
  /** The body of the final report. */
  report?: JsonRecord;
}

export interface RecordingsState {
  rows: Map<string, RecordingRow>;
  /** Adds a recording, as when an agent starts one. */
  begin(id: string, title: string): RecordingRow;
}

export function addRecordingRoutes(router: Router): RecordingsState {
  const rows = new Map<string, RecordingRow>();

  router.route('GET /api/recordings', ({ query }) => {
    const status = query.get('status');
    const listed = [...rows.values()].filter((row) => status === null || row.status === status);
    // Reports stay out of this list and can be read from `rows`.
    return { body: { recordings: listed.map(({ id, title, status }) => ({ id, title, status })) } };
  });

  const end = ({ body }: BackendRequest, status: RecordingRow['status']): Answer => {
    const row = rows.get(String(body.recording_id));
    if (!row) return { status: 404, body: { error: 'no such recording' } };
    // The first report wins: after `complete`, a later `fail` gets 409 and changes neither the
    // status nor the stored report.
    if (row.status !== 'recording') return { status: 409, body: { error: 'already final' } };
    row.status = status;
    row.report = body;
    return { body: { id: row.id, status } };
  };
  // Only a literal true marks the recording as partial, and any other value counts as completed.
  router.route('POST /api/recordings/complete', (request) =>
    end(request, request.body.partial === true ? 'partial' : 'completed'),
  );
  router.route('POST /api/recordings/fail', (request) => end(request, 'failed'));

  return {
    rows,
    begin(id, title) {
      const row: RecordingRow = { id, title, status: 'recording' };
      rows.set(id, row);
      return row;
    },
  };
}
