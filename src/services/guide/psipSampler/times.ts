/** Decides when the sampler runs: at a random time of the night, so that the agents don't all report at once. */

const HOUR_MS = 3_600_000;
const QUIET_START_HOUR = 2;
const QUIET_END_HOUR = 5;
const BOOT_DELAY_MS = 600_000;
const REFUSAL_RETRY_MS = 1_800_000;
const COMPLETE_INTERVAL_MS = 24 * HOUR_MS;

/** Returns a random time in the next quiet period (2 to 5 a.m.) that has not started yet. */
export function nextQuietRunAt(now: number, random = Math.random): number {
  const tonight = localHour(now, QUIET_START_HOUR);
  const start = tonight > now ? tonight : localHour(now, QUIET_START_HOUR, 1);
  return start + Math.floor(random() * (QUIET_END_HOUR - QUIET_START_HOUR) * HOUR_MS);
}

export function retryAfterRefusalAt(now: number, random = Math.random): number {
  const retryAt = now + REFUSAL_RETRY_MS;
  const isNight = now >= localHour(now, QUIET_START_HOUR) && retryAt < localHour(now, QUIET_END_HOUR);
  return isNight ? retryAt : nextQuietRunAt(now, random);
}

/**
 * Returns the time of the first run after the agent has started or the clock was set back: in ten minutes if the last complete
 * run is a day old.
 */
export function initialRunAt(now: number, lastCompleteAt: number | null, random = Math.random): number {
  const ageMs = now - (lastCompleteAt ?? 0);
  const isUnknown = ageMs < 0; // the clock was ahead at that time
  return isUnknown || ageMs >= COMPLETE_INTERVAL_MS ? now + BOOT_DELAY_MS : nextQuietRunAt(now, random);
}

/** Returns the time of a local hour. Counts calendar days, because not every day has 24 hours. */
function localHour(now: number, hour: number, daysLater = 0): number {
  const date = new Date(now);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + daysLater, hour).getTime();
}
