/** The account's scheduled recordings, which agents fetch and start. */
import { randomUUID } from 'node:crypto';
import type { JsonRecord } from '../../src/util/records.js';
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
  /** All scheduled recordings. Agents do not get those that were recorded, even if only partly. */
  rows: ScheduleRow[];
  /** What the list leaves out, although it is still to be recorded. */
  leavesOut: 'nothing' | 'running' | 'begun';
  /** The user's options for a recording, by schedule id. An agent gets them when it starts the recording. */
  startOptions: Map<string, JsonRecord>;
  /** The schedule id of each recording, by recording id. */
  begun: Map<string, string>;
  /**
   * Schedules a programme that starts and ends this many seconds from now. It has no end padding, unless `row` sets
   * one.
   */
  add(startInSec: number, endInSec: number, row?: Partial<ScheduleRow>): ScheduleRow;
}

export function addScheduleRoutes(router: Router, recordings: RecordingsState): SchedulesState {
  const state: SchedulesState = {
    rows: [],
    leavesOut: 'nothing',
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
  const isListed = ({ id, start_time }: ScheduleRow) => {
    if (state.leavesOut === 'begun' && Date.parse(start_time) <= Date.now()) return false;
    const unlisted = state.leavesOut === 'running' ? /completed|partial|recording/ : /completed|partial/;
    return ![...state.begun].some(
      ([recording, schedule]) =>
        schedule === id && unlisted.test(recordings.rows.get(recording)?.status ?? ''),
    );
  };

  router.route('GET /api/recordings/pending', () => ({
    body: { schedules: state.rows.filter(isListed) },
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
