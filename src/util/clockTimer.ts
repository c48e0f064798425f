/**
 * Timers that follow the system clock. The timers of Node.js stop while the computer sleeps, and ignore changes of the
 * clock.
 */

export interface ClockTimer {
  cancel(): void;
}

/** How late a timer can be after the computer has slept. */
const CLOCK_CHECK_MS = 5000;
/** Smaller corrections are normal, and change no plan. */
const SET_BACK_MS = 60_000;

/**
 * Calls `action` once, when the clock shows `atMs` or later. If the clock is set back before, calls `onSetBack` instead: a
 * delay that was added to the wrong time would be far too long. Does not keep the process alive.
 */
export function setClockTimer(atMs: number, action: () => void, onSetBack?: () => void): ClockTimer {
  let timer: NodeJS.Timeout;
  let seenMs: number;
  const wait = () => {
    seenMs = Date.now();
    const leftMs = Math.max(0, atMs - seenMs);
    timer = setTimeout(check, Math.min(leftMs, CLOCK_CHECK_MS)).unref();
  };
  const check = () => {
    const now = Date.now();
    if (now >= atMs) action();
    else if (onSetBack && now < seenMs - SET_BACK_MS) onSetBack();
    else wait();
  };
  wait();
  return { cancel: () => clearTimeout(timer) };
}
