/**
 * Checks whether the local server answers requests. Restarts the server when it does not, and the whole agent when that
 * has not helped.
 */
import { join } from 'node:path';
import { platformEnv } from '../../config.js';
import { isQuitting } from '../../quit.js';
import { shell } from '../../shell/index.js';
import { httpRequest } from '../../util/httpGet.js';
import { createStateFile } from '../../util/stateFile.js';
import { LOCAL_PORT } from '../core/localPort.js';
import { countRecordings } from '../recording/recorder.js';
import { getUpcomingSchedules } from '../recording/scheduler.js';
import { isLocalPortTaken } from '../viewers/localRequest.js';

export interface WatchdogState {
  running: boolean;
  /** When the last check began, in ms. */
  lastTickAt: number | null;
  consecutiveFailures: number;
  serverRestartsSinceSuccess: number;
  /** Null before the first check has ended. After a failure it is false until the server has answered again. */
  localServerHealthy: boolean | null;
}

const TICK_MS = 30_000;
const STALL_THRESHOLD_MS = 120_000;
const PROBE_TIMEOUT_MS = 10_000;
const PROBE_URL = `http://127.0.0.1:${LOCAL_PORT}/health`;
const FAILURES_BEFORE_RESTART = 3;
const RESTARTS_BEFORE_RELAUNCH = 2;
const RELAUNCH_WINDOW_MS = 6 * 3_600_000;
const RELAUNCH_CAP = 3;
const RELAUNCH_HISTORY_FILE = 'watchdog-relaunches.json';
/** A recording that is due within this time would begin late, because the new process has to find the tuners first. */
const RELAUNCH_TIME_MS = 60_000;
/** If the agent is still there after this time, its quit hangs. */
const QUIT_LIMIT_MS = 15_000;

/** The times of the last relaunches in ms, oldest first. */
const relaunches = createStateFile<number[]>({
  path: () => join(shell().lifecycle.userDataDir, RELAUNCH_HISTORY_FILE),
  parse: (content) => (Array.isArray(content) ? content.filter((at) => typeof at === 'number') : []),
  onWriteError: (error) => console.error('[watchdog] failed to persist relaunch history', error),
});

let timer: NodeJS.Timeout | null = null;
let lastTickAt = 0;
let consecutiveFailures = 0;
let serverRestartsSinceSuccess = 0;
let localServerHealthy: boolean | null = null;

export function startWatchdog(restartLocalServer: () => void): void {
  if (timer !== null) return;
  lastTickAt = 0;
  consecutiveFailures = 0;
  serverRestartsSinceSuccess = 0;
  localServerHealthy = null;
  timer = setInterval(() => {
    tick(restartLocalServer).catch((error: unknown) => console.error('[watchdog] tick threw', error));
  }, TICK_MS).unref();
  console.log(`[watchdog] Started (probe every ${TICK_MS / 1000} s → ${PROBE_URL})`);
}

export function stopWatchdog(): void {
  if (timer !== null) clearInterval(timer);
  timer = null;
}

export function getWatchdogState(): WatchdogState {
  return {
    running: timer !== null,
    lastTickAt: lastTickAt > 0 ? lastTickAt : null,
    consecutiveFailures,
    serverRestartsSinceSuccess,
    localServerHealthy,
  };
}

async function tick(restartLocalServer: () => void): Promise<void> {
  noteStall();
  const answers = await probe();
  if (timer === null || isQuitting()) return; // the server must not come back during a quit
  if (!answers && localServerHealthy && isLocalPortTaken()) {
    console.log(`[watchdog] the other agent on port ${LOCAL_PORT} has ended — starting the local server`);
    localServerHealthy = null; // until the next check
    return restartLocalServer();
  }
  localServerHealthy = answers;
  if (answers) {
    if (consecutiveFailures + serverRestartsSinceSuccess > 0)
      console.log('[watchdog] local server responding again — counters reset');
    consecutiveFailures = 0;
    serverRestartsSinceSuccess = 0;
    return;
  }
  consecutiveFailures += 1;
  console.warn(`[watchdog] local server probe failed (${consecutiveFailures}/${FAILURES_BEFORE_RESTART})`);
  if (consecutiveFailures < FAILURES_BEFORE_RESTART) return;
  consecutiveFailures = 0;
  if (serverRestartsSinceSuccess < RESTARTS_BEFORE_RELAUNCH) {
    serverRestartsSinceSuccess += 1;
    restart(restartLocalServer);
  } else if (!attemptRelaunch()) {
    serverRestartsSinceSuccess = 0; // continue with restarts
  }
}

/** Logs when this check comes much too late. */
function noteStall(): void {
  const now = Date.now();
  const gapMs = now - lastTickAt;
  if (lastTickAt > 0 && gapMs > TICK_MS + STALL_THRESHOLD_MS) {
    console.error(
      `[watchdog] event loop stalled or process was suspended for ${Math.round(gapMs / 1000)} s (expected tick every ${TICK_MS / 1000} s) — resumed at ${new Date(now).toISOString()}`,
    );
  }
  lastTickAt = now;
}

/** An open port proves nothing, because a server that hangs still accepts connections. */
async function probe(): Promise<boolean> {
  try {
    return (await httpRequest(PROBE_URL, { timeoutMs: PROBE_TIMEOUT_MS })).status === 200;
  } catch {
    return false;
  }
}

function restart(restartLocalServer: () => void): void {
  console.error(
    `[watchdog] local server unresponsive — restarting it (attempt ${serverRestartsSinceSuccess}/${RESTARTS_BEFORE_RELAUNCH})`,
  );
  try {
    restartLocalServer();
  } catch (error) {
    console.error('[watchdog] server restart threw', error);
  }
}

/** Returns false when the agent must not be relaunched now. */
function attemptRelaunch(): boolean {
  if (isLocalPortTaken()) {
    console.error(
      `[watchdog] another program has port ${LOCAL_PORT}, and a relaunch would not free it — NOT relaunching. Continuing server-restart attempts.`,
    );
    return false;
  }
  const now = Date.now();
  const [next] = getUpcomingSchedules(1);
  if (countRecordings() > 0 || (next !== undefined && next.effStartMs - now < RELAUNCH_TIME_MS)) {
    console.error(
      '[watchdog] local server unrecoverable, but a recording is running or about to start — NOT relaunching now. Continuing server-restart attempts.',
    );
    return false;
  }
  const recent = relaunches.load().filter((at) => at > now - RELAUNCH_WINDOW_MS);
  if (recent.length >= RELAUNCH_CAP) {
    console.error(
      `[watchdog] CRITICAL: local server unrecoverable and relaunch cap reached (${recent.length} relaunches in the last 6 h) — NOT relaunching again. Continuing server-restart attempts.`,
    );
    return false;
  }
  const { lifecycle } = shell();
  if (!lifecycle.relaunchAfterExit()) {
    console.error(
      '[watchdog] local server unrecoverable, but an update has removed the files of this agent — NOT relaunching. Continuing server-restart attempts.',
    );
    return false;
  }
  relaunches.save([...recent, now]);
  console.error(
    `[watchdog] escalating to a relaunch of the agent — local server still unresponsive after ${RESTARTS_BEFORE_RELAUNCH} restart attempts (relaunch ${recent.length + 1}/${RELAUNCH_CAP} in window)`,
  );
  delete platformEnv.TREVIK_LAUNCHD; // the new process inherits the environment, but launchd does not supervise it
  lifecycle.quit();
  setTimeout(() => lifecycle.exit(1), QUIT_LIMIT_MS).unref();
  return true;
}
