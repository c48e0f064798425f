/**
 * Checks in advance whether a recording can succeed, while the household can still solve a problem. The
 * recording is started whatever the result is.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { checkSpaceToRecord } from '../core/diskCheck.js';
import { notifyChannelUnavailable, notifyDeviceUnreachable } from '../notifications/raisers.js';
import {
  getPrimaryDevice,
  isChannelAvailable,
  isDeviceReachable,
  isTunerAvailable,
} from '../tuners/deviceClient.js';
import { retryDiscoveryNow } from '../tuners/discovery.js';
import { canFreeTunerForRecording, isTunerChangingHands } from '../tuners/tunerUse.js';
import { findProgramme, isLeftToOtherAgent, saveProgrammes } from './programmes.js';
import { isStartingOrRecording, isTunerExpected } from './recorder.js';
import type { Schedule } from './schedule.js';
import { resolveStreamUrl, scheduleConsumesTuner } from './streamSource.js';

export interface PreflightFailure {
  code: string;
  /** One sentence for the user. */
  message: string;
}

const RETRY_DELAY_MS = 60_000;

let warmUp = async (_schedule: Schedule): Promise<PreflightFailure | null> => null;

/**
 * Sets the function that prepares a TV-provider channel, which takes a while, before its recording starts.
 */
export function setTveWarmUp(prepare: typeof warmUp): void {
  warmUp = prepare;
}

/**
 * Prepares a schedule's TV-provider channel. Returns the reason when that fails, and null for all other
 * schedules.
 */
export function warmTveForSchedule(schedule: Schedule): Promise<PreflightFailure | null> {
  return warmUp(schedule);
}

export async function runPreFlight(schedule: Schedule): Promise<void> {
  const { id, title, channelNumber } = schedule;
  console.log(`[scheduler] Pre-flight for "${title}" (${id})`);
  let failure = await checkPreFlight(schedule);
  if (failure !== null) {
    console.warn(
      `[scheduler] Pre-flight failed (${failure.code}) — retrying once in ${RETRY_DELAY_MS / 1000}s`,
    );
    await delay(RETRY_DELAY_MS, undefined, { ref: false });
    failure = await checkPreFlight(schedule);
  }
  if (isLeftToOtherAgent(schedule)) return; // a problem of this computer does not matter to that one
  if (failure === null) {
    console.log(`[scheduler] Pre-flight OK for "${title}"`);
    noteWarning(id, null);
    if (scheduleConsumesTuner(schedule)) notifyDeviceUnreachable(false);
    return;
  }
  const { code, message } = failure;
  noteWarning(id, code);
  if (code === 'DEVICE_UNREACHABLE') notifyDeviceUnreachable(true);
  if (code === 'CHANNEL_UNAVAILABLE') notifyChannelUnavailable({ scheduleId: id, channelNumber, title });
  console.error(`[scheduler] Pre-flight FAIL (${code}): ${message}`);
  try {
    const warning = { schedule_id: id, error_code: code, error_message: message };
    await getApiClient().post('/api/recordings/preflight-warn', warning);
  } catch (error) {
    console.error(`[scheduler] Failed to report pre-flight warning for ${id}`, error);
  }
}

/** When the recording is missed, the warning is reported as the reason. */
function noteWarning(scheduleId: string, code: string | null): void {
  const programme = findProgramme(scheduleId);
  if (programme === undefined || programme.warning === code) return;
  programme.warning = code;
  saveProgrammes();
}

/** Returns the first problem, or null. */
async function checkPreFlight(schedule: Schedule): Promise<PreflightFailure | null> {
  const source = scheduleConsumesTuner(schedule) ? checkTuner(schedule) : checkWebSource(schedule);
  return (await source) ?? (await checkDisk());
}

async function checkTuner(schedule: Schedule): Promise<PreflightFailure | null> {
  const { id, channelNumber } = schedule;
  const device = getPrimaryDevice();
  if (device === null) retryDiscoveryNow(); // it may be back since the last search
  if (device === null || !(await isDeviceReachable(device))) {
    const message = 'HDHomeRun device is not reachable on the local network.';
    return { code: 'DEVICE_UNREACHABLE', message };
  }
  if (!(await isChannelAvailable(device, channelNumber))) {
    const message = `Channel ${channelNumber} is not in the device lineup.`;
    return { code: 'CHANNEL_UNAVAILABLE', message };
  }
  const hasTuner = () =>
    canFreeTunerForRecording() ||
    isTunerChangingHands() ||
    isTunerExpected(schedule) ||
    isStartingOrRecording(id);
  if ((await isTunerAvailable()) || hasTuner()) return null;
  return { code: 'NO_TUNER_AVAILABLE', message: 'All tuners are currently in use.' };
}

async function checkWebSource(schedule: Schedule): Promise<PreflightFailure | null> {
  const source = resolveStreamUrl(schedule);
  return source.ok ? warmTveForSchedule(schedule) : source;
}

async function checkDisk(): Promise<PreflightFailure | null> {
  const floorGb = config.minDiskPreflightGb;
  const { ok, volumeAbsent, reason, freeGb } = await checkSpaceToRecord();
  if (ok) return null;
  if (volumeAbsent) {
    const what = reason ?? 'reconnect the drive or choose another folder';
    return { code: 'RECORDINGS_VOLUME_ABSENT', message: `Recording drive not mounted: ${what}.` };
  }
  const message = `Only ${freeGb.toFixed(1)} GB free; need at least ${floorGb} GB.`;
  return { code: 'INSUFFICIENT_DISK_SPACE', message };
}
