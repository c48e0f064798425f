/** Decides how far back a viewer of a live channel can go. */
import { numberOrNull } from '../../../util/records.js';

const TIMESHIFT_DEFAULT_MIN = 90;
const TIMESHIFT_MIN_MIN = 30;
const TIMESHIFT_MAX_MIN = 180;
export const SHORT_WINDOW_SEC = 600;

/**
 * Returns the length of the live buffer in seconds: from the environment, else the user's setting, else the
 * default, within limits.
 */
export function timeshiftWindowSec(
  envMinutes: string | undefined,
  configMinutes: number | undefined,
): number {
  const minutes = numberOrNull(envMinutes) ?? configMinutes ?? TIMESHIFT_DEFAULT_MIN;
  return Math.min(TIMESHIFT_MAX_MIN, Math.max(TIMESHIFT_MIN_MIN, Math.round(minutes))) * 60;
}

/**
 * `isSpaceShort` is true on a nearly full drive, and in the temporary folder, which is often small or in memory.
 */
export function streamWindowSec(isSpaceShort: boolean, configuredSec: number): number {
  return isSpaceShort ? SHORT_WINDOW_SEC : configuredSec;
}
