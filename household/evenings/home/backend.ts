/** The backend of a simulated home: the household's schedule, and one row for every recording that was started. */
import { isDeepStrictEqual } from 'node:util';
import { asRecord } from '../../../src/util/records.js';
import type { Send } from '../agent/httpLibrary.js';
import type { Clock } from './clock.js';
import { sourceOf } from './webChannels.js';

interface Times {
  startMs: number;
  endMs: number;
  paddingMs: number;
}

export interface Programme extends Times {
  id: string;
  /** The account that has scheduled it. */
  account: string;
  title: string;
  channel: string;
  /** The earliest start and the latest end that it has had, with padding. */
  earliestMs: number;
  latestMs: number;
  /** The latest end that it has had, without padding. */
  latestEndMs: number;
  /** The programme's end with padding before the guide changed it. */
  firstEndMs: number;
  /**
   * The agent must hear of the last change before this time. Otherwise, it cannot record the programme like one that was never
   * changed. Infinite without a change.
   */
  changeDueMs: number;
  /** When the household asked for it. */
  askedMs: number;
  /** When the household cancelled it; null when it is still wanted. */
  cancelledMs: number | null;
  /** When the agent was first sent the schedule as it is now; null before that. */
  sentMs: number | null;
  /** The times that the agent was last sent; null when it knows of no schedule. */
  told: Times | null;
  /** True when the programme has left the list shortly before its start. Only the answer to a start tells the agent more. */
  looksCancelled: boolean;
  /** When the agent first heard of the programme; null before that, and after a sign-out. */
  heardMs: number | null;
  /** When the agent could first know that the schedule is cancelled or the recording stopped. */
  unwantedMs: number | null;
  /** When the backend first refused to start it, because it was cancelled. */
  refusedMs: number | null;
}

export interface Row {
  id: string;
  programme: Programme;
  status: 'recording' | 'completed' | 'partial' | 'failed';
  startedMs: number;
  /** Which agent of the household records it. */
  by: 'this' | 'another';
  /** When this agent heard that another one may record; null before that. */
  heardMs: number | null;
  report: Record<string, unknown>;
  /** Null while it is being recorded. After a crash, the backend does not know the end. */
  endedMs: number | null;
}

/**
 * `down` refuses connections, `silent` never answers, `error` answers 503, `slow` needs up to 25 s, `page` answers
 * everything with a web page, `deaf` does what it is asked but its answers are lost, `lossy` has a bad connection, `readOnly`
 * answers 503 to everything that would change something, and `refusing` no longer accepts the session.
 */
export type Health =
  'up' | 'down' | 'silent' | 'error' | 'slow' | 'page' | 'deaf' | 'lossy' | 'readOnly' | 'refusing';

/** The agent still asks for what leaves the list so shortly before its time. */
const ADVANCE_MS = 3_600_000;
/** With a bad connection, two of ten requests are lost, and the answers to two others. */
const LOST_REQUEST_MS = 235;
const LOST_ANSWER_MS = 95;

export class Backend {
  health: Health = 'up';
  /** False while the agent quits, because it then ignores the answers. */
  isAgentListening = true;
  /** The account that is signed in on the agent's computer; null after a sign-out. */
  signedInAs: string | null = 'user';
  /** Which agent of the household may record from the tuner box. */
  recorder: 'this' | 'another' = 'this';
  /** Which programmes the backend's list leaves out although the household still wants them. */
  leavesOut: 'nothing' | 'running' | 'begun' = 'nothing';
  /** Which of them may do so as far as this agent has heard. */
  toldRecorder: 'this' | 'another' = 'this';
  /** The household's channels. */
  readonly lineup: object[];
  readonly programmes: Programme[] = [];
  readonly rows: Row[] = [];
  /** What the agent has said about programmes that it may not be able to record. */
  readonly warnings: { title: string; code: unknown; atMs: number }[] = [];
  /** The programmes whose recording an agent has tried to start here, even if the request was refused or lost. */
  readonly #asked = new Set<Programme>();
  /** The programmes that an agent has received in a list. */
  readonly #listed = new Set<Programme>();
  /** The account that sends the present request. */
  #account = '';
  /** Called when the agent gets the answer to the present request. */
  #whenHeard = () => {};
  readonly #clock: Clock;
  readonly #log: (line: string) => void;
  /** How long the next answer takes. */
  readonly #delayMs: () => number;

  constructor(clock: Clock, lineup: object[], delayMs: () => number, log: (line: string) => void) {
    this.#clock = clock;
    this.lineup = lineup;
    this.#delayMs = delayMs;
    this.#log = log;
  }

  /** Returns the programmes that are still to be recorded. */
  pending(): Programme[] {
    const isSaved = (programme: Programme) =>
      this.rows.some((row) => row.programme === programme && /completed|partial/.test(row.status));
    return this.programmes.filter((programme) => programme.cancelledMs === null && !isSaved(programme));
  }

  /** Returns true when the list of programmes that are still to be recorded names this one. */
  lists(programme: Programme): boolean {
    return this.pending().includes(programme) && !this.#isLeftOut(programme);
  }

  #isLeftOut(programme: Programme): boolean {
    if (this.leavesOut === 'begun') return programme.startMs - programme.paddingMs <= this.#clock.now;
    const isRunning = () =>
      this.rows.some((row) => row.programme === programme && row.status === 'recording');
    return this.leavesOut === 'running' && isRunning();
  }

  addRow(programme: Programme, by: Row['by']): Row {
    const id = `row${this.rows.length + 1}`;
    const startedMs = this.#clock.now;
    const heardMs = this.toldRecorder === 'another' ? startedMs : null;
    const times = { startedMs, heardMs, endedMs: null };
    const row: Row = { id, programme, status: 'recording', by, ...times, report: {} };
    this.rows.push(row);
    this.#asked.add(programme);
    return row;
  }

  /** Answers a request of the agent. Returns null when there is no answer in time. */
  readonly send: Send = ({ method, url, token, body, timeoutMs }) =>
    new Promise((resolve) => {
      const path = url.replace(/^https?:\/\/[^/]+/, '');
      const run = this.#clock.agentRun;
      const asked = this.programmes.find(({ id }) => id === asRecord(body).schedule_id);
      if (asked !== undefined && path === '/api/recordings/start') this.#asked.add(asked);
      const later = (ms: number, answer: Awaited<ReturnType<Send>>, whenHeard = () => {}) => {
        const arrive = () => {
          if (this.isAgentListening) whenHeard();
          resolve(answer);
        };
        if (run === this.#clock.agentRun) this.#clock.after(ms, arrive, true);
      };
      const health = this.#healthNow();
      const delayMs = this.#delayMs() * (health === 'slow' ? 50 : 1);
      if (delayMs > timeoutMs) later(timeoutMs, null);
      if (health === 'down') return later(20, null);
      if (health === 'silent') return later(timeoutMs, null);
      // The request reaches the backend even if the agent is killed before the answer.
      this.#clock.after(delayMs / 2, () => {
        if (health === 'error' || (health === 'readOnly' && method === 'POST'))
          return later(delayMs / 2, { status: 503, data: {} });
        if (health === 'refusing') return later(delayMs / 2, { status: 401, data: {} });
        if (health === 'page') return later(delayMs / 2, { status: 200, data: '<html>Please wait</html>' });
        this.#whenHeard = () => {};
        if (token !== null) this.#account = accountOf(token);
        if (path === '/auth/refresh' && token)
          return later(delayMs / 2, { status: 200, data: { access_token: token } });
        const answer =
          token === null ? this.#answerStranger(path) : this.#answer(`${method} ${path}`, asRecord(body));
        if (path.startsWith('/api/recordings/') && method === 'POST')
          this.#log(`BACKEND ${path} ${JSON.stringify(body)} → ${JSON.stringify(answer)}`);
        if (health === 'deaf' && method === 'POST') return later(timeoutMs, null);
        later(
          delayMs / 2,
          typeof answer === 'number' ? { status: answer, data: {} } : { status: 200, data: answer },
          delayMs <= timeoutMs ? this.#whenHeard : undefined,
        );
      });
    });

  /** Returns what happens to the next request. On a bad connection, chance decides for each request. */
  #healthNow(): Health {
    if (this.health !== 'lossy') return this.health;
    const delayMs = this.#delayMs();
    if (delayMs > LOST_REQUEST_MS) return 'silent';
    return delayMs > LOST_ANSWER_MS ? 'deaf' : 'up';
  }

  /** Answers somebody who is not signed in. */
  #answerStranger(path: string): object | number {
    return path.startsWith('/api/auth/') ? {} : 401;
  }

  /** Returns a body, or the status of an error. */
  #answer(route: string, body: Record<string, unknown>): object | number {
    switch (route) {
      case 'GET /api/recordings/pending': {
        const listed = this.programmes.filter((one) => one.account === this.#account && this.lists(one));
        this.#whenHeard = this.#noteWhenHeard(listed);
        return { schedules: listed.map(scheduleOf) };
      }
      case 'GET /api/recordings?status=recording': {
        const running = this.rows.filter(
          ({ status, programme }) => status === 'recording' && programme.account === this.#account,
        );
        return {
          recordings: running.map(({ id, programme, status }) => ({ id, title: programme.title, status })),
        };
      }
      case 'POST /api/recordings/start': {
        const programme = this.programmes.find(({ id }) => id === body.schedule_id);
        if (programme === undefined || programme.account !== this.#account) return 404;
        if (programme.cancelledMs !== null) {
          this.#whenHeard = () => {
            programme.refusedMs ??= this.#clock.now;
          };
          return 404;
        }
        this.#whenHeard = () => {
          programme.looksCancelled = false;
        };
        return { recording_id: this.addRow(programme, 'this').id };
      }
      case 'POST /api/recordings/preflight-warn': {
        const title = this.programmes.find(({ id }) => id === body.schedule_id)?.title ?? '';
        this.warnings.push({ title, code: body.error_code, atMs: this.#clock.now });
        return {};
      }
      case 'POST /api/recordings/complete':
        return this.#end(body, body.partial === true ? 'partial' : 'completed');
      case 'POST /api/recordings/fail':
        return this.#end(body, 'failed');
      case 'GET /guide/channels':
        return { channels: this.lineup };
      case 'POST /system/heartbeat': {
        if (body.releasing === true) return {};
        const { recorder } = this;
        this.#whenHeard = () => {
          this.toldRecorder = recorder;
          if (recorder === 'this') return;
          for (const row of this.rows) if (row.endedMs === null) row.heardMs ??= this.#clock.now;
        };
        const claim = { hdhomerunId: 'BOX', granted: this.recorder === 'this', ownerAgentLabel: 'Attic' };
        return { deviceClaims: [claim] };
      }
      default:
        return {};
    }
  }

  /** Returns a function that notes what the agent knows from the list. Call it when the list arrives. */
  #noteWhenHeard(listed: Programme[]): () => void {
    const times = listed.map(timesOf);
    // A programme that is missing in the list need not be cancelled: it may be recorded in part, or the user may have just
    // asked for it. Then only the answer to a start tells the agent more.
    const account = this.#account;
    const missing = this.programmes.filter(
      (one) =>
        one.account === account && this.#listed.has(one) && !this.#asked.has(one) && !listed.includes(one),
    );
    const cancelled = missing.filter((one) => one.cancelledMs !== null && !this.#isLeftOut(one));
    return () => {
      if (account !== this.signedInAs) return; // the agent ignores the list of an account that has signed out
      const { now } = this.#clock;
      for (const [index, programme] of listed.entries()) {
        programme.heardMs ??= now;
        this.#listed.add(programme);
        programme.told = times[index] ?? null;
        programme.looksCancelled = false;
        if (isDeepStrictEqual(timesOf(programme), programme.told)) programme.sentMs ??= now; // not changed since
      }
      for (const programme of cancelled) programme.unwantedMs ??= now;
      // What leaves the list long before its time looks cancelled, although the guide may have moved it into the past.
      for (const programme of missing) {
        const { startMs, paddingMs } = programme.told ?? programme;
        const advanceMs = startMs - paddingMs - (now + this.#clock.errorMs);
        if (advanceMs > ADVANCE_MS) programme.told = null;
        else if (advanceMs > 0) programme.looksCancelled = true;
      }
    };
  }

  #end(report: Record<string, unknown>, status: Row['status']): object | number {
    const row = this.rows.find(({ id }) => id === report.recording_id);
    if (row === undefined) return 404;
    if (row.status !== 'recording') return 409;
    Object.assign(row, { status, report, endedMs: row.endedMs ?? this.#clock.now });
    return {};
  }
}

function accountOf(token: string): string {
  return JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64').toString()).sub;
}

export function timesOf({ startMs, endMs, paddingMs }: Programme): Times {
  return { startMs, endMs, paddingMs };
}

export function scheduleOf({ id, title, channel, startMs, endMs, paddingMs }: Programme): object {
  return {
    id,
    title,
    channel_number: channel,
    ...sourceOf(channel),
    start_time: new Date(startMs).toISOString(),
    end_time: new Date(endMs).toISOString(),
    start_padding_min: paddingMs / 60_000,
    end_padding_min: paddingMs / 60_000,
  };
}
