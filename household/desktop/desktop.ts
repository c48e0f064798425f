/** A separate desktop for tests and the demo: display, window manager, session bus, keyring, notifications and logind. */
import type { ChildProcess, StdioOptions } from 'node:child_process';
import { execFile } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { Bus } from '../../src/shell/linux/bus.js';
import { connectBus } from '../../src/shell/linux/bus.js';
import { endProgram, printedLine, startProgram } from '../programs.js';

export type DesktopPart = 'display' | 'keyring' | 'prompter' | 'notifications' | 'logind';

export interface Desktop {
  /** The environment variables with which a program runs on this desktop. */
  readonly env: Record<string, string>;
  readonly bus: Bus;
  /** Starts a part that is not running. */
  start(part: DesktopPart): Promise<void>;
  /** Runs `xdotool` with these arguments, to type and click like the user. Returns its output. */
  input(...args: string[]): Promise<string>;
  /** Returns a picture of the screen, as PNG. */
  photograph(): Promise<Buffer>;
  /** Ends one part. The others continue. */
  end(part: DesktopPart): Promise<void>;
  stop(): Promise<void>;
}

export interface Screen {
  width: number;
  height: number;
  /** The height of the strip at the bottom that windows leave free, as for a taskbar. */
  taskbar: number;
}

const START_LIMIT_MS = 10_000;
const MAX_PICTURE_BYTES = 50_000_000;
/** The window manager's standard configuration. */
const OPENBOX_CONFIG = '/etc/xdg/openbox/rc.xml';
export const KEYRING_PASSWORD = 'only-for-this-desktop';
/** The file that names the program for the keyring's password dialog. */
const PROMPTER_SERVICE = '/usr/share/dbus-1/services/org.gnome.keyring.SystemPrompter.service';
const BUS_NAMES: Partial<Record<DesktopPart, string>> = {
  keyring: 'org.freedesktop.secrets',
  prompter: 'org.gnome.keyring.SystemPrompter',
  notifications: 'org.freedesktop.Notifications',
  logind: 'org.freedesktop.login1',
};

/**
 * The configuration of the session bus. The bus starts no services by itself, so a part that a test has ended stays
 * off.
 */
const busConfig = (dir: string) => `<busconfig>
  <type>session</type>
  <listen>unix:path=${dir}/bus</listen>
  <auth>EXTERNAL</auth>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/>
  </policy>
</busconfig>`;

const children = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of children) child.kill('SIGKILL');
});

export async function startDesktop(
  parts: DesktopPart[] = ['display', 'keyring', 'notifications', 'logind'],
  { width, height, taskbar }: Screen = { width: 1280, height: 800, taskbar: 0 },
): Promise<Desktop> {
  const dir = mkdtempSync(join(tmpdir(), 'desk-'));
  const address = `unix:path=${dir}/bus`;
  const env: Record<string, string> = {
    XDG_RUNTIME_DIR: dir,
    DBUS_SESSION_BUS_ADDRESS: address,
    DBUS_SYSTEM_BUS_ADDRESS: address,
  };
  const running = new Map<DesktopPart, ChildProcess[]>();

  const run = (command: string, args: string[], stdio: StdioOptions = 'ignore'): ChildProcess => {
    const home = { HOME: dir, XDG_CONFIG_HOME: join(dir, 'config'), XDG_DATA_HOME: join(dir, 'data') };
    const child = startProgram([command, ...args], {
      env: { PATH: process.env.PATH, ...home, ...env },
      stdio,
    });
    children.add(child);
    child.once('exit', () => children.delete(child));
    return child;
  };

  const starters: Record<DesktopPart, () => Promise<ChildProcess[]>> = {
    async display() {
      // Choose the display number here. The servers do not see displays in other network namespaces, and would reuse
      // their sockets.
      env.DISPLAY = `:${randomInt(100, 50_000)}`;
      const args = `-displayfd 3 -screen 0 ${width}x${height}x24 -nolisten tcp -noreset`.split(' ');
      const server = run('Xvfb', [env.DISPLAY, ...args], ['ignore', 'ignore', 'ignore', 'pipe']);
      await printedLine(server, server.stdio[3] as Readable); // printed when the display is ready
      const config = readFileSync(OPENBOX_CONFIG, 'utf8');
      const ownConfig = join(dir, 'openbox.xml');
      writeFileSync(ownConfig, config.replace('<bottom>0</bottom>', `<bottom>${taskbar}</bottom>`));
      return [server, run('openbox', ['--sm-disable', '--config-file', ownConfig])];
    },
    async keyring() {
      const options = ['--unlock', '--components=secrets', '--foreground', '--control-directory', dir];
      const daemon = run('gnome-keyring-daemon', options, ['pipe', 'ignore', 'ignore']);
      daemon.stdin?.end(KEYRING_PASSWORD);
      return [daemon];
    },
    async prompter() {
      const [, program = ''] = readFileSync(PROMPTER_SERVICE, 'utf8').match(/^Exec=(.+)$/m) ?? [];
      return [run(program, [])];
    },
    notifications: async () => [run('dunst', [])],
    logind: async () => [run('/usr/bin/python3', ['-m', 'dbusmock', '--template', 'logind'])],
  };

  writeFileSync(join(dir, 'bus.conf'), busConfig(dir));
  mkdirSync(join(dir, 'data'));
  const daemon = run(
    'dbus-daemon',
    ['--nofork', '--print-address', `--config-file=${dir}/bus.conf`],
    ['ignore', 'pipe', 'ignore'],
  );
  await printedLine(daemon, daemon.stdout as Readable);
  const bus = await connectBus(address);
  if (bus === null) throw new Error('the private session bus does not answer');

  const desktop: Desktop = {
    env,
    bus,
    async start(part) {
      running.set(part, await starters[part]());
      const name = BUS_NAMES[part];
      if (name !== undefined) await waitUntil(() => bus.offers(name), `${part} did not start`);
    },
    input: async (...args) =>
      (await promisify(execFile)('xdotool', args, { env: { ...process.env, ...env } })).stdout,
    async photograph() {
      const grab = ['-v', 'error', '-f', 'x11grab', '-i', env.DISPLAY ?? '', '-frames:v', '1'];
      const output = ['-f', 'image2pipe', '-c:v', 'png', '-'];
      const options = { encoding: 'buffer', maxBuffer: MAX_PICTURE_BYTES } as const;
      return (await promisify(execFile)('ffmpeg', [...grab, ...output], options)).stdout;
    },
    async end(part) {
      await Promise.all((running.get(part) ?? []).reverse().map(endProgram));
      running.delete(part);
    },
    async stop() {
      for (const part of [...running.keys()].reverse()) await desktop.end(part);
      bus.connection.disconnect();
      await endProgram(daemon);
      rmSync(dir, { recursive: true, force: true });
    },
  };
  try {
    // Start the display first, because the other parts need it.
    if (parts.includes('display')) await desktop.start('display');
    await Promise.all(parts.filter((part) => part !== 'display').map(desktop.start));
  } catch (error) {
    await desktop.stop();
    throw error;
  }
  return desktop;
}

/** Waits until the condition is true. Rejects with `message` after a time limit. */
export async function waitUntil(condition: () => Promise<boolean> | boolean, message: string): Promise<void> {
  const end = Date.now() + START_LIMIT_MS;
  while (!(await condition())) {
    if (Date.now() > end) throw new Error(message);
    await sleep(50);
  }
}
