/** Sends a report to the backend once a minute, applies its reply, and stops recordings before the drive is full. */

import { config } from '../../config.js';
import { isQuitting } from '../../quit.js';
import { isSignedIn } from '../../session/account.js';
import { getApiClient } from '../../session/api.js';
import { getAgentCredential, getToken, jwtSub } from '../../session/auth.js';
import { failedStatus } from '../../session/http.js';
import { errorText, isRecord } from '../../util/records.js';
import { updateTray } from '../core/agentState.js';
import { asleepMs } from '../core/sleepJournal.js';
import { noteLocalStreamTokenAccount } from '../core/userConfig.js';
import { notifyDeviceUnreachable, notifyOffline, notifySignInRequired } from '../notifications/raisers.js';
import { keepClaims, ownedDeviceIds, releaseDevices, standbyLabel } from '../recording/deviceClaim.js';
import { getActiveRecordings } from '../recording/recorder.js';
import {
  acceptsStreams,
  getDeviceUnreachableSince,
  getPrimaryDevice,
  getTunerStatuses,
  isDeviceReachable,
} from '../tuners/deviceClient.js';
import { followChannels, followPrimaryDevice, lacksChannels } from '../tuners/discovery.js';
import { getBuildIdentity, warnIfStale } from '../uptime/buildIdentity.js';
import { guardDisk } from './heartbeat/diskGuard.js';
import type { DiskInfo } from './heartbeat/diskInfo.js';
import { collectDiskInfo } from './heartbeat/diskInfo.js';
import { buildPayload } from './heartbeat/payload.js';
import { applyReply } from './heartbeat/reply.js';

export type { DiskInfo } from './heartbeat/diskInfo.js';
export { collectDiskInfo } from './heartbeat/diskInfo.js';
export { getLocalIp } from './heartbeat/payload.js';

export interface HeartbeatState {
  running: boolean;
  lastOkAt: number | null;
  lastFailAt: number | null;
  lastFailReason: string | null;
  /** True when several heartbeats in a row got no answer. */
  isOffline: boolean;
  intervalMs: number;
}

/** A tuner device that only restarts answers again within this time. */
const DEVICE_RESTART_MS = 120_000;
/** The user is not notified after a single failed heartbeat. */
const FAILED_BEATS_BEFORE_OFFLINE = 2;

let timer: NodeJS.Timeout | null = null;
let failedBeats = 0;
let lastOkAt: number | null = null;
let lastFailAt: number | null = null;
let lastFailReason: string | null = null;
let lastDisk: DiskInfo | null = null;
let saidNoCredential = false;

export function startHeartbeat(): void {
  if (timer !== null) return;
  timer = setInterval(() => void beat(), config.heartbeatIntervalMs).unref();
  void beat();
  console.log(`[heartbeat] Started (every ${config.heartbeatIntervalMs / 1000} s)`);
}

/** A heartbeat that is being sent is not cancelled. */
export function stopHeartbeat(): void {
  if (timer !== null) clearInterval(timer);
  timer = null;
  failedBeats = 0;
}

/** Sends a heartbeat immediately, such as after another account has signed in. */
export function beatNow(): void {
  if (timer !== null) void beat();
}

/**
 * Sends a heartbeat whose reply says from which tuner devices this agent may record. It does not wait for a slow drive. A failure
 * does not count, because the backend may only be slow.
 */
export async function readClaims(): Promise<void> {
  if (timer !== null) await report(lastDisk ?? (await collectDiskInfo()));
}

export function getHeartbeatState(): HeartbeatState {
  return {
    running: timer !== null,
    lastOkAt,
    lastFailAt,
    lastFailReason,
    isOffline: failedBeats >= FAILED_BEATS_BEFORE_OFFLINE,
    intervalMs: config.heartbeatIntervalMs,
  };
}

/** Returns the headers that identify this agent to the backend. */
export async function agentCredentialHeaders(): Promise<Record<string, string>> {
  const credential = await getAgentCredential();
  if (credential !== null) return { 'X-Agent-Credential': credential };
  if (!saidNoCredential)
    console.warn(
      '[heartbeat] no recorder credential stored — the direct rung stays off until the next sign-in issues one',
    );
  saidNoCredential = true;
  return {};
}

/** Never rejects. */
async function beat(): Promise<void> {
  if (isQuitting()) return;
  const sentAtMs = Date.now();
  try {
    const disk = await collectDiskInfo();
    lastDisk = disk;
    // Check the drive before sending the report: if the backend does not answer, the report takes long.
    guardDisk(disk).catch((error: unknown) => console.error('[heartbeat] disk guard threw', error));
    if (!(await report(disk))) return;
    noteSuccess(disk);
    leaveDevicesToOthers();
  } catch (error) {
    noteFailure(error, sentAtMs);
  }
}

/** Sends the report. Returns false if the agent is quitting: the report would claim the released tuners again. */
async function report(disk: DiskInfo): Promise<boolean> {
  const tuners = await getTunerStatuses();
  await checkPrimaryDevice();
  const build = getBuildIdentity(config.agentVersion);
  warnIfStale(build);
  const headers = await agentCredentialHeaders();
  const account = jwtSub(await getToken());
  noteLocalStreamTokenAccount(account); // before the token is sent: another account must get a new one
  if (isQuitting()) return false;
  const payload = buildPayload({ disk, tuners, build });
  const sentAtMs = Date.now();
  const { data } = await getApiClient().post('/system/heartbeat', payload, { headers });
  // A proxy's error page is not a reply. Treated as an empty reply, it would end the relay connection.
  if (!isRecord(data)) throw new Error('something other than the backend answered');
  applyReply(data, { isSameSession: jwtSub(await getToken()) === account, sentAtMs });
  return true;
}

/**
 * Ends the alarm about an unreachable tuner only if the primary device can stream channels again, because recordings use that
 * one.
 */
async function checkPrimaryDevice(): Promise<void> {
  const device = getPrimaryDevice();
  if (device === null) return;
  if (await isDeviceReachable(device)) {
    void followChannels();
    if (!lacksChannels() && (await acceptsStreams(device))) notifyDeviceUnreachable(false);
    return;
  }
  void followPrimaryDevice();
}

/**
 * Lets another agent of the household record while this one reaches no tuner device, such as on a laptop that is away from home.
 * Each heartbeat claims the devices again, and the backend would refuse them to the agent at home.
 */
function leaveDevicesToOthers(): void {
  const sinceMs = getDeviceUnreachableSince();
  if (sinceMs === null || Date.now() - sinceMs < DEVICE_RESTART_MS || ownedDeviceIds().length === 0) return;
  if (getActiveRecordings().some(({ tunerUse }) => tunerUse !== null)) return; // only its status page does not answer
  releaseDevices().catch((error: unknown) =>
    console.warn(`[heartbeat] claim release threw — ${errorText(error)}`),
  );
}

function noteSuccess({ recordingCount, diskFreeGb, diskTotalGb }: DiskInfo): void {
  lastOkAt = Date.now();
  lastFailReason = null;
  if (failedBeats > 0) {
    console.log(`[heartbeat] reachable again after ${failedBeats} failed beat(s)`);
    failedBeats = 0;
    updateTray();
  }
  notifyOffline(false);
  // An earlier run may have told of a sign-out. If that alert stayed, nobody would hear of the next one.
  if (isSignedIn()) notifySignInRequired(false);
  const standby = standbyLabel();
  console.log(
    `[heartbeat] OK — ${getActiveRecordings().length} active, ${recordingCount} recordings, ${diskFreeGb ?? '?'}/${diskTotalGb ?? '?'} GB free${standby === null ? '' : ` — ${standby}`}`,
  );
}

function noteFailure(error: unknown, sentAtMs: number): void {
  lastFailAt = Date.now();
  lastFailReason = errorText(error);
  console.error('[heartbeat] Failed', error);
  if (failedStatus(error) === 401) return; // the backend is reachable, but the user is signed out
  keepClaims(sentAtMs);
  if (asleepMs(sentAtMs, Date.now()) > 0) return; // no answer can arrive while the computer sleeps
  failedBeats += 1;
  if (failedBeats < FAILED_BEATS_BEFORE_OFFLINE) return;
  if (standbyLabel() === null) notifyOffline(true); // another computer picks up the recordings
  updateTray();
}
