/** Watches a tuner device that does not answer, because it may only have restarted and recordings wait for it. */
import { awakeMs } from '../../core/sleepJournal.js';
import { notifyDeviceUnreachable } from '../../notifications/raisers.js';
import { acceptsStreams, getPrimaryDevice, getTunerStatuses } from '../../tuners/deviceClient.js';
import { followPrimaryDevice, retryDiscoveryNow } from '../../tuners/discovery.js';
import { allProgrammes } from '../programmes.js';
import { effectiveWindow } from '../schedule.js';

const CHECK_MS = 5000;

let timer: NodeJS.Timeout | null = null;
let startWaiting = (): void => {};

/** Sets the function that starts the waiting recordings. It is called when the device answers again. */
export function onDeviceBack(start: () => void): void {
  startWaiting = start;
}

/**
 * Searches for the device, and asks it until it answers or nothing waits for it any more. The user is told when it does not answer
 * soon: the last search may have been minutes ago.
 */
export function watchMissingDevice(): void {
  // If viewers have just given way in vain, that was because of the device, not of the channels.
  for (const programme of allProgrammes()) programme.interruptedAtMs = null;
  void getTunerStatuses(); // notes since when the device is silent, after which another one may take its place
  retryDiscoveryNow();
  timer ??= setInterval(() => void check(), CHECK_MS).unref();
}

export function stopWatchingDevice(): void {
  if (timer !== null) clearInterval(timer);
  timer = null;
}

async function check(): Promise<void> {
  const device = getPrimaryDevice();
  const isBack = device !== null && (await acceptsStreams(device));
  if (!isBack) void followPrimaryDevice();
  const isNeeded = allProgrammes().some(
    ({ problem, schedule }) =>
      problem === 'DEVICE_UNREACHABLE' && effectiveWindow(schedule).effEndMs > Date.now(),
  );
  if (timer === null) return;
  if (!isBack && isNeeded) {
    // Right after a sleep, the device may only have been silent before it.
    if (awakeMs() > CHECK_MS) notifyDeviceUnreachable(true);
    return;
  }
  stopWatchingDevice();
  startWaiting();
}
