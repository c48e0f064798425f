/**
 * Frees a tuner on the user's request, and confirms it with the device: the tuner counts as free only when
 * the device no longer reports it as busy. Only recordings are stopped, because a viewer would lose the
 * picture without an explanation.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { presentId } from '../recording/programmes.js';
import { stopRecording } from '../recording/recorder.js';
import type { DeviceStatusFacts, TunerFacts } from '../tuners/deviceClient.js';
import { fetchDeviceStatusFacts } from '../tuners/deviceClient.js';
import type { TunerHold } from './tunerHolds.js';
import { currentTunerHoldSources, holdOfTuner } from './tunerHolds.js';

export type TunerReleasePlan =
  | { act: 'refuse'; because: 'idle' | 'changed' | Exclude<TunerHold['kind'], 'recording'> }
  | { act: 'stop-recording'; recordingId: string; title: string };

/** What the device reports after the stop. With `reassigned` something else already uses the tuner. */
export type ReleaseVerdict = 'released' | 'reassigned' | 'still-held' | 'unverifiable';

export interface TunerReleaseOutcome {
  plan: TunerReleasePlan;
  /** Only set after a recording was stopped. */
  verified?: ReleaseVerdict;
  hold: TunerHold | null;
  waitedMs: number;
}

const VERIFY_BUDGET_MS = 6000;
const VERIFY_POLL_MS = 500;

/**
 * Frees a tuner. The status is read again, because the recording that the user saw may have ended. With `wantedId`, no
 * other recording is stopped: the next programme may already use the tuner.
 */
export async function releaseTuner(
  hdhomerunId: string,
  tunerIndex: number,
  wantedId?: string,
): Promise<TunerReleaseOutcome> {
  const startedAt = Date.now();
  const devices = await fetchDeviceStatusFacts({ fresh: true });
  const device = devices.find((one) => one.hdhomerunId === hdhomerunId);
  const tuner = findTuner(device, tunerIndex);
  const allTuners = devices.flatMap(({ tuners }) => tuners);
  const hold = device && tuner ? holdOfTuner(tuner, device.ip, allTuners, currentTunerHoldSources()) : null;
  const plan: TunerReleasePlan = tuner
    ? planTunerRelease(hold, wantedId && presentId(wantedId))
    : { act: 'refuse', because: 'unknown' };
  if (!tuner || plan.act === 'refuse') return { plan, hold, waitedMs: Date.now() - startedAt };

  const place = `tuner ${tunerIndex} on ${hdhomerunId}`;
  const { recordingId, title } = plan;
  console.log(`[tunerRelease] stopping recording ${recordingId} ("${title}") to free ${place}`);
  await stopRecording(recordingId);
  const verified = await verifyReleased(hdhomerunId, tunerIndex, tuner.channel, startedAt + VERIFY_BUDGET_MS);
  const waitedMs = Date.now() - startedAt;
  if (verified !== 'released' && verified !== 'reassigned')
    console.error(`[tunerRelease] stopped ${recordingId} but ${place} reads ${verified} after ${waitedMs}ms`);
  return { plan, verified, hold, waitedMs };
}

export function planTunerRelease(hold: TunerHold | null, wantedId?: string): TunerReleasePlan {
  if (hold?.kind !== 'recording') return { act: 'refuse', because: hold?.kind ?? 'idle' };
  if (wantedId !== undefined && wantedId !== hold.recordingId) return { act: 'refuse', because: 'changed' };
  return { act: 'stop-recording', recordingId: hold.recordingId, title: hold.title };
}

/**
 * Returns the message for the user. `ok` is true when the tuner is free afterwards, even if the stop request
 * itself failed.
 */
export function describeReleaseOutcome(outcome: TunerReleaseOutcome): { ok: boolean; message: string } {
  const { plan, verified, hold } = outcome;
  if (plan.act === 'refuse') {
    const who = hold?.kind === 'external' ? ` (${hold.targetIp})` : '';
    const message = {
      idle: 'That tuner is already free.',
      changed: 'That recording no longer uses this tuner.',
      live: 'Someone is watching this channel right now. Stop it where it is playing and the tuner frees itself.',
      composite:
        'Your multiview is using this tuner. Stop the multiview on the TV showing it — closing one tile on its own would freeze the others.',
      external: `Another device on your network${who} is using this tuner. It has to be stopped there.`,
      unknown:
        'Something is holding this tuner and KORVA cannot tell what. Quitting and reopening KORVA clears anything it has left behind.',
    }[plan.because];
    return { ok: plan.because === 'idle', message };
  }
  const stopped = `Stopped “${plan.title}”`;
  const message = {
    released: `${stopped}. The tuner is free.`,
    reassigned: `${stopped}. The tuner has already been picked up for something else.`,
    'still-held': `${stopped}, but the tuner is still busy. Quitting and reopening KORVA clears anything it has left behind.`,
    // This text must not suggest that the tuner is free.
    unverifiable: `${stopped}. KORVA could not reach the tuner to check what happened next.`,
  }[verified ?? 'unverifiable'];
  return { ok: verified === 'released' || verified === 'reassigned', message };
}

/**
 * Waits until the device reports the tuner as free. If it is busy with the same channel, it counts as still
 * held, no matter who uses it.
 */
async function verifyReleased(
  hdhomerunId: string,
  tunerIndex: number,
  channel: string | null,
  until: number,
): Promise<ReleaseVerdict> {
  for (;;) {
    const [device] = await fetchDeviceStatusFacts({ hdhomerunId });
    const tuner = findTuner(device, tunerIndex);
    if (!tuner) return 'unverifiable';
    if (tuner.idle) return 'released';
    if (channel !== null && tuner.channel !== null && tuner.channel !== channel) return 'reassigned';
    if (Date.now() >= until) return 'still-held';
    await delay(VERIFY_POLL_MS);
  }
}

function findTuner(device: DeviceStatusFacts | undefined, index: number): TunerFacts | undefined {
  return device?.tuners.find((tuner) => tuner.index === index);
}
