/**
 * Knows which tuners can decode ATSC 3.0. It never opens a tuner to find out, because that could take the
 * tuner from a viewer.
 */
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { readJsonFile } from '../../util/atomicFile.js';
import { asRecord } from '../../util/records.js';
import { getCachedLineup, getPrimaryDevice, isHevc, usableTunerCount } from './deviceCache.js';
import type { TunerDevice } from './devicePages.js';

const ATSC3_MODEL_TUNER_MAP = new Map<string, readonly number[]>([['HDFX-4K', [0, 1]]]);
const DEFAULT_TUNER_COUNT = 2;

/** Capable tuner numbers by device id. A device about which nothing is known has no entry. */
const capability = new Map<string, readonly number[]>();

/**
 * Finds out and caches which tuners of a device are capable. When nothing is known, all of them count as
 * capable.
 */
export function resolveAtsc3Capability(device: TunerDevice): readonly number[] {
  const { DeviceID, FirmwareVersion, ModelNumber } = device;
  const keep = (tuners: readonly number[]) => {
    capability.set(DeviceID, tuners);
    return tuners;
  };
  if (!getCachedLineup().some(isHevc)) return keep([]);
  const report = (source: string, tuners: readonly number[]) =>
    console.log(`[hdhomerun] ATSC3 capability for ${DeviceID} ${source}: [${tuners.join(', ')}]`);

  const measured = measuredTuners(device);
  if (measured !== null) {
    report(`(fw ${FirmwareVersion}) from inherited measurement`, measured);
    return keep(measured);
  }
  const known = tunersOfModel(device);
  if (known !== null) {
    report(`from model map (${ModelNumber})`, known);
    return keep(known);
  }
  capability.delete(DeviceID);
  const all = Array.from({ length: usableTunerCount(device) ?? DEFAULT_TUNER_COUNT }, (_, index) => index);
  report('from tuner count (model unknown — assuming all capable; the device enforces)', all);
  return all;
}

/**
 * Returns how many tuners of the primary device can decode ATSC 3.0, for the admission of live streams. When
 * in doubt the number is too high: the device refuses a stream that it cannot play, while a number that is
 * too low would refuse a stream that the device could play.
 */
export function getAtsc3TunerCount(): number {
  const device = getPrimaryDevice();
  if (device === null || !getCachedLineup().some(isHevc)) return 0;
  return knownTuners(device)?.length ?? usableTunerCount(device) ?? DEFAULT_TUNER_COUNT;
}

/**
 * Returns the tuners that are known to be capable, for the choice of a tuner. The result is empty when
 * nothing is known.
 */
export function knownAtsc3Tuners(device: TunerDevice): readonly number[] {
  return getCachedLineup().some(isHevc) ? (knownTuners(device) ?? []) : [];
}

function knownTuners(device: TunerDevice): readonly number[] | null {
  return capability.get(device.DeviceID) ?? tunersOfModel(device);
}

function tunersOfModel({ ModelNumber }: TunerDevice): readonly number[] | null {
  return ATSC3_MODEL_TUNER_MAP.get(ModelNumber ?? '') ?? null;
}

/**
 * Returns what an earlier measurement found for this device and firmware version. The agent only reads this
 * file.
 */
function measuredTuners({ DeviceID, FirmwareVersion }: TunerDevice): readonly number[] | null {
  const file = asRecord(readJsonFile(join(appHome(), '.trevik', 'atsc3-capability.json')));
  const { capableTuners } = asRecord(file[`${DeviceID}/${FirmwareVersion}`]);
  if (!Array.isArray(capableTuners)) return null;
  return capableTuners.filter((tuner) => Number.isInteger(tuner) && tuner >= 0);
}
