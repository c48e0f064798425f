/**
 * Opens the agent's windows on a private display, in each of their states, and writes a picture of each:
 * `node --import tsx household/pictures.ts FOLDER`. Nothing of it reaches this computer's desktop.
 */
import { execFile, fork } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { showDetailsWindow } from '../src/services/desktop/details.js';
import { showDirectPortWindow } from '../src/services/desktop/directPort.js';
import { hideGlance, showGlance } from '../src/services/desktop/glance.js';
import { startAnsweringPages } from '../src/services/desktop/pageAnswers.js';
import { createFakeShell } from '../src/shell/fake.js';
import { setShell } from '../src/shell/index.js';
import type { Page } from '../src/shell/linux/page.js';
import { PAGE_ORIGIN, PAGES } from '../src/shell/linux/pageFiles.js';
import { createWindows } from '../src/shell/linux/windows.js';
import type { ShellWindow, WindowOptions } from '../src/shell/types.js';
import type { Screen } from './desktop/desktop.js';
import { startDesktop } from './desktop/desktop.js';
import type { PageState } from './desktop/pageStates.js';
import { buildPageStates } from './desktop/pageStates.js';

/**
 * A screen's position in this list is the second argument of the process that photographs it.
 */
const SCREENS: Screen[] = [
  { width: 1280, height: 800, taskbar: 0 },
  { width: 1366, height: 768, taskbar: 40 },
];
/** A window that has just been shown has drawn its state after this time. */
const SETTLE_MS = 1500;
/**
 * The details window stays open while its state changes, so this wait has to be long enough for it
 * to fetch and draw the new one.
 */
const REFRESH_MS = 5000;
const OPEN_LIMIT_MS = 15_000;

/**
 * A colour's position becomes the file name of its poster, from 0.png to 5.png.
 */
const POSTER_COLOURS = ['0xe07a5f', '0x81b29a', '0xf2cc8f', '0x8ecae6', '0xb5838d', '0x90be6d'];

const THIS_FILE = fileURLToPath(import.meta.url);

const [folder = 'pictures', screenIndex] = process.argv.slice(2);
/**
 * Without a second argument, `Number(undefined)` is NaN and no screen is found, so the process
 * goes on as the parent that starts one child for each screen.
 */
const screen = SCREENS[Number(screenIndex)];
if (screen) {
  await photograph(screen);
  process.exit(0); // the agent's modules may still have running timers
}
// Each screen has a process of its own, because a process knows only one display.
mkdirSync(folder, { recursive: true });
const home = mkdtempSync(join(tmpdir(), 'home-'));
const ends = SCREENS.map(async (_, index) => {
  // `homedir()` follows HOME, so each child keeps its pages, browser profile and data in a folder
  // of its own, and the children can run at the same time.
  const env = {
    ...process.env,
    HOME: join(home, String(index)),
    TREVIK_POSTER_HOST: new URL(PAGE_ORIGIN).host, // the posters lie beside the pages
  };
  // The code is null when a signal has ended the child, so that counts as a failure, too.
  const [code] = await once(fork(THIS_FILE, [folder, String(index)], { env }), 'exit');
  if (code !== 0) process.exitCode = 1;
});
// The homes may be deleted only after both children have ended, as they work in them until then.
await Promise.all(ends);
rmSync(home, { recursive: true, force: true, maxRetries: 5 });

async function photograph(screen: Screen): Promise<void> {
  const desktop = await startDesktop(['display'], screen);
  // The display's variables must be in this process's environment before the windows are created,
  // so that programs started from here inherit them.
  Object.assign(process.env, desktop.env);
  const pages = join(homedir(), 'pages');
  // The posters are painted into a copy, which leaves the source folder of the pages unchanged.
  cpSync(PAGES, pages, { recursive: true });
  await paintPosters(join(pages, 'posters'));
  const windows = createWindows(join(homedir(), 'browser'), pages);
  windows.connect(false);
  let page: Page | undefined; // of the newest window
  // Wraps the real `open` to remember the page of the newest window, through which the steps below
  // run scripts. The shell has to be set before a window is shown.
  const open = async (options: WindowOptions) => {
    const window = (await windows.open(options)) as ShellWindow & { page: Page };
    page = window.page;
    return window;
  };
  setShell({ ...createFakeShell(join(homedir(), 'data')), windows: { ...windows, open } });

  const states = await buildPageStates();
  // The handlers below read this variable at each call, so assigning another state is enough to
  // change what the pages receive.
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
  /** Scrolls through the whole page, and takes a picture of each part. */
  const takeParts = async (name: string) => {
    // Each step scrolls by the visible height less 40 pixels, so neighbouring pictures overlap.
    // With 700 of 1500 pixels visible, the parts start at 0, 660 and 800: the browser cuts 1320
    // down to 800, the end is reached and the loop stops after three pictures. The 1 pixel of
    // tolerance covers fractional scroll positions.
    for (let part = 1, isEnd = false; !isEnd; part += 1) {
      isEnd = Boolean(
        await page?.run(`(() => {
          const main = document.querySelector('main');
          main.scrollTop = ${part - 1} * (main.clientHeight - 40);
          return main.scrollTop + main.clientHeight >= main.scrollHeight - 1;
        })()`),
      );
      await take(`${name}-${part}`);
    }
  };

  await desktop.input('mousemove', '0', '0');
  // On the second screen the icon is at 1306, 728, the upper edge of the taskbar. Without a
  // taskbar it is at the top edge, at 1220, 0.
  const icon = { x: screen.width - 60, y: screen.taskbar ? screen.height - screen.taskbar : 0 };
  for (const name of ['first', 'usual', 'signedOut', 'locked', 'noSpace', 'full'] as const) {
    state = states[name];
    await showGlance(icon);
    await take(`glance-${name}`);
    hideGlance();
  }
  // The state is still `full` from the last round of the loop. The script then clicks only the
  // groups that are closed, as a click would close an open one.
  await showGlance(icon);
  await page?.run(
    `for (const group of document.querySelectorAll('details:not([open])')) group.firstChild.click()`,
  );
  await takeParts('glance-full-opened');
  hideGlance();

  // Call this directly after showing a window, with no `await` between: `open` sets `page` only
  // after an `await`, so `before` still holds the previous page. After the time limit it returns
  // without an error.
  const whenOpen = async () => {
    const before = page;
    for (const end = Date.now() + OPEN_LIMIT_MS; page === before && Date.now() < end; ) await sleep(50);
  };
  state = states.first;
  showDetailsWindow();
  await whenOpen();
  await take('details-first');
  // One window shows all these states in turn. `full` has to come last, because the click on the
  // stop button below needs its recording.
  for (const name of ['usual', 'noSpace', 'signedOut', 'locked', 'full'] as const) {
    state = states[name];
    await sleep(REFRESH_MS);
    await take(`details-${name}`);
  }
  await page?.run(`document.querySelector('[aria-label^="Stop the recording"]').click()`);
  await takeParts('details-full-stop');

  showDirectPortWindow();
  await whenOpen();
  // These are real key presses on the display, so they go to whichever window has the focus.
  await desktop.input('type', '27017');
  await desktop.input('key', 'Return');
  await take('port-refused');
  // The windows are disconnected while their display still runs.
  await windows.disconnect();
  await desktop.stop();
}

/**
 * `mkdirSync` is not recursive here, so the pages must have been copied before, and `dir` must not
 * exist yet.
 */
async function paintPosters(dir: string): Promise<void> {
  mkdirSync(dir);
  // `map` passes the index as `n`. Each call draws a single 200 by 300 frame, from the given
  // colour at the top left to a shared dark blue.
  const paint = (colour: string, n: number) =>
    promisify(execFile)('ffmpeg', [
      ...['-v', 'error', '-f', 'lavfi', '-i'],
      `gradients=s=200x300:n=2:c0=${colour}:c1=0x14213d:x0=0:y0=0:x1=160:y1=300`,
      ...['-frames:v', '1', join(dir, `${n}.png`)],
    ]);
  await Promise.all(POSTER_COLOURS.map(paint));
}
