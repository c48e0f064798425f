/** Sleep, wake and screen lock as the login manager and the desktop tell them, and the locks that the agent holds. */
import { spawn } from 'node:child_process';
import { runAll } from '../listeners.js';
import type { PowerEvent, ShellPower } from '../types.js';
import type { Bus } from './bus.js';

const LOGIND = {
  name: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.login1.Manager',
};
/** Each desktop announces its locked screen under a name of its own, the same for service and interface. */
const SCREEN_SAVERS = [
  'org.freedesktop.ScreenSaver',
  'org.gnome.ScreenSaver',
  'org.cinnamon.ScreenSaver',
  'org.mate.ScreenSaver',
  'org.xfce.ScreenSaver',
];

export interface LinuxPower extends ShellPower {
  /** False when nothing tells of sleep and wake. */
  connect(system: Bus | null, session: Bus | null): Promise<boolean>;
  /** Gives the delay lock back. */
  disconnect(): void;
}

export function createPower(): LinuxPower {
  const listeners: Record<PowerEvent, (() => void)[]> = { suspend: [], resume: [], lock: [], unlock: [] };
  let releaseDelay = () => {};
  let locked = false;

  const emit = (event: PowerEvent) => void runAll(event, listeners[event]);
  /** With this lock the computer waits for our listeners before it sleeps. */
  const holdDelay = () => {
    releaseDelay();
    releaseDelay = inhibit('sleep', 'delay', 'Notes when the computer goes to sleep');
  };

  return {
    async connect(system, session) {
      for (const name of SCREEN_SAVERS) {
        await session?.onSignal({ name, path: '', interface: name }, 'ActiveChanged', (active) => {
          if (active === locked) return; // some desktops announce it under two names
          locked = active === true;
          emit(locked ? 'lock' : 'unlock');
        });
      }
      if (system === null || !(await system.offers(LOGIND.name))) return false;
      await system.onSignal(LOGIND, 'PrepareForSleep', (goingToSleep) => {
        if (goingToSleep === true) {
          emit('suspend');
          releaseDelay();
        } else {
          holdDelay();
          emit('resume');
        }
      });
      holdDelay();
      return true;
    },
    disconnect: () => releaseDelay(),
    on: (event, listener) => void listeners[event].push(listener),
    preventSleep: (reason) => inhibit('idle', 'block', reason),
  };
}

/**
 * Holds a lock of the login manager until the answer is called. The lock is a file descriptor, which our bus library
 * cannot carry, so a child holds it; the child lives as long as its input is open, thus never longer than the agent.
 */
function inhibit(what: 'sleep' | 'idle', mode: 'delay' | 'block', why: string): () => void {
  const args = [`--what=${what}`, `--mode=${mode}`, '--who=KORVA', `--why=${why}`, 'cat'];
  const child = spawn('systemd-inhibit', args, { stdio: ['pipe', 'ignore', 'ignore'] });
  child.on('error', () => {}); // no such program: this computer sleeps as it likes
  child.stdin.on('error', () => {});
  return () => void child.stdin.end();
}
