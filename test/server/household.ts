/** A household whose recorder is this process: a backend with its dashboard, a tuner box with two tuners, the local server. */
import { vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { createFakeShell } from '../../src/shell/fake.js';
import type { Question } from './client.js';
import { ask } from './client.js';

export interface Household {
  backend: Backend;
  box: TunerBox;
  streamer: typeof import('../../src/services/live/streamer.js');
  recorder: typeof import('../../src/services/recording/recorder.js');
  close(): Promise<void>;
}

export async function startHousehold(): Promise<Household> {
  const ip = `127.3.${process.env.VITEST_POOL_ID}.1`;
  const [backend, box] = await Promise.all([startBackend(), startTunerBox({ ip })]);
  const desktop = createFakeShell();
  await backend.session.signIn(desktop.keychain);
  Object.assign(process.env, { BACKEND_URL: backend.url, DASHBOARD_URL: backend.url, HDHOMERUN_IP: ip });
  (await import('../../src/shell/index.js')).setShell(desktop);
  const streamer = await import('../../src/services/live/streamer.js');
  const recorder = await import('../../src/services/recording/recorder.js');
  const { startLocalServer, stopLocalServer } = await import('../../src/services/server/localServer.js');
  const { runDiscovery } = await import('../../src/services/tuners/discovery.js');
  await runDiscovery();
  startLocalServer();
  await vi.waitFor(() => ask('/health'));
  return {
    ...{ backend, box, streamer, recorder },
    async close() {
      stopLocalServer();
      streamer.stopAllStreams();
      await Promise.all(
        recorder.getActiveRecordings().map(({ recordingId }) => recorder.stopRecording(recordingId)),
      );
      await Promise.all([backend.close(), box.close()]);
    },
  };
}

/** The status and the JSON body of an answer, or its text. */
export async function read(path: string, question?: Question): Promise<{ status: number; body: unknown }> {
  const { status, headers, body } = await ask(path, question);
  const isJson = headers['content-type'] === 'application/json';
  return { status, body: isJson ? JSON.parse(body.toString()) : body.toString() };
}
