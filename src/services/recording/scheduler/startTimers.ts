/** Keeps the timers of coming recordings: one for the check in advance, and one for the start. */
import { isDeepStrictEqual } from 'node:util';
import { config } from '../../../config.js';
import type { ClockTimer } from '../../../util/clockTimer.js';
import { setClockTimer } from '../../../util/clockTimer.js';
import { runPreFlight } from '../preFlight.js';
import type { Schedule } from '../schedule.js';

/** The timers by schedule id, with the schedule for which they were set. */
const timersById = new Map<string, { schedule: Schedule; timers: ClockTimer[] }>();

/** Calls `start` at the given time, unless the timers are cancelled before. */
export function setStartTimers(schedule: Schedule, startMs: number, start: () => void): void {
  const { id, title } = schedule;
  const now = Date.now();
  const preFlightMs = startMs - config.preFlightWindowMs;
  const preFlight = () => {
    // After a sleep the check would come too late, and its result would be reported as the reason for the
    // miss.
    if (Date.now() >= startMs) return;
    runPreFlight(schedule).catch((error: unknown) =>
      console.error(`[scheduler] Pre-flight error for "${title}"`, error),
    );
  };
  const timers = [
    setClockTimer(preFlightMs, preFlight),
    setClockTimer(startMs, () => {
      timersById.delete(id);
      start();
    }),
  ];
  if (preFlightMs > now)
    console.log(`[scheduler] Pre-flight in ${minutes(preFlightMs - now)} min for "${title}"`);
  timersById.set(id, { schedule, timers });
  console.log(`[scheduler] Recording scheduled in ${minutes(startMs - now)} min: "${title}"`);
}

/** Returns true when timers are set for the schedule with these very times and details. */
export function hasStartTimers(schedule: Schedule): boolean {
  return isDeepStrictEqual(timersById.get(schedule.id)?.schedule, schedule);
}

/** Returns the number of recordings that have a timer. */
export function getScheduledCount(): number {
  return timersById.size;
}

/** Cancels the timers of some schedules. */
export function cancelStartTimers(isMeant: (scheduleId: string) => boolean): void {
  for (const [id, { timers }] of [...timersById]) {
    if (!isMeant(id)) continue;
    for (const timer of timers) timer.cancel();
    timersById.delete(id);
  }
}

const minutes = (ms: number): number => Math.round(ms / 60_000);
