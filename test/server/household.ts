/** A household whose recorder is this process: a backend with its dashboard, a tuner box with two tuners, the local server. */
import { expect, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import type { AwayPath } from '../../src/services/viewers/streamPath.js';
import { createFakeShell } from '../../src/shell/fake.js';
import type { Question } from './client.js';
import { ask } from './client.js';

const HOUR_SEC = 3600;

export interface Household {
  backend: Backend;
  box: TunerBox;
  streamer: typeof import('../../src/services/live/streamer.js');
  recorder: typeof import('../../src/services/recording/recorder.js');
  /** Begins to record a channel for an hour; answers the recording's id. */
  record(channel: string, title: string): Promise<string>;
  /** Ends whatever uses a tuner. */
  rest(): Promise<void>;
  close(): Promise<void>;
}

export async function startHousehold(): Promise<Household> {
  const ip = `127.3.${process.env.VITEST_POOL_ID}.1`;
  const [backend, box] = await Promise.all([startBackend(), startTunerBox({ ip })]);
  const desktop = createFakeShell();
  await backend.session.signIn(desktop.keychain);
  Object.assign(process.env, { BACKEND_URL: backend.url, DASHBOARD_URL: backend.url, HDHOMERUN_IP: ip });
  vi.resetModules(); // the settings are read when their module loads
  (await import('../../src/shell/index.js')).setShell(desktop);
  const streamer = await import('../../src/services/live/streamer.js');
  const recorder = await import('../../src/services/recording/recorder.js');
  const { startLocalServer, stopLocalServer } = await import('../../src/services/server/localServer.js');
  const { normalizeSchedule } = await import('../../src/services/recording/schedule.js');
  const { runDiscovery } = await import('../../src/services/tuners/discovery.js');
  await runDiscovery();
  startLocalServer();
  await vi.waitFor(() => ask('/health'));
  const rest = async () => {
    streamer.stopAllStreams();
    await Promise.all(
      recorder.getActiveRecordings().map(({ recordingId }) => recorder.stopRecording(recordingId)),
    );
    await vi.waitFor(() => {
      streamer.reclaimWarmTuners(2);
      expect(box.busyTuners()).toEqual([]);
    }, 10_000);
  };
  return {
    ...{ backend, box, streamer, recorder },
    async record(channel, title) {
      const schedule = normalizeSchedule(
        backend.schedules.add(0, HOUR_SEC, { title, channel_number: channel }),
      );
      await recorder.startRecording(schedule, `http://${ip}:5004/auto/v${channel}`, HOUR_SEC * 1000);
      const recording = recorder.getActiveRecordings().find(({ scheduleId }) => scheduleId === schedule.id);
      return recording?.recordingId ?? '';
    },
    rest,
    async close() {
      stopLocalServer();
      await rest();
      await Promise.all([backend.close(), box.close()]);
    },
  };
}

/** Asks as one of the agent's own forwarders, which repeat what viewers away from home want. */
export function from(path: AwayPath): Question {
  return { headers: { 'x-trevik-path': path } };
}

/** The status and the JSON body of an answer, or its text. */
export async function read(path: string, question?: Question): Promise<{ status: number; body: unknown }> {
  const { status, headers, body } = await ask(path, question);
  const isJson = headers['content-type'] === 'application/json';
  return { status, body: isJson ? JSON.parse(body.toString()) : body.toString() };
}
