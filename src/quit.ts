/**
 * Quits the agent in two passes: first the tasks that need the network, while the process is kept alive, then every
 * service's stop.
 */
import { shell } from './shell/index.js';

export interface QuitTask {
  name: string;
  /** Settles within a time limit of its own. The quit continues even if it fails. */
  run(): Promise<unknown>;
}

let pass: 'none' | 'first' | 'second' = 'none';

export function isFirstQuitPassRunning(): boolean {
  return pass === 'first';
}

/** True from the first request to quit. From then on, no new work that reports to the backend may start. */
export function isQuitting(): boolean {
  return pass !== 'none';
}

export function installQuit(firstPass: QuitTask[], secondPass: (() => void)[]): void {
  const { lifecycle } = shell();
  lifecycle.onBeforeQuit((quit) => {
    if (pass === 'none') {
      pass = 'first';
      quit.hold();
      void runFirstPass(firstPass).then(() => {
        if (pass === 'first') lifecycle.quit();
      });
      return;
    }
    if (pass === 'second') return;
    pass = 'second';
    for (const stop of secondPass) {
      try {
        stop();
      } catch (error) {
        console.warn('[shutdown] a service did not stop cleanly', error);
      }
    }
  });
}

async function runFirstPass(tasks: QuitTask[]): Promise<void> {
  await Promise.all(
    tasks.map(async ({ name, run }) => {
      try {
        await run();
      } catch (error) {
        console.warn(`[shutdown] ${name} threw`, error);
      }
    }),
  );
}
