/** Reports sleep, wake and the screen lock, and keeps the computer awake. */
import { spawn } from 'node:child_process';
import { runAll } from '../listeners.js';
import type { PowerEvent, ShellPower } from '../types.js';
import type { Bus, BusTarget } from './bus.js';

const LOGIND = {
  name: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.login1.Manager',
};
/** The services that report a locked screen: each desktop has its own. The interface has the same name. */
const SCREEN_SAVERS = [
  'org.freedesktop.ScreenSaver',
  'org.gnome.ScreenSaver',
  'org.cinnamon.ScreenSaver',
  'org.mate.ScreenSaver',
  'org.xfce.ScreenSaver',
];
/**
 * The desktops' own services for keeping the computer awake. Their power managers send an idle computer to sleep without
 * asking the login manager for its locks.
 */
const DESKTOP_LOCKS: DesktopLock[] = [
  {
    // GNOME, Cinnamon and MATE
    service: {
      name: 'org.gnome.SessionManager',
      path: '/org/gnome/SessionManager',
      interface: 'org.gnome.SessionManager',
    },
    signature: 'susu',
    values: (reason) => ['KORVA', 0, reason, 4], // no window; 4 stands for sleep
    release: 'Uninhibit',
  },
  {
    // Xfce and KDE
    service: {
      name: 'org.freedesktop.PowerManagement',
      path: '/org/freedesktop/PowerManagement/Inhibit',
      interface: 'org.freedesktop.PowerManagement.Inhibit',
    },
    signature: 'ss',
    values: (reason) => ['KORVA', reason],
    release: 'UnInhibit',
  },
];

interface DesktopLock {
  service: BusTarget;
  /** The types of the values that the service's method `Inhibit` takes. */
  signature: string;
  values(reason: string): unknown[];
  /** The method that takes back what `Inhibit` has returned. */
  release: string;
}

export interface LinuxPower extends ShellPower {
  /** Returns false when this computer does not report sleep and wake. */
  connect(system: Bus | null, session: Bus | null): Promise<boolean>;
  /** Releases the delay lock. */
  disconnect(): void;
}

export function createPower(): LinuxPower {
  const listeners: Record<PowerEvent, (() => void)[]> = { suspend: [], resume: [], lock: [], unlock: [] };
  let releaseDelay = () => {};
  let locked = false;
  let desktop: Bus | null = null;

  const emit = (event: PowerEvent) => void runAll(event, listeners[event]);
  /** Takes the delay lock: while the agent holds it, the computer does not go to sleep yet. */
  const holdDelay = () => {
    releaseDelay();
    releaseDelay = inhibit('sleep', 'delay', 'Notes when the computer goes to sleep');
  };

  return {
    async connect(system, session) {
      desktop = session;
      for (const name of SCREEN_SAVERS) {
        await session?.onSignal({ name, path: '', interface: name }, 'ActiveChanged', (active) => {
          if (active === locked) return; // some desktops report the lock under two names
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
    preventSleep(reason) {
      const releases = [inhibit('idle', 'block', reason)];
      for (const lock of DESKTOP_LOCKS) if (desktop) releases.push(holdDesktopLock(desktop, lock, reason));
      return () => {
        for (const release of releases) release();
      };
    },
  };
}

/**
 * Takes a lock of the login manager, and returns the function that releases it. The lock is a file descriptor, which the
 * D-Bus library cannot receive, so a child process holds it. The child ends when its input closes, at the latest with
 * the agent.
 */
function inhibit(what: 'sleep' | 'idle', mode: 'delay' | 'block', why: string): () => void {
  const args = [`--what=${what}`, `--mode=${mode}`, '--who=KORVA', `--why=${why}`, 'cat'];
  const child = spawn('systemd-inhibit', args, { stdio: ['pipe', 'ignore', 'ignore'] });
  child.on('error', () => {}); // without this program the agent cannot influence when the computer sleeps
  child.stdin.on('error', () => {});
  return () => void child.stdin.end();
}

/** Takes the lock as soon as its service runs, and again when the service has restarted. */
function holdDesktopLock(
  bus: Bus,
  { service, signature, values, release }: DesktopLock,
  reason: string,
): () => void {
  let isWanted = true;
  let held: unknown[] = [];
  const take = async () => {
    held = await bus.call(service, 'Inhibit', signature, values(reason));
  };
  bus
    .watchName(service.name, (present) => {
      if (present && isWanted) take().catch(() => {}); // the login manager's lock remains
    })
    .catch(() => {});
  return () => {
    isWanted = false;
    if (held.length > 0) bus.call(service, release, 'u', held).catch(() => {});
  };
}
