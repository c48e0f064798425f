import {
  existsSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import { normalizeSchedule } from '../../src/services/recording/schedule.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { canMountDrives, mountDrive } from '../silentDrive.js';

/** The waits of the tested code in ms, which does not really wait. */
const waits = vi.hoisted((): number[] => []);
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<typeof import('node:timers/promises')>()),
  setTimeout: async (ms: number) => void waits.push(ms),
}));

const MIB = 1_048_576;
const desktop = createFakeShell();
let backend: Backend;
let root: string;
let journal: typeof import('../../src/services/recording/recorder/pendingCompletions.js');
let records: typeof import('../../src/services/recording/programmes.js');
let reconciliation: typeof import('../../src/services/recording/recordingReconciliation.js');

beforeEach(async () => {
  backend = await startBackend();
  await backend.session.signIn(desktop.keychain);
  process.env.BACKEND_URL = backend.url;
  for (const folder of [trevik(), privateFolder()])
    rmSync(folder, { recursive: true, maxRetries: 3, force: true });
  root = trevik('Recordings');
  mkdirSync(root, { recursive: true });
  await start();
});

afterEach(async () => {
  vi.useRealTimers();
  await backend.close();
});

/** Starts the agent's modules again with the files of the previous run. */
async function start(): Promise<void> {
  waits.length = 0;
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  journal = await import('../../src/services/recording/recorder/pendingCompletions.js');
  records = await import('../../src/services/recording/programmes.js');
  reconciliation = await import('../../src/services/recording/recordingReconciliation.js');
}

function trevik(...below: string[]): string {
  return join(process.env.HOME ?? '', 'Trevik', ...below);
}

function privateFolder(): string {
  return join(process.env.HOME ?? '', '.trevik');
}

function put(name: string, bytes = MIB): string {
  const path = join(root, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '');
  truncateSync(path, bytes);
  return path;
}

/** Creates a file that was last written this many minutes from now. */
function putAt(minutes: number, name: string): string {
  const path = put(name);
  const seconds = Date.now() / 1000 + minutes * 60;
  utimesSync(path, seconds, seconds);
  return path;
}

/** Returns the record of a programme that has just ended. */
function programmeOf(id: string) {
  const end_time = new Date(Date.now() - 60_000).toISOString();
  return records.programmeOf(normalizeSchedule({ id: `schedule of ${id}`, title: 'News', end_time }));
}

/** Does what the recorder does before it starts a capture. */
function beginCapture(id: string, title: string, file?: string, minutes = 0): void {
  backend.recordings.begin(id, title);
  noteCapture(id, file, minutes);
}

function noteCapture(id: string, file?: string, minutes = 0): void {
  const attempt = records.beginAttempt(programmeOf(id));
  attempt.recordingId = id;
  attempt.row = 'open';
  attempt.endMs = Date.now() + minutes * 60_000;
  if (file) records.noteFile(attempt, file);
  records.saveProgrammes();
}

const journalFile = (name = '') => trevik('.cache/pending-completions', name);
/** Waits until the journal, which is written in the background, has exactly these files. */
const journalHas = (files: string[]) =>
  vi.waitFor(() => expect(existsSync(journalFile()) ? readdirSync(journalFile()) : []).toEqual(files));
const attempts = () => backend.received('POST /api/recordings/complete').length;
const row = (id: string) => backend.recordings.rows.get(id);
const cutShort = (id: string) => journal.completionReport(id, '/tv/a.ts', MIB / 2, 60, 'Agent quit');

test('delivers a report after an outage and a crash exactly once, still as partial', async () => {
  beginCapture('a-1', 'News', put('News/a.ts'));
  backend.setFault('POST /api/recordings/complete', 'down');
  expect(await journal.completeWithRetry(cutShort('a-1'))).toEqual({ ok: false, response: null });
  expect(waits).toEqual([1000, 2000, 4000, 8000]);
  await journalHas(['a-1.json']);

  backend.setFault('POST /api/recordings/complete', null);
  await start();
  await reconciliation.cleanupStaleRecordings();
  expect(row('a-1')?.status).toBe('recording');
  await Promise.all([journal.drainPendingCompletions(), reconciliation.reconcileActiveRecordings()]);
  expect(row('a-1')).toMatchObject({
    status: 'partial',
    report: { recording_id: 'a-1', file_size_mb: 0.5, duration_sec: 60, partial_reason: 'Agent quit' },
  });
  expect(row('a-1')?.report).not.toHaveProperty('firstAttemptAt');
  expect(attempts()).toBe(5 + 1);
  await journalHas([]);
});

test.each([
  { status: 402, ok: false, tries: 5 },
  { status: 503, ok: false, tries: 5 },
  { status: 400, ok: true, tries: 1 },
  { status: 422, ok: true, tries: 1 },
  { status: 404, ok: true, tries: 1 },
  { status: 409, ok: true, tries: 1 },
])('after the answer $status, a report is done: $ok', async ({ status, ok, tries }) => {
  backend.setFault('POST /api/recordings/complete', { status });
  expect(await journal.completeWithRetry(cutShort('a/1'))).toEqual({ ok, response: null });
  expect(attempts()).toBe(tries);
  await journalHas(ok ? [] : ['a_1.json']);
});

test.each([
  [0, 1000],
  [3600, 60_000],
  ['5', null],
])(
  'when the backend asks for a wait of %j seconds, waits %j ms more before each attempt',
  async (asked, waited) => {
    backend.setFault('POST /api/recordings/complete', { status: 429, body: { retry_after_seconds: asked } });
    await journal.completeWithRetry(cutShort('a'));
    const expected = [1000, 2000, 4000, 8000].flatMap((own) => (waited === null ? [own] : [waited, own]));
    expect(waits).toEqual(expected);
    await journalHas(['a.json']);
  },
);

test('a replay sends complete and recent reports and deletes the others', async () => {
  const stored = (daysAgo: number, change = {}) => {
    const firstAttemptAt = new Date(Date.now() - daysAgo * 86_400_000).toISOString();
    return JSON.stringify({ version: 1, ...cutShort(`day-${daysAgo}`), firstAttemptAt, ...change });
  };
  mkdirSync(journalFile(), { recursive: true });
  const files = {
    'day-6_9.json': stored(6.9),
    'old.json': stored(7.1),
    'version.json': stored(1, { version: 2 }),
    'cloud.json': stored(1, { storage_type: 'cloud' }),
    'timeless.json': stored(1, { firstAttemptAt: undefined }),
    'torn.json': stored(1).slice(0, 40),
    'being written.json.77.tmp': stored(1).slice(0, 40),
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(journalFile(name), text);
  await journal.drainPendingCompletions();
  expect(backend.received('POST /api/recordings/complete').map(({ body }) => body.recording_id)).toEqual([
    'day-6.9',
  ]);
  await journalHas(['being written.json.77.tmp']);
  expect(waits).toEqual(Array(5).fill(500));
});

test('a replay does not send a report that is already being sent', async () => {
  backend.recordings.begin('a', 'News');
  const first = journal.completeWithRetry(cutShort('a'));
  await journal.drainPendingCompletions();
  expect((await first).ok).toBe(true);
  expect(attempts()).toBe(1);
});

test.runIf(canMountDrives())(
  'reports a recording after an outage and a crash even if the journal is on a drive that does not answer',
  async () => {
    const point = join(process.env.HOME ?? '', 'usb');
    const drive = await mountDrive(point);
    onTestFinished(() => drive.unplug());
    symlinkSync(point, trevik('.cache'));
    drive.silence();
    beginCapture('a', 'News', put('News/a.ts'), 30);
    backend.setFault('POST /api/recordings/complete', 'down');
    expect((await journal.completeWithRetry(cutShort('a'))).ok).toBe(false);
    backend.setFault('POST /api/recordings/complete', null);
    await start();
    await reconciliation.cleanupStaleRecordings();
    expect(row('a')?.status).toBe('partial');
  },
);

/** What a crash leaves behind of the recording "x" titled "News", and how it is settled. */
const crashes: { name: string; leave(): void | Promise<void>; status: string; file?: string }[] = [
  {
    name: 'its noted file',
    leave: () => beginCapture('x', 'News', put('Other/2026-01-01 - Renamed.ts')),
    status: 'completed',
    file: 'Other/2026-01-01 - Renamed.ts',
  },
  {
    name: 'the beginning of a programme',
    leave: () => beginCapture('x', 'News', put('News/a.ts'), 30),
    status: 'partial',
    file: 'News/a.ts',
  },
  {
    name: 'no file, beside an old episode',
    leave() {
      putAt(-60, 'News/old episode.ts'); // without a second name, which some drives cannot hold
      beginCapture('x', 'News', join(root, 'News/gone.ts'));
    },
    status: 'failed',
  },
  {
    name: 'a deleted file, whose name a later capture got',
    async leave() {
      const file = put('News/a.ts');
      beginCapture('x', 'News', file);
      noteCapture('later', file);
      records.closeRow('later');
    },
    status: 'failed',
  },
  {
    name: 'a file one byte too small',
    leave: () => beginCapture('x', 'News', put('News/a.ts', MIB - 1)),
    status: 'failed',
  },
  {
    name: 'a start without a file, beside a file of its title',
    async leave() {
      beginCapture('x', 'News');
      put('News/a.ts');
    },
    status: 'failed',
  },
  {
    name: 'a file on a drive that is away',
    leave: () => beginCapture('x', 'News', '/media/nobody/drive/News/a.ts'),
    status: 'recording',
  },
  {
    name: 'an alias with a relative target',
    leave() {
      backend.recordings.begin('x', 'News');
      putAt(-60, 'Shows/a.ts');
      symlinkSync('Shows/a.ts', join(root, 'x.ts'));
    },
    status: 'completed',
    file: 'Shows/a.ts',
  },
  {
    name: 'a file that somebody moved',
    async leave() {
      beginCapture('x', 'News', join(root, 'News/gone.ts'));
      symlinkSync('News/gone.ts', join(root, 'x.ts'));
      putAt(1, 'Shows/2026-01-01 - News.ts');
    },
    status: 'completed',
    file: 'Shows/2026-01-01 - News.ts',
  },
  {
    name: 'no file, while those of its title belong to others',
    async leave() {
      beginCapture('x', 'News', join(root, 'News/gone.ts'));
      symlinkSync(putAt(1, 'News/aliased.ts'), join(root, 'other.ts'));
      noteCapture('running', putAt(1, 'News/running.ts'));
      putAt(1, 'News/imported.ts');
    },
    status: 'failed',
  },
  {
    name: 'nothing here, because another agent records it',
    leave() {
      putAt(-60, 'News/old episode.ts');
      backend.recordings.begin('x', 'News');
    },
    status: 'recording',
  },
  {
    name: 'nothing of its own, because another agent records it into the same folder',
    leave() {
      backend.recordings.begin('x', 'News');
      symlinkSync(put('News/a.ts'), join(root, 'x.ts'));
    },
    status: 'recording',
  },
];

test.each(crashes.map((crash) => [crash.name, crash.status, crash] as const))(
  'after a crash that left %s, a recording is settled as %s',
  async (_name, _status, { leave, status, file }) => {
    for (const pass of ['cleanupStaleRecordings', 'reconcileActiveRecordings'] as const) {
      rmSync(root, { recursive: true });
      mkdirSync(root);
      rmSync(privateFolder(), { recursive: true, force: true });
      await start();
      records.saveProgrammes(); // the agent has run before
      await leave();
      await start();
      reconciliation.setImportedFiles(async () => [['old', join(root, 'News/imported.ts')]]);
      await reconciliation[pass]();
      expect(row('x')?.status, pass).toBe(status);
      if (file) {
        expect(row('x')?.report).toMatchObject({ storage_type: 'local', file_path: join(root, file) });
        // Players ask for the recording by its id.
        expect(realpathSync(join(root, 'x.ts'))).toBe(join(root, file));
      }
      const isOpen = records
        .allAttempts()
        .some(({ recordingId, row }) => recordingId === 'x' && row !== 'closed');
      if (status !== 'recording') expect(isOpen, pass).toBe(false);
    }
  },
);

test('fails rows without notes only at the first start, because later ones may belong to another agent', async () => {
  backend.recordings.begin('before', 'News');
  await reconciliation.cleanupStaleRecordings();
  expect(row('before')?.report?.error).toBe('Agent restarted — recording was interrupted');
  backend.recordings.begin('elsewhere', 'News');
  await start();
  await reconciliation.cleanupStaleRecordings();
  expect(row('elsewhere')?.status).toBe('recording');
});

test('settles a recording after a power cut that has damaged the notes about it', async () => {
  beginCapture('x', 'News', put('News/a.ts'));
  writeFileSync(join(privateFolder(), 'programmes.json'), '');
  await start();
  await reconciliation.cleanupStaleRecordings();
  expect(row('x')?.status).toBe('completed');
});

test('a computer that signs in after its first start does not touch the recordings of other agents', async () => {
  backend.recordings.begin('elsewhere', 'News');
  backend.setFault('GET /api/recordings', { status: 401 });
  await reconciliation.cleanupStaleRecordings();
  backend.setFault('GET /api/recordings', null);
  await reconciliation.reconcileActiveRecordings();
  expect(row('elsewhere')?.status).toBe('recording');
});

test('does not settle a capture from before its row exists until after its end', async () => {
  put('Old/2026-01-01 - News.ts');
  const pass = async () => {
    vi.setSystemTime(Date.now() + 60_000);
    await reconciliation.reconcileActiveRecordings();
  };
  vi.useFakeTimers({ toFake: ['Date'] });
  backend.route('POST /api/recordings/start', async () => {
    backend.recordings.begin('x', 'News');
    await pass();
    return { body: { recording_id: 'x' } };
  });
  const { reportStart } = await import('../../src/services/recording/recorder/backendEvents.js');
  const attempt = await reportStart(programmeOf('x'));
  if (attempt === null) throw new Error('the backend has refused the recording');
  records.noteFile(attempt, put('News/a.ts'));
  await pass();
  expect(row('x')?.status).toBe('recording');

  backend.setFault('GET /api/recordings', { body: { data: [{ recording_id: 'x', program_title: 'News' }] } });
  await journal.completeWithRetry(cutShort('x'));
  records.stopTracking(attempt);
  await pass(); // the list is older than the report
  expect(row('x')?.status).toBe('partial');
  expect(attempts()).toBe(1);
});

test('settles a recording as soon as its drive is back, even without a new connection to the backend', async () => {
  beginCapture('x', 'News', put('News/a.ts'));
  await start();
  process.env.TREVIK_RECORDINGS_DIR = '/media/nobody/Recordings';
  await reconciliation.cleanupStaleRecordings();
  await reconciliation.repeatFailedReconciliation();
  delete process.env.TREVIK_RECORDINGS_DIR;
  expect(row('x')?.status).toBe('recording');
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  await reconciliation.repeatFailedReconciliation();
  expect(row('x')?.status).toBe('completed');
});

test('runs at most once a minute and repeats a failure report that the backend did not receive', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  beginCapture('x', 'News', put('News/a.ts', MIB - 1));
  await start();
  backend.setFault('POST /api/recordings/fail', 'down');
  await reconciliation.reconcileActiveRecordings();
  backend.setFault('POST /api/recordings/fail', null);
  for (const laterMs of [59_999, 1]) {
    expect(row('x')?.status).toBe('recording');
    vi.setSystemTime(Date.now() + laterMs);
    await reconciliation.reconcileActiveRecordings();
  }
  expect(row('x')?.report?.error).toBe('agent crashed mid-recording: file too small (1 MB)');
  expect(existsSync(join(root, 'News/a.ts'))).toBe(true);
});
