/**
 * Timers that keep to the clock. Those of Node.js stand still while the computer sleeps, and do not notice
 * when the clock is set.
 */

export interface ClockTimer {
  cancel(): void;
}

/** How late such a timer can be after a sleep. */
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
