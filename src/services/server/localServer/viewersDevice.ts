/** Finds the tuner device for the requests of viewers. */
import type { TunerDevice } from '../../tuners/deviceClient.js';
import { getPrimaryDevice } from '../../tuners/deviceClient.js';
import { retryDiscoveryNow } from '../../tuners/discovery.js';

/** Players repeat a refused request every few seconds, but a search asks every address of the home network. */
const SEARCH_INTERVAL_MS = 15_000;

let searchedAt = 0;

/** Returns the primary device. If none is known, starts a search and returns null. */
export function deviceForViewers(): TunerDevice | null {
  const device = getPrimaryDevice();
  if (device === null && Date.now() - searchedAt >= SEARCH_INTERVAL_MS) {
    searchedAt = Date.now();
    retryDiscoveryNow();
  }
  return device;
}
