/** Background tasks that run again and again. */

export interface RepeatedTask {
  /** Returns false when the task has been started already. */
  start(): boolean;
  /** Does not interrupt a run in progress. Returns false when the task has not been started. */
  stop(): boolean;
  isStarted(): boolean;
  /** Runs the task now, also when it is stopped. Never rejects. */
  run(): Promise<void>;
}

interface Repetition {
  everyMs: number;
  /** The time from the start to the first run; 0 for a run at once. By default it is `everyMs`. */
  firstAfterMs?: number;
  /** Logged as a warning, with the error, when a run fails. The next one comes as planned. */
  failure: string;
  /** Called for a run that is skipped because the last one is still in progress. */
  onSkip?: () => void;
}

/** The timers do not keep the process alive. */
export function createRepeatedTask(
  task: () => unknown,
  { everyMs, firstAfterMs = everyMs, failure, onSkip }: Repetition,
): RepeatedTask {
  let timers: NodeJS.Timeout[] = [];
  let isRunning = false;

  async function run(): Promise<void> {
    if (isRunning) return onSkip?.();
    isRunning = true;
    try {
      const work = task();
      if (work instanceof Promise) await work;
    } catch (error) {
      console.warn(failure, error);
    } finally {
      isRunning = false;
    }
  }

  return {
    start() {
      if (timers.length > 0) return false;
      timers = [setInterval(run, everyMs).unref()];
      if (firstAfterMs === 0) void run();
      else if (firstAfterMs !== everyMs) timers.push(setTimeout(run, firstAfterMs).unref());
      return true;
    },
    stop() {
      const wasStarted = timers.length > 0;
      for (const timer of timers) clearTimeout(timer);
      timers = [];
      return wasStarted;
    },
    isStarted: () => timers.length > 0,
    run,
  };
}
