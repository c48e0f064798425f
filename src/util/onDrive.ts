/**
 * Keeps a network drive that has stopped answering from blocking the agent. Node.js has only four threads for files and
 * host names, and a call to such a drive occupies one until the drive answers again.
 */
import { createLimit } from './limit.js';

interface Queue {
  limit: ReturnType<typeof createLimit>;
  /** The number of tasks that wait or run. */
  tasks: number;
  /** When the last task was started. */
  startedMs: number;
}

const queues = new Map<string | number, Queue>();

/**
 * Runs the tasks of each drive in their order, at most `concurrency` at a time. A drive is named by its device number, its
 * server or a folder on it, always with the same `concurrency`.
 */
export async function onDrive<T>(
  drive: string | number,
  task: () => Promise<T>,
  concurrency = 1,
): Promise<T> {
  const queue = queues.get(drive) ?? {
    limit: createLimit(concurrency),
    tasks: 0,
    startedMs: performance.now(),
  };
  queues.set(drive, queue);
  queue.tasks += 1;
  try {
    return await queue.limit(() => {
      queue.startedMs = performance.now();
      return task();
    });
  } finally {
    queue.tasks -= 1;
    if (queue.tasks === 0) queues.delete(drive);
  }
}

/** Returns how long the drive's current task has been running, in ms. It is 0 when no task is running. */
export function busyMs(drive: string | number): number {
  const queue = queues.get(drive);
  return queue ? performance.now() - queue.startedMs : 0;
}
