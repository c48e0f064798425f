/** The household's recording schedule: what agents poll, begin and warn about. */
import { randomUUID } from 'node:crypto';
import type { JsonRecord } from '../../src/services/util/records.js';
import type { RecordingsState } from './recordings.js';
import type { Router } from './router.js';

export interface ScheduleRow extends JsonRecord {
  id: string;
  title: string;
  channel_number: string;
  start_time: string;
  end_time: string;
}

export interface SchedulesState {
  /** A row leaves the agents' list when something of it has been recorded. */
  rows: ScheduleRow[];
  /** By schedule: what the user chose in the record dialog, sent with the answer to a start. */
  startOptions: Map<string, JsonRecord>;
  /** By recording, the schedule that it belongs to. */
  begun: Map<string, string>;
  /** Schedules a programme that begins and ends so many seconds from now, without padding unless the row says so. */
  add(startInSec: number, endInSec: number, row?: Partial<ScheduleRow>): ScheduleRow;
}

export function addScheduleRoutes(router: Router, recordings: RecordingsState): SchedulesState {
  const state: SchedulesState = {
    rows: [],
    startOptions: new Map(),
    begun: new Map(),
    add(startInSec, endInSec, row = {}) {
      const at = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString();
      const added: ScheduleRow = {
        id: randomUUID(),
        title: 'Evening News',
        channel_number: '7.1',
        start_time: at(startInSec),
        end_time: at(endInSec),
        end_padding_min: 0,
        ...row,
      };
      state.rows.push(added);
      return added;
    },
  };
  const isOver = ({ id }: ScheduleRow) =>
    [...state.begun].some(
      ([recording, schedule]) =>
        schedule === id && /completed|partial/.test(recordings.rows.get(recording)?.status ?? ''),
    );

  router.route('GET /api/recordings/pending', () => ({
    body: { schedules: state.rows.filter((row) => !isOver(row)) },
  }));

  router.route('POST /api/recordings/start', ({ body }) => {
    const schedule = state.rows.find(({ id }) => id === body.schedule_id);
    if (!schedule) return { status: 404, body: { error: 'no such schedule' } };
    const recording = recordings.begin(randomUUID(), schedule.title);
    state.begun.set(recording.id, schedule.id);
    return { body: { recording_id: recording.id, ...state.startOptions.get(schedule.id) } };
  });

  router.route('POST /api/recordings/preflight-warn', () => ({ body: {} }));

  return state;
}
