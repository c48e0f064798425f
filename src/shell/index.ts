/** Gives the agent access to the desktop. `main.ts` sets the real shell, tests set the fake one. */
import type { Shell } from './types.js';

let current: Shell | null = null;

export function setShell(shell: Shell): void {
  current = shell;
}

export function shell(): Shell {
  if (current === null) throw new Error('the desktop shell is used before it is set');
  return current;
}
