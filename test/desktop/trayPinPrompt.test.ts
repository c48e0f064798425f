/*
 * Checks when the agent asks the user to pin its tray icon. Every simulated start loads the
 * modules afresh but keeps the same fake desktop and state file, so only what is on disk can tell
 * one start from the next. The steps form one sequence, and each outcome depends on those before
 * it.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { createFakeShell } from '../../src/shell/fake.js';

const system = process.platform;
const onSystem = (platform: NodeJS.Platform) =>
  Object.defineProperty(process, 'platform', { value: platform });
// Restores the real platform even if the test fails halfway.
afterEach(() => onSystem(system));

const desktop = createFakeShell();
const stateFile = join(desktop.lifecycle.userDataDir, 'tray-pin-prompt.json');

/** Returns the outcome of a new start of the agent. */
async function start(): Promise<string> {
  // Forgets the loaded modules, so nothing kept in memory survives. The shell must then be set
  // again before the prompt is loaded.
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  return (await import('../../src/services/desktop/trayPinPrompt.js')).maybeShowTrayPinPrompt();
}

test('asks once for each install, and only on Windows', async () => {
  expect(await start()).toBe('not-windows');
  onSystem('win32');
  desktop.dialogAnswers = [0];
  expect(await start()).toBe('shown-and-opened-settings');
  expect(desktop.opened).toEqual(['ms-settings:taskbar']);
  expect(await start()).toBe('already-shown');
  expect(desktop.messages).toHaveLength(1);

  // An unreadable state file counts as never asked, so the question comes a second time.
  writeFileSync(stateFile, 'damaged');
  desktop.dialogAnswers = [2];
  expect(await start()).toBe('suppressed-by-user');
  expect(JSON.parse(readFileSync(stateFile, 'utf8'))).toMatchObject({ suppressed: true });
  expect(await start()).toBe('suppressed-by-user');
  // Two questions over five starts on Windows: suppressed and repeated starts add none.
  expect(desktop.messages).toHaveLength(2);
});
