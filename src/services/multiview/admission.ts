/** Decides whether there are enough tuners for the requested tiles. `tunerUse` counts all uses of tuners. */
import { yieldBackgroundTuners } from '../tuners/backgroundTuners.js';
import { getChannelCapability, getPrimaryDevice } from '../tuners/deviceClient.js';
import { freeTuner, getMaxConcurrentStreams, tunersInUse } from '../tuners/tunerUse.js';
import { CompositeBadRequestError, CompositeDrmError, CompositeTunersBusyError } from './errors.js';
import type { CompositeSlotSource } from './sources.js';

const CLAIMANT = { purpose: 'multiview', channel: '' } as const;

/**
 * Throws when a tile cannot be shown or there are too few tuners. The caller must start the tiles before it awaits
 * anything. `additionalTuners` is how many more tuners the multiview will use than now.
 */
export function assertChannelsAdmissible(
  sources: readonly CompositeSlotSource[],
  additionalTuners: number,
): void {
  const antenna = sources.filter(({ consumesTuner }) => consumesTuner);
  if (antenna.length > 0) yieldBackgroundTuners('multiview admission');
  const encrypted =
    sources.find(({ drm }) => drm) ?? antenna.find(({ channel }) => getChannelCapability(channel)?.drm);
  if (encrypted) throw new CompositeDrmError(encrypted.channel);
  while (additionalTuners > freeTuners())
    if (freeTuner(CLAIMANT) === null) throw new CompositeTunersBusyError(additionalTuners, freeTuners());
}

/** Throws when a tile comes from the antenna, and no tuner device was found. */
export function requireTunerDevice(sources: readonly CompositeSlotSource[]): void {
  if (sources.some(({ consumesTuner }) => consumesTuner) && getPrimaryDevice() === null)
    throw new CompositeBadRequestError('No HDHomeRun device available');
}

function freeTuners(): number {
  return Math.max(0, getMaxConcurrentStreams() - tunersInUse(CLAIMANT));
}
