/** Decides whether the sampler may use a tuner now. */
import { setTimeout as sleep } from 'node:timers/promises';
import { getRawStreamsInfo } from '../../live/rawPassthrough.js';
import { getActiveStreamsInfo } from '../../live/streamer.js';
import { isCompositeActive } from '../../multiview/compositor.js';
import { getActiveRecordings } from '../../recording/recorder.js';
import { getUpcomingSchedules } from '../../recording/scheduler.js';
import { backgroundTunerCount } from '../../tuners/backgroundTuners.js';
import { tunerUses } from '../../tuners/tunerUse.js';
import { readDeviceTuners } from '../tunerStream.js';

const RECORDING_GUARD_MS = 1_200_000;
const DEVICE_IDLE_WAIT_MS = 8000;
export const DEVICE_POLL_MS = 500;

/** Returns null when the sampler may use a tuner of this device, else the reason against it. */
export async function refusalNow(deviceId: string): Promise<string | null> {
  if (backgroundTunerCount() > 0) return 'a signal scan is running';
  return agentSideRefusal() ?? (await waitDeviceIdle(deviceId));
}

/** Returns the reason against using a tuner that the agent knows without asking a device; null when there is none. */
export function agentSideRefusal(now = Date.now()): string | null {
  const streams = getActiveStreamsInfo().length + getRawStreamsInfo().length;
  if (streams > 0) return `${streams} live stream(s) running`;
  if (getActiveRecordings().length + tunerUses('recording').length > 0) return 'a recording is running';
  if (isCompositeActive()) return 'a multiview is running';
  const [next] = getUpcomingSchedules(1);
  const isDue = next !== undefined && next.effStartMs < now + RECORDING_GUARD_MS;
  return isDue ? 'a recording is scheduled to start within 20 min' : null;
}

/** Waits up to 8 s for the device to report all tuners idle, because its status still shows a tuner just released. */
async function waitDeviceIdle(deviceId: string): Promise<string | null> {
  const deadline = Date.now() + DEVICE_IDLE_WAIT_MS;
  for (;;) {
    const refusal = await deviceRefusal(deviceId);
    if (refusal === null || Date.now() >= deadline) return refusal;
    await sleep(DEVICE_POLL_MS, null, { ref: false });
  }
}

async function deviceRefusal(deviceId: string): Promise<string | null> {
  const device = await readDeviceTuners(deviceId);
  if (device === null) return 'tuner status unreadable';
  const busy = device.tuners.filter(({ idle }) => !idle).length;
  return busy > 0 ? `${busy} tuner(s) busy on the device` : null;
}
