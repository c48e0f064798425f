/**
 * Keeps a network drive that has stopped answering from blocking the agent. Node.js has only four threads for files and
 * host names, and a call to such a drive occupies one until the drive answers again.
 */
import { createLimit } from './limit.js';

const limits = new Map<string | number, ReturnType<typeof createLimit>>();

/**
 * Runs the tasks of each drive in their order, at most `concurrency` at a time. A drive is named by its device number or
 * by a folder on it, always with the same `concurrency`.
 */
export function onDrive<T>(drive: string | number, task: () => Promise<T>, concurrency = 1): Promise<T> {
  const limit = limits.get(drive) ?? createLimit(concurrency);
  limits.set(drive, limit);
  return limit(task);
}
