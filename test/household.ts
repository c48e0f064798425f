/**
 * A simulated household in which this test process is the agent: a backend, a desktop whose keyring holds a signed-in
 * account, and on request a tuner box and the local server. Files, sockets and ffmpeg are real.
 *
 * Every start is a new run of the agent: modules that keep state must be imported after it, with `await import()`.
 */
import { once } from 'node:events';
import type { RequestListener } from 'node:http';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { vi } from 'vitest';
import { WebSocketServer } from 'ws';
import type { Backend } from '../household/backend/backend.js';
import { startBackend } from '../household/backend/backend.js';
import type { FarEnd } from '../household/backend/farEnd.js';
import { serveFarEnd } from '../household/backend/farEnd.js';
import type { ScheduleRow } from '../household/backend/schedules.js';
import { removeFolder } from '../household/removeFolder.js';
import type { TunerBox } from '../household/tuner/box.js';
import { startTunerBox } from '../household/tuner/box.js';
import type { RecordingOutcome } from '../src/services/recording/outcome.js';
import type { FakeShell } from '../src/shell/fake.js';
import { createFakeShell } from '../src/shell/fake.js';
import { testHome } from './testHome.js';

export interface HouseholdOptions {
  /** Adds a tuner box with this many tuners. The agent has found it. */
  tuners?: number;
  /** How many of these tuners the agent counts as its own, where neighbours use the others. */
  ownTuners?: number;
  /** Starts the agent's local server, or lets a function answer in its place. */
  localServer?: true | RequestListener;
}

export interface Household {
  readonly backend: Backend;
  readonly desktop: FakeShell;
  /** Throws in a household without tuners. */
  readonly box: TunerBox;
  /** How the recordings ended, oldest first. */
  readonly outcomes: RecordingOutcome[];
  /** Schedules a programme that is on now, and starts to record it. Returns the recording's id, or "" when none started. */
  record(row?: Partial<ScheduleRow>, seconds?: number): Promise<string>;
  /** Ends all streams and recordings, and waits until every tuner is free. */
  freeTuners(): Promise<void>;
  /** Connects the agent's tunnel. Returns the backend's end of it. */
  connectTunnel(): Promise<FarEnd>;
  /** Attaches the agent to a relay. Returns the relay's end of the connection. */
  attachRelay(): Promise<FarEnd>;
  /** Ends the local server, and cuts its connections. */
  stopLocalServer(): Promise<void>;
  /** Starts the agent anew. Its files, keyring and account stay. */
  restart(): Promise<void>;
  close(): Promise<void>;
}

const WAIT_LIMIT_MS = 60_000; // less than a test's limit, so that the failure names what it waited for
const { setTimeout: realSetTimeout } = globalThis; // tests may fake the clock

process.setMaxListeners(0); // every run of the agent in this process adds some

export async function startHousehold(options: HouseholdOptions = {}): Promise<Household> {
  const { tuners, ownTuners = tuners, localServer } = options;
  await Promise.all(['Trevik', '.trevik'].map((folder) => removeFolder(join(testHome(), folder))));
  const ip = `127.2.${process.env.VITEST_POOL_ID ?? 0}.1`;
  const [backend, box] = await Promise.all([
    startBackend(),
    tuners === undefined ? null : startTunerBox({ ip, tunerCount: tuners }),
  ]);
  const desktop = createFakeShell();
  await backend.session.signIn(desktop.keychain);
  process.env.BACKEND_URL = backend.url;
  process.env.DASHBOARD_URL = backend.url;
  if (box !== null) process.env.HDHOMERUN_IP = ip;

  const outcomes: RecordingOutcome[] = [];
  /** Ends what was started in the current run of the agent. */
  const stops: (() => unknown)[] = [];
  let stopLocalServer = async () => {};

  const startAgent = async () => {
    forgetModules();
    (await import('../src/shell/index.js')).setShell(desktop);
    if (box !== null) stops.push(await startTuners(ownTuners, outcomes));
    if (localServer === true) stopLocalServer = await startOwnServer();
    else if (localServer) stopLocalServer = await listenInItsPlace(localServer);
  };
  const stopAgent = async () => {
    await stopLocalServer();
    await Promise.all(stops.splice(0).map((stop) => stop()));
  };
  await startAgent();

  return {
    ...{ backend, desktop, outcomes },
    get box() {
      if (box === null) throw new Error('start this household with tuners');
      return box;
    },
    async record(row = {}, seconds = 300) {
      const recorder = await import('../src/services/recording/recorder.js');
      const { normalizeSchedule } = await import('../src/services/recording/schedule.js');
      const { resolveStreamUrl } = await import('../src/services/recording/streamSource.js');
      const schedule = normalizeSchedule(
        backend.schedules.add(0, seconds, { channel_number: '2.1', ...row }),
      );
      const source = resolveStreamUrl(schedule);
      if (!source.ok) throw new Error(source.message);
      await recorder.startRecording(schedule, source.url, seconds * 1000);
      const started = recorder.getActiveRecordings().find(({ scheduleId }) => scheduleId === schedule.id);
      return started?.recordingId ?? '';
    },
    async freeTuners() {
      const { reclaimWarmTuners } = await import('../src/services/live/streamer.js');
      await endStreamsAndRecordings();
      await until(() => {
        reclaimWarmTuners(Infinity);
        return box?.busyTuners().length === 0;
      });
    },
    async connectTunnel() {
      const tunnel = await import('../src/services/link/tunnel.js');
      stops.push(tunnel.stopTunnel);
      tunnel.startTunnel();
      const farEnd = await until(() => backend.tunnel.sockets.at(-1));
      await until(() => farEnd.messages.some(({ type }) => type === 'hello'));
      return farEnd;
    },
    async attachRelay() {
      const { dialSocket, serveRelayLink } = await import('../src/services/link/tunnel.js');
      const relay = new WebSocketServer({ host: '127.0.0.1', port: 0 });
      await once(relay, 'listening');
      const agentsEnd = dialSocket(`ws://127.0.0.1:${(relay.address() as AddressInfo).port}`, {});
      agentsEnd.on('open', () => serveRelayLink(agentsEnd));
      const [socket] = await once(relay, 'connection');
      socket.on('close', () => relay.close());
      return serveFarEnd(socket);
    },
    stopLocalServer: () => stopLocalServer(),
    async restart() {
      await stopAgent();
      await startAgent();
    },
    async close() {
      await stopAgent();
      await Promise.all([backend.close(), box?.close()]);
    },
  };
}

/** Waits until the function returns something true, and returns that. It works on a fake clock, too. */
export async function until<T>(
  look: () => T | null | undefined | false,
  limitMs = WAIT_LIMIT_MS,
): Promise<T> {
  const startedAt = performance.now();
  for (;;) {
    const seen = look();
    if (seen) return seen;
    if (performance.now() - startedAt > limitMs) throw new Error(`never came true: ${look}`);
    await new Promise((resolve) => realSetTimeout(resolve, 1));
  }
}

/** Lets the next imports load the agent's modules anew. */
function forgetModules(): void {
  try {
    vi.resetModules();
  } catch {
    // A program that a test has started is not under Vitest. Its modules are new.
  }
}

/** Lets the agent find the box, and collects how its recordings end. Returns the function that ends what uses a tuner. */
async function startTuners(
  count: number | undefined,
  outcomes: RecordingOutcome[],
): Promise<() => Promise<void>> {
  const { getRecordingsDir } = await import('../src/services/core/recordingsDir.js');
  const { runDiscovery } = await import('../src/services/tuners/discovery.js');
  const { setTunerCount } = await import('../src/services/tuners/tunerUse.js');
  const { onOutcome } = await import('../src/services/recording/recorder.js');
  await getRecordingsDir(); // makes the folder
  await runDiscovery();
  setTunerCount(count);
  onOutcome((outcome) => void outcomes.push(outcome));
  return async () => {
    (await import('../src/services/recording/scheduler.js')).stopScheduler();
    (await import('../src/services/live/streamer.js')).stopAllStreams();
    await quitRecordings();
  };
}

/** Ends the recordings as a quit of the agent does. Its next run continues them. */
async function quitRecordings(): Promise<void> {
  const { getActiveRecordings, salvageForShutdown } = await import('../src/services/recording/recorder.js');
  const quit = async ({ recordingId, process: ffmpeg }: ReturnType<typeof getActiveRecordings>[number]) => {
    await salvageForShutdown(recordingId);
    const isRunning = ffmpeg.exitCode === null && ffmpeg.signalCode === null;
    if (isRunning && ffmpeg.kill()) await once(ffmpeg, 'exit');
  };
  await Promise.all(getActiveRecordings().map(quit));
}

async function endStreamsAndRecordings(): Promise<void> {
  const { stopAllStreams } = await import('../src/services/live/streamer.js');
  const { getActiveRecordings, stopRecording } = await import('../src/services/recording/recorder.js');
  stopAllStreams();
  await Promise.all(getActiveRecordings().map(({ recordingId }) => stopRecording(recordingId)));
}

async function startOwnServer(): Promise<() => Promise<void>> {
  const { startLocalServer, stopLocalServer } = await import('../src/services/server/localServer.js');
  startLocalServer();
  await vi.waitFor(() => fetch(`http://127.0.0.1:${process.env.TREVIK_LOCAL_PORT}/health`));
  return async () => stopLocalServer();
}

async function listenInItsPlace(answer: RequestListener): Promise<() => Promise<void>> {
  const server = createServer(answer).listen(Number(process.env.TREVIK_LOCAL_PORT), '127.0.0.1');
  await once(server, 'listening');
  return async () => {
    server.close();
    server.closeAllConnections();
  };
}
