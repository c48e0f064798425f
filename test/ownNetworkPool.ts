/** Runs each test file in its own network, where it can simulate a home without affecting other test files. */
import type { ChildProcess } from 'node:child_process';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { PoolOptions, PoolRunnerInitializer, PoolWorker, WorkerRequest } from 'vitest/node';

const ENTER_NETWORK = ['-n', 'sh', '-c', 'ip link set lo up && exec "$0" "$@"'];
const STOP_LIMIT_MS = 5000;

export const ownNetworkPool: PoolRunnerInitializer = {
  name: 'ownNetwork',
  createPoolWorker: (options) => new OwnNetworkWorker(options),
};

/**
 * Works like Vitest's pool "forks", but starts each process in a new network. Threads are not an option, because there
 * `os.homedir()` ignores HOME, and tests would write into the real home.
 */
class OwnNetworkWorker implements PoolWorker {
  readonly name = ownNetworkPool.name;
  readonly cacheFs = true;
  private readonly options: PoolOptions;
  private child: ChildProcess | undefined;

  constructor(options: PoolOptions) {
    this.options = options;
  }

  async start() {
    const { distPath, execArgv, env } = this.options;
    const worker = [process.execPath, ...execArgv, join(distPath, 'workers/forks.js')];
    this.child = spawn('unshare', [...ENTER_NETWORK, ...worker], {
      env,
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
      serialization: 'advanced',
    });
  }
  async stop() {
    const { child } = this;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    const limit = setTimeout(() => child.kill('SIGKILL'), STOP_LIMIT_MS);
    child.kill();
    await once(child, 'exit');
    clearTimeout(limit);
  }
  on(event: string, callback: (message: unknown) => void) {
    this.child?.on(event, callback);
  }
  off(event: string, callback: (message: unknown) => void) {
    this.child?.off(event, callback);
  }
  send(message: WorkerRequest) {
    this.child?.send(message);
  }
  deserialize(data: unknown) {
    return data;
  }
}
