/** Runs a test with the window manager of GNOME. */
import { onTestFinished } from 'vitest';
import { endProgram, printedLine, startProgram } from '../../household/programs.js';

export const GNOME = '/usr/bin/mutter';

/** Replaces the desktop's window manager. At the end of the test, the desktop has none. */
export async function useGnome(): Promise<void> {
  const manager = startProgram([GNOME, '--x11', '--replace'], { env: process.env });
  onTestFinished(() => endProgram(manager));
  await printedLine(manager, manager.stderr, 'Running Mutter');
}
