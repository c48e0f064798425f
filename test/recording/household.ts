/** A household in which this process is the agent's recorder: a backend, a box whose third tuner is not the agent's, a HOME of its own. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { ScheduleRow } from '../../household/backend/schedules.js';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { resolveFfprobeBin } from '../../src/services/media/platform.js';
import type { RecordingOutcome } from '../../src/services/recording/outcome.js';
import { createFakeShell } from '../../src/shell/fake.js';

/**
 * What a test works with: the simulated servers and the agent's modules as loaded for this run.
 * After a module reset, tests should reach the agent through these fields, since an earlier import
 * would be another copy with its own state.
 */
export interface Household {
  backend: Backend;
  box: TunerBox;
  recorder: typeof import('../../src/services/recording/recorder.js');
  scheduler: typeof import('../../src/services/recording/scheduler.js');
  streamer: typeof import('../../src/services/live/streamer.js');
  notes: typeof import('../../src/services/recording/captureNotes.js');
  claims: typeof import('../../src/services/recording/deviceClaim.js');
  /** How the captures of this run ended, in their order. */
  outcomes: RecordingOutcome[];
  /** Schedules a programme that is on now and begins to record it. */
  record(row?: Partial<ScheduleRow>, seconds?: number): Promise<void>;
  /**
   * Stops the running captures and the scheduler, then shuts down both servers.
   */
  close(): Promise<void>;
}

/**
 * The environment variable takes precedence over the default folder in HOME, and both are read at
 * each call, so a test may change them.
 */
export function recordingsDir(): string {
  return process.env.TREVIK_RECORDINGS_DIR ?? join(process.env.HOME ?? '', 'Trevik', 'Recordings');
}

/** The recordings on disk, without their second names. */
export function files(): string[] {
  const names = readdirSync(recordingsDir(), { recursive: true, encoding: 'utf8' });
  // Names are relative to the recordings folder. 'News/a.ts' has a slash and stays, while a show's
  // folder or a link directly in the root has none and is dropped.
  return names.filter((name) => name.includes('/')).sort();
}

/** What a player would find in a recording. */
export function probe(path: string): { codecs: string[]; seconds: number } {
  const args = ['-v', 'error', '-show_entries', 'stream=codec_name:format=duration', '-of', 'json', path];
  const { streams, format } = JSON.parse(execFileSync(resolveFfprobeBin(), args, { encoding: 'utf8' }));
  const codecs = streams.map((stream: { codec_name: string }) => stream.codec_name);
  // ffprobe writes the duration as a string in its JSON.
  return { codecs, seconds: Number(format.duration) };
}

/** A test that wants a new run of the agent resets its modules first. */
export async function startHousehold(): Promise<Household> {
  // Clears what an earlier run left in the default place; a folder set through
  // TREVIK_RECORDINGS_DIR is not touched.
  rmSync(join(process.env.HOME ?? '', 'Trevik'), { recursive: true, force: true });
  const ip = `127.2.${process.env.VITEST_POOL_ID ?? 0}.1`;
  const [backend, box] = await Promise.all([startBackend(), startTunerBox({ ip, tunerCount: 3 })]);
  const desktop = createFakeShell();
  // The session has to be in the keychain before the shell that carries it is handed to the agent.
  await backend.session.signIn(desktop.keychain);
  // Set before the imports below, so that it also reaches a module that reads it while loading.
  process.env.BACKEND_URL = backend.url;
  (await import('../../src/shell/index.js')).setShell(desktop);
  const { setCachedDevices, setCachedLineup } = await import('../../src/services/tuners/deviceCache.js');
  const { readDevice, readLineup } = await import('../../src/services/tuners/devicePages.js');
  // The device and its lineup are read from the box and put into the caches directly, so no test
  // has to wait for a search of the network.
  setCachedDevices([await readDevice(ip, 3000)]);
  setCachedLineup(await readLineup(ip));
  mkdirSync(recordingsDir(), { recursive: true });
  // Imported here and not at the top, so that after a reset each household gets new modules. They
  // belong to the same load as the shell and the device cache filled above.
  const [recorder, scheduler, streamer, notes, claims, { resolveStreamUrl }] = await Promise.all([
    import('../../src/services/recording/recorder.js'),
    import('../../src/services/recording/scheduler.js'),
    import('../../src/services/live/streamer.js'),
    import('../../src/services/recording/captureNotes.js'),
    import('../../src/services/recording/deviceClaim.js'),
    import('../../src/services/live/streamSource.js'),
  ]);
  const outcomes: RecordingOutcome[] = [];
  // Subscribed before the household is returned, so that no outcome of a test's recordings is
  // missed.
  recorder.onOutcome((outcome) => void outcomes.push(outcome));
  return {
    ...{ backend, box, recorder, scheduler, streamer, notes, claims, outcomes },
    // Adds a row to the backend, turns it into a schedule as the scheduler would, and starts the
    // recorder without waiting for the scheduler to do so. `row` can replace the default channel
    // 2.1. The length is used twice: in seconds for the row and in milliseconds for the recorder,
    // so 300 becomes 300,000.
    async record(row = {}, seconds = 300) {
      const schedule = scheduler.normalizeSchedule(
        backend.schedules.add(0, seconds, { channel_number: '2.1', ...row }),
      );
      const source = resolveStreamUrl(schedule);
      // Fails the test here with the resolver's own message, for example if the row names a
      // channel without a source.
      if (!source.ok) throw new Error(source.message);
      await recorder.startRecording(schedule, source.url, seconds * 1000);
    },
    async close() {
      const captures = recorder.getActiveRecordings();
      // Captures end first, while the backend and the box still answer; closing those earlier
      // would turn an ordinary stop into a failure.
      await Promise.all(captures.map(({ recordingId }) => recorder.stopRecording(recordingId)));
      scheduler.stopScheduler();
      await Promise.all([backend.close(), box.close()]);
    },
  };
}
