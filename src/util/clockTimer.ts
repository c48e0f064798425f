/**
 * Timers that follow the system clock. The timers of Node.js stop while the computer sleeps, and ignore changes of the
 * clock.
 */

export interface ClockTimer {
  cancel(): void;
}

/** How late a timer can be after the computer has slept. */
const CLOCK_CHECK_MS = 5000;

/** Calls `action` once, when the clock shows `atMs` or later. Does not keep the process alive. */
export function setClockTimer(atMs: number, action: () => void): ClockTimer {
  let timer: NodeJS.Timeout;
  const wait = () => {
    const leftMs = Math.max(0, atMs - Date.now());
    timer = setTimeout(check, Math.min(leftMs, CLOCK_CHECK_MS)).unref();
  };
  const check = () => (Date.now() < atMs ? wait() : action());
  wait();
  return { cancel: () => clearTimeout(timer) };
}
