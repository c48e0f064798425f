/** A household in which this process is the agent's recorder: a backend, a tuner box with two tuners, a HOME of its own. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import type { RecordingOutcome } from '../../src/services/recording/outcome.js';
import { createFakeShell } from '../../src/shell/fake.js';

export interface Household {
  backend: Backend;
  box: TunerBox;
  recorder: typeof import('../../src/services/recording/recorder.js');
  scheduler: typeof import('../../src/services/recording/scheduler.js');
  notes: typeof import('../../src/services/recording/captureNotes.js');
  /** How the captures of this run ended, in their order. */
  outcomes: RecordingOutcome[];
  /** Ends every capture. */
  close(): Promise<void>;
}

export const recordingsDir = () => join(process.env.HOME ?? '', 'Trevik', 'Recordings');

/** The recordings on disk, without their second names. */
export function files(): string[] {
  if (!existsSync(recordingsDir())) return [];
  const names = readdirSync(recordingsDir(), { recursive: true, encoding: 'utf8' });
  return names.filter((name) => name.includes('/')).sort();
}

export async function startHousehold(): Promise<Household> {
  const ip = `127.2.${process.env.VITEST_POOL_ID ?? 0}.1`;
  const [backend, box] = await Promise.all([startBackend(), startTunerBox({ ip })]);
  const desktop = createFakeShell();
  await backend.session.signIn(desktop.keychain);
  process.env.BACKEND_URL = backend.url;
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  const { setCachedDevices, setCachedLineup } = await import('../../src/services/tuners/deviceCache.js');
  const { readDevice, readLineup } = await import('../../src/services/tuners/devicePages.js');
  setCachedDevices([await readDevice(ip, 3000)]);
  setCachedLineup(await readLineup(ip));
  const recorder = await import('../../src/services/recording/recorder.js');
  const scheduler = await import('../../src/services/recording/scheduler.js');
  const notes = await import('../../src/services/recording/captureNotes.js');
  const outcomes: RecordingOutcome[] = [];
  recorder.onOutcome((outcome) => void outcomes.push(outcome));
  return {
    ...{ backend, box, recorder, scheduler, notes, outcomes },
    async close() {
      scheduler.stopScheduler();
      await Promise.all(
        recorder.getActiveRecordings().map(({ recordingId }) => recorder.stopRecording(recordingId)),
      );
      await Promise.all([backend.close(), box.close()]);
    },
  };
}
