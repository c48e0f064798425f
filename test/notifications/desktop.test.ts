/*
 * Runs the notification program as a process of its own on a separate desktop session, and asks
 * the Dunst daemon what has reached the screen. `startProgram` collects the printed lines in
 * `output`, and `says` polls that text, so printed lines are how the test follows the program. The
 * test starts the program twice and ages the stored inbox in between, while no process is using
 * the file.
 */
import type { ChildProcess } from 'node:child_process';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import dbus from 'dbus-next';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';

const PROGRAM = fileURLToPath(new URL('program.ts', import.meta.url));
/** On a busy machine, Node.js needs many seconds to load the program. */
const START_LIMIT_MS = 40_000;
const SCREEN_SAVER = 'org.freedesktop.ScreenSaver';
const DUNST = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.dunstproject.cmd0',
};
let desktop: Desktop;
let agent: ChildProcess;
let output: string;

beforeEach(async () => {
  desktop = await startDesktop(['display', 'notifications']);
  // The test itself plays the screen saver: it owns this name, and later sends the lock signals
  // over the same connection.
  await desktop.bus.connection.requestName(SCREEN_SAVER, 0);
});
afterEach(async () => {
  // SIGKILL also ends a program that hangs, and does no harm if it has already quit.
  agent.kill('SIGKILL');
  await desktop.stop();
});

const says = (line: string) => vi.waitFor(() => expect(output).toContain(line), START_LIMIT_MS);

async function startProgram(): Promise<void> {
  // Emptied for each start, or "running" from the first run would pass for the second.
  output = '';
  agent = spawn(process.execPath, ['--import', 'tsx', PROGRAM], {
    env: { ...process.env, ...desktop.env },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  agent.stdout?.on('data', (data) => {
    output += data;
  });
  await says('running');
}

async function quit(): Promise<void> {
  // Listens before the signal is sent, so the exit cannot be missed. Code 0 with no signal shows
  // that the program handled SIGTERM and quit by itself.
  const ended = once(agent, 'exit');
  agent.kill('SIGTERM');
  expect(await ended).toEqual([0, null]);
}

/** Closes all notifications on the screen, and returns all that were shown, latest first. */
async function bannersSeen(): Promise<string[]> {
  // Dunst's history holds notifications that are no longer displayed, so they have to be closed
  // before it is read.
  await desktop.bus.call(DUNST, 'NotificationCloseAll');
  const [history] = await desktop.bus.call(DUNST, 'NotificationListHistory');
  return (history as { message: { value: string } }[]).map((banner) => banner.message.value);
}

/** Makes all inbox entries 11 minutes older. */
function ageInbox(): void {
  const path = join(homedir(), '.config', 'trevik-agent', 'notify-state.json');
  const state = JSON.parse(readFileSync(path, 'utf8'));
  for (const entry of state.inbox) entry.atMs -= 11 * 60_000;
  writeFileSync(path, JSON.stringify(state));
}

test('shows a failed recording while the agent quits, and reminds of it after the screen is unlocked', async () => {
  await startProgram();
  // The title contains markup characters, which must reach the daemon escaped and not as
  // formatting.
  agent.stdin?.write('<b>News & more</b>\n');
  await says('reported');
  await quit();
  await vi.waitFor(async () =>
    expect(await bannersSeen()).toEqual([
      expect.stringMatching(
        /^<b>Recording failed: “&lt;b&gt;News &amp; more&lt;\/b&gt;”<\/b>\nThe channel came/,
      ),
    ]),
  );

  ageInbox();
  await startProgram();
  // Locks and then unlocks, since the reminder belongs to the unlocking.
  for (const locked of [true, false])
    desktop.bus.connection.send(dbus.Message.newSignal('/', SCREEN_SAVER, 'ActiveChanged', 'b', [locked]));
  await says('screen unlocked: re-surfaced 1 unread alert(s)');
  await vi.waitFor(async () => {
    // Invokes the latest banner's action. This is repeated because the banner may not be on the
    // screen yet.
    await desktop.bus.call(DUNST, 'NotificationAction', 'u', [0]);
    expect(output).toContain('details window');
  });
  expect((await bannersSeen())[0]).toContain('You may have missed a KORVA alert');
});
