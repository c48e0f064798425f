/**
 * Opens the agent's windows on a private display, in each of their states, and writes a picture of each:
 * `node --import tsx household/pictures.ts FOLDER`. Nothing of it reaches this computer's desktop.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { showDetails } from '../src/services/desktop/details.js';
import { showDirectPort } from '../src/services/desktop/directPort.js';
import { hideGlance, showGlance } from '../src/services/desktop/glance.js';
import { startAnsweringPages } from '../src/services/desktop/pageAnswers.js';
import { createFakeShell } from '../src/shell/fake.js';
import { setShell } from '../src/shell/index.js';
import type { Page } from '../src/shell/linux/page.js';
import { createWindows } from '../src/shell/linux/windows.js';
import type { ShellWindow, WindowOptions } from '../src/shell/types.js';
import type { Screen } from './desktop/desktop.js';
import { startDesktop } from './desktop/desktop.js';
import type { PageState } from './desktop/pageStates.js';
import { buildPageStates } from './desktop/pageStates.js';

const SCREENS: Screen[] = [
  { width: 1280, height: 800, taskbar: 0 },
  { width: 1366, height: 768, taskbar: 40 },
];
/** A window that has just been shown has drawn its state after this time. */
const SETTLE_MS = 1500;
const REFRESH_MS = 5000;
const OPEN_LIMIT_MS = 15_000;

const THIS_FILE = fileURLToPath(import.meta.url);

const [folder = 'pictures', screenIndex] = process.argv.slice(2);
const screen = SCREENS[Number(screenIndex)];
if (screen) {
  await photograph(screen);
  process.exit(0); // the agent's modules may still have running timers
}
// Each screen has a process of its own, because a process knows only one display.
mkdirSync(folder, { recursive: true });
const home = mkdtempSync(join(tmpdir(), 'home-'));
const ends = SCREENS.map(async (_, index) => {
  const env = { ...process.env, HOME: join(home, String(index)) };
  const [code] = await once(fork(THIS_FILE, [folder, String(index)], { env }), 'exit');
  if (code !== 0) process.exitCode = 1;
});
await Promise.all(ends);
rmSync(home, { recursive: true, force: true, maxRetries: 5 });

async function photograph(screen: Screen): Promise<void> {
  const desktop = await startDesktop(['display'], screen);
  Object.assign(process.env, desktop.env);
  const windows = createWindows(join(homedir(), 'browser'));
  windows.connect(false);
  let page: Page | undefined; // of the newest window
  const open = async (options: WindowOptions) => {
    const window = (await windows.open(options)) as ShellWindow & { page: Page };
    page = window.page;
    return window;
  };
  setShell({ ...createFakeShell(join(homedir(), 'data')), windows: { ...windows, open } });

  const states = await buildPageStates();
  let state: PageState = states.first;
  startAnsweringPages();
  windows.handle('status:glance', () => state.snapshot);
  windows.handle('status:details', () => state.snapshot);
  windows.handle('glance:controls', () => state.controls);

  const take = async (name: string) => {
    await sleep(SETTLE_MS);
    const file = join(folder, `${name}-${screen.width}x${screen.height}.png`);
    writeFileSync(file, await desktop.photograph());
    console.log(file);
  };

  await desktop.input('mousemove', '0', '0');
  const icon = { x: screen.width - 60, y: screen.taskbar ? screen.height - screen.taskbar : 0 };
  for (const name of ['first', 'usual', 'signedOut', 'full'] as const) {
    state = states[name];
    await showGlance(icon);
    await take(`glance-${name}`);
    hideGlance();
    await sleep(SETTLE_MS); // a window that loses the focus late would close the next glance
  }
  await showGlance(icon);
  await page?.run(`for (const group of document.querySelectorAll('details:not([open])')) group.open = true`);
  for (const [part, top] of [
    ['middle', 600],
    ['controls', 1200],
    ['end', 9999],
  ] as const) {
    await page?.run(`document.querySelector('main').scrollTop = ${top}`);
    await take(`glance-full-${part}`);
  }
  hideGlance();

  const whenOpen = async () => {
    const before = page;
    for (const end = Date.now() + OPEN_LIMIT_MS; page === before && Date.now() < end; ) await sleep(50);
  };
  state = states.first;
  showDetails();
  await whenOpen();
  await take('details-first');
  for (const name of ['usual', 'full'] as const) {
    state = states[name];
    await sleep(REFRESH_MS);
    await take(`details-${name}`);
  }
  await page?.run(`document.querySelector('[aria-label^="Stop the recording"]').click()`);
  await take('details-full-stop');
  await page?.run(`document.querySelector('#cards').scrollTop = 9999`);
  await take('details-full-end');

  showDirectPort();
  await whenOpen();
  await desktop.input('type', '27017');
  await desktop.input('key', 'Return');
  await take('port-refused');
  await windows.disconnect();
  await desktop.stop();
}
