/*
 * Drives the agent's windows in a real browser on a test display, with mouse and keyboard input
 * from `desktop` and a small local web server as the foreign site. Most tests share `windows`,
 * which is connected once before them; tests that need their own browser profile, resolution or
 * shutdown create another set with `createWindows`. `asked` collects the server's requests over
 * the whole run, and the first test relies on it being empty at its start. Some tests cast a
 * window to reach its `page` or `frame`, which `ShellWindow` does not offer.
 */
import { cpSync, existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import type { Server } from 'node:http';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import x11 from 'x11';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import { processesOf } from '../../household/harness.js';
import { createDialogs } from '../../src/shell/linux/dialogs.js';
import type { Page } from '../../src/shell/linux/page.js';
import { PAGE_ORIGIN, PAGES, readPageFile } from '../../src/shell/linux/pageFiles.js';
import type { LinuxWindows } from '../../src/shell/linux/windows.js';
import { createWindows } from '../../src/shell/linux/windows.js';
import type { ShellWindow } from '../../src/shell/types.js';
import { NoDisplayError } from '../../src/shell/types.js';
import { GNOME, useGnome } from './gnome.js';

const home = process.env.HOME ?? '';
const pages = join(home, 'ui');
const WAIT = { timeout: 40_000, interval: 200 }; // a browser is slow on a busy machine

let desktop: Desktop;
let windows: LinuxWindows;
let web: Server;
let site: string;
const asked: string[] = []; // the requests that pages sent to the web server

const PAGE = `<!doctype html><meta charset="utf-8"><title>Ours</title><input id="field"><script type="module" src="page.js"></script>`;
/**
 * Runs inside the window and sends its findings back through the bridge. `failure` turns a thrown
 * error or a rejection into its message and yields `reached` on success, so a network call that
 * got through would be visible in the facts.
 */
const PAGE_SCRIPT = `
const { trevik, field } = window;
const failure = (work) => Promise.resolve().then(work).then(() => 'reached', (error) => error.message);
const image = (src) => new Promise((resolve) => {
  const probe = new Image();
  probe.onload = () => resolve('loaded');
  probe.onerror = () => resolve('refused');
  probe.src = src;
});
trevik.onShown(() => trevik.report('shown'));
field.oninput = () => trevik.report('typed', field.value);
trevik.getSite().then(async (site) => trevik.report('facts', {
  ways: Object.getOwnPropertyNames(window).filter((name) => /trevik/i.test(name)),
  bridge: Object.keys(trevik),
  echo: await trevik.echo('<b>', 2, null),
  failed: await failure(() => trevik.fail()),
  network: await failure(() => fetch(site)),
  image: await image(site + '/poster.png'),
  time: new Date(2026, 0, 1, 23, 9).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' }),
}));
`;

beforeAll(async () => {
  desktop = await startDesktop(['display']);
  // Has to happen before `createWindows` and `connect`, which find the display through these
  // variables.
  Object.assign(process.env, desktop.env);
  web = createServer((request, response) => {
    asked.push(request.url ?? '');
    // Leaves the request open for good, as a server that hangs would.
    if (request.url === '/silent') return;
    response.setHeader('content-type', 'text/html');
    // The page puts the type of `window.trevik` into a request path, so without a bridge the
    // server is asked for `/found-undefined`.
    response.end(`<title>Theirs</title><script>fetch('/found-' + typeof window.trevik)</script>`);
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => web.listen(0, '127.0.0.1', resolve));
  site = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;
  cpSync(PAGES, pages, { recursive: true });
  writeFileSync(join(pages, 'page.html'), PAGE);
  writeFileSync(join(pages, 'page.js'), PAGE_SCRIPT);
  // Lies beside the folder of the pages, as a real target for the paths that try to leave that
  // folder.
  writeFileSync(join(home, 'outside.js'), '');
  windows = createWindows(join(home, 'browser'), pages);
  expect(windows.connect(false)).toBe(true);
});
afterAll(async () => {
  await windows.disconnect();
  web.close();
  await desktop.stop();
});

test('the agent’s own page can call its channels but not the network, and a web page gets no bridge', async () => {
  const reports: unknown[][] = [];
  // Waits for the first report with this name and returns the argument that followed the name.
  const reported = (what: string) =>
    vi.waitFor(() => {
      const found = reports.find(([name]) => name === what);
      expect(found).toBeDefined();
      return found?.[1];
    }, WAIT);
  // The kinds differ in direction: `invoke` calls a handler and gets its answer, `send` reaches a
  // listener without an answer, and `listen` receives what `window.send` sends to the page.
  windows.setBridge([
    { name: 'getSite', channel: 'test:site', kind: 'invoke' },
    { name: 'echo', channel: 'test:echo', kind: 'invoke' },
    { name: 'fail', channel: 'test:fail', kind: 'invoke' },
    { name: 'report', channel: 'test:report', kind: 'send' },
    { name: 'onShown', channel: 'test:shown', kind: 'listen' },
  ]);
  windows.handle('test:site', () => site);
  windows.handle('test:echo', async (...args) => args);
  windows.handle('test:fail', () => {
    throw new Error('the snapshot could not be built');
  });
  windows.listen('test:report', (...args) => reports.push(args));

  // The agent runs on a German desktop.
  vi.spyOn(Intl.DateTimeFormat.prototype, 'resolvedOptions').mockReturnValueOnce({
    ...new Intl.DateTimeFormat().resolvedOptions(),
    locale: 'de-DE',
  });
  const window = await windows.open({
    title: 'Ours',
    width: 340,
    height: 320,
    popover: true,
    position: { x: 700, y: 300 },
    content: { page: 'page.html' },
  });
  // `ways` shows that the bridge is the only global with that name. `echo` shows that arguments
  // and results keep their types, null included. `time` is 23:09 and not 11:09 PM because the page
  // follows the agent's German locale.
  expect(await reported('facts')).toEqual({
    ways: ['trevik'],
    bridge: ['platform', 'getSite', 'echo', 'fail', 'report', 'onShown'],
    echo: ['<b>', 2, null],
    failed: 'the snapshot could not be built',
    network: 'Failed to fetch',
    image: 'refused',
    time: '23:09',
  });
  // Neither the `fetch` nor the image reached the server; they were stopped before a request went
  // out.
  expect(asked).toEqual([]);
  window.send('test:shown');
  await reported('shown');

  await windows.writeClipboard('“Copy” & paste');
  // The window was opened at (700, 300), so this is 10 pixels right and 15 down from its corner,
  // inside the text field. The click gives the field the focus that the paste needs.
  await click(window, 710, 315);
  await desktop.input('key', 'ctrl+v');
  await vi.waitFor(() => expect(reports.at(-1)).toEqual(['typed', '“Copy” & paste']), WAIT);

  const blurred = vi.fn();
  window.onBlur(blurred);
  const theirs = await windows.open({
    title: 'Sign in',
    width: 480,
    height: 600,
    resizable: false,
    content: { url: `${site}/signin` },
  });
  // Proves that the foreign page ran its script and found no bridge.
  await vi.waitFor(() => expect(asked).toContain('/found-undefined'), WAIT);
  // The sign-in window takes the focus, which the popover must report.
  await vi.waitFor(() => expect(blurred).toHaveBeenCalled(), WAIT);

  await window.show();
  // Forgets the blur caused by the sign-in window, so that the check below covers only the hiding
  // and showing.
  blurred.mockClear();
  await window.hide();
  await window.show({ x: 300, y: 200, width: 340, height: 320 });
  await click(window, 310, 215);
  // `End` moves the caret behind the pasted text, because the click may have put it anywhere in
  // the field.
  await desktop.input('key', 'End', 'type', '!');
  await vi.waitFor(() => expect(reports.at(-1)).toEqual(['typed', '“Copy” & paste!']), WAIT);
  expect(blurred).not.toHaveBeenCalled(); // the window had the focus again at once

  const closed = vi.fn();
  theirs.onClosed(closed);
  // The calls overlap on purpose. They must take effect in their order, so the last `hide`
  // decides.
  await Promise.all([window.hide(), window.show(), window.hide()]); // the user clicks quickly
  expect(window.isVisible()).toBe(false);
  // The popover covered x 300 to 640 and y 200 to 520, so this point was inside it. The click has
  // to reach `theirs`, which Alt+F4 then closes.
  await click(theirs, 500, 400); // where the hidden window was
  await desktop.input('key', 'alt+F4');
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce(), WAIT);
  // Closing a window that the user has already closed must not fail.
  await theirs.close();
  await window.close();
});

/**
 * Shows the window first, then clicks. The coordinates are those of the screen, so the caller has
 * to know where the window is.
 */
async function click(window: ShellWindow, x: number, y: number) {
  await window.show();
  await desktop.input('mousemove', String(x), String(y), 'click', '1');
}

test('opens further windows while the server of a web page does not answer', async () => {
  const size = { width: 480, height: 600 };
  // `open` must resolve without waiting for the page, and the next `open` must not queue behind
  // it.
  const theirs = await windows.open({ title: 'Silent', ...size, content: { url: `${site}/silent` } });
  const ours = await windows.open({ title: 'Beside it', ...size, content: { page: 'page.html' } });
  expect([theirs.isVisible(), ours.isVisible()]).toEqual([true, true]);
  await Promise.all([theirs.close(), ours.close()]);
});

test('a window that a sign-in page opens loads its page and is large enough for it', async () => {
  const window = await windows.open({ title: 'Sign in', width: 300, height: 200, content: { url: site } });
  const { page } = window as unknown as { page: Page };
  // `account` becomes a global of the page, so that the later `run` calls can use it. `void` keeps
  // the new window object from being the result.
  await page.run(`void (account = open('/account', 'account', 'width=500,height=400'))`);
  await vi.waitFor(async () => {
    expect(asked).toContain('/account');
    // The page asked for a width of 500 and must get more than that.
    expect(await page.run('account.innerWidth')).toBeGreaterThan(500);
  }, WAIT);
  await page.run('account.close()');
  await window.close();
});

test('leaves no browser running when the agent quits while a window is opening', async () => {
  const profile = join(home, 'leaving');
  const own = createWindows(profile, pages);
  own.connect(false);
  // Disconnecting may make this `open` fail. The empty handler keeps that from becoming an
  // unhandled rejection.
  const opening = own
    .open({ title: 'Late', width: 300, height: 200, content: { url: site } })
    .catch(() => {});
  // An `--app=` argument on a process of this profile shows that the browser has been started.
  const isAsked = () => expect(processesOf(profile).join()).toContain('--app=');
  // Polls every 10 ms instead of 200, so that `disconnect` comes as early as possible in the
  // opening. If the window opens first, the test goes on as well.
  await Promise.race([opening, vi.waitFor(isAsked, { ...WAIT, interval: 10 })]);
  await own.disconnect();
  await vi.waitFor(() => expect(processesOf(profile)).toEqual([]), WAIT);
});

/** Sets the resolution of the display, from which browsers that start later choose the scale of their pages. */
async function setResolution(dpi: number): Promise<void> {
  const [replace, resourceManager, string] = [0, 23, 31] as const;
  const { client, screen } = await promisify(x11.createClient)();
  const data = [...Buffer.from(`Xft.dpi: ${dpi}\n`)];
  // This request has no reply of its own. The one after it has, and a display handles the requests
  // of a client in order.
  client.ChangeProperty(replace, screen[0].root, resourceManager, string, 8, data);
  await promisify(client.GetGeometry).call(client, screen[0].root); // waits until the display has done it
  client.terminate();
}

test('a window has room for its page, and moves at once, on a screen with a high resolution', async () => {
  await setResolution(168);
  const own = createWindows(join(home, 'sharp'), pages);
  own.connect(false);
  const size = { width: 300, height: 200 };
  const options = { title: 'Sharp', resizable: false, content: { page: 'page.html' } };
  const window = await own.open({ ...options, ...size });
  // The open browser keeps the scale it started with, while browsers that later tests start get
  // the usual one again.
  await setResolution(96);
  const place = () => desktop.input('search', '--name', '^Ours$', 'getwindowgeometry');
  // 168 dpi is 1.75 times the usual 96, so a page of 300 by 200 needs 525 by 350 pixels of the
  // screen.
  await vi.waitFor(async () => expect(await place()).toContain('525x350'), WAIT);
  const began = Date.now();
  // These coordinates do not stay whole when scaled: 101 × 1.75 is 176.75, and 101 / 1.75 is about
  // 57.7. A wait for an exact match could therefore run into its time limit.
  await window.show({ x: 101, y: 53, ...size });
  expect(Date.now() - began).toBeLessThan(1000); // after a second it would give up
  // At this scale 660 would need 1155 pixels, more than the screen is high, so the window has to
  // become smaller than requested.
  const tall = await own.open({ ...options, width: 300, height: 660 });
  const { page } = tall as unknown as { page: Page };
  expect(await page.run('innerHeight < screen.availHeight')).toBe(true);
  await own.disconnect();
});

test('a window that is mostly outside the screen and on another workspace returns to the user when it is shown again', async () => {
  const size = { width: 300, height: 200 };
  const window = await windows.open({ title: 'Lost', ...size, content: { page: 'page.html' } });
  // Only 80 of the 300 pixels of its width remain on the screen.
  await window.show({ x: 1200, y: 100, ...size }); // the screen has 1280 pixels
  const find = ['search', '--name', '^Ours$'];
  // Workspaces count from 0, so this moves the window to the second one.
  await desktop.input(...find, 'set_desktop_for_window', '1');
  await window.show();
  const place = () => desktop.input(...find, 'getwindowgeometry', '--shell', 'get_desktop_for_window');
  // Centred, the window starts at (1280 - 300) / 2 = 490; the pattern accepts 490 to 499. The
  // final 0 is the first workspace. The `s` flag lets `.*` run across the lines between them.
  await vi.waitFor(async () => expect(await place()).toMatch(/^X=49\d$.*^0$/ms), WAIT);
  await window.close();
});

test('opens windows without a question of the browser when the home folder was copied from another computer', async () => {
  const copy = join(home, 'copied-browser');
  mkdirSync(copy);
  // Chromium locks a profile with a symbolic link that names the host and the process. A lock of
  // another host makes it ask the user whether to go on, in a window that would hold up the
  // opening.
  symlinkSync('old-computer-4242', join(copy, 'SingletonLock'));
  const onCopy = createWindows(copy, pages);
  onCopy.connect(false);
  onTestFinished(() => onCopy.disconnect());
  let isOpen = false;
  // Starts the search again after each failure until `isOpen` is set; without that flag it would
  // go on after the test.
  const findQuestion = (): Promise<string> =>
    desktop
      .input('search', '--sync', '--onlyvisible', '--name', '^Chromium$')
      .catch(() => (isOpen ? '' : findQuestion())); // the search fails when a window closes during it
  const opening = onCopy.open({ title: 'Copied', width: 300, height: 200, content: { url: site } });
  // Whichever comes first decides: the question's window or the opened one.
  expect(await Promise.race([findQuestion(), opening.then(() => 'opened')])).toBe('opened');
  isOpen = true;
});

test('opens windows when the drive of the temporary files is full', async () => {
  const before = process.env.TMPDIR;
  process.env.TMPDIR = join(home, 'missing'); // no file can be created there either
  const onFullDrive = createWindows(join(home, 'full-browser'), pages);
  onFullDrive.connect(false);
  const window = await onFullDrive.open({ title: 'Full', width: 300, height: 200, content: { url: site } });
  process.env.TMPDIR = before;
  expect(window.isVisible()).toBe(true);
  await onFullDrive.disconnect();
});

test('serves only files from the folder of the pages', async () => {
  const read = async (path: string) => (await readPageFile(pages, `${PAGE_ORIGIN}${path}`, undefined)).status;
  expect(await read('/page.js')).toBe(200);
  // `%2f` is an encoded slash and `%2e` an encoded dot, so both middle paths mean `../outside.js`.
  // That file exists, and a reader that left the folder would answer 200. The last path names the
  // folder itself, which is not a file.
  for (const path of ['/missing.js', '/..%2foutside.js', '/%2e%2e/outside.js', '/'])
    expect(await read(path)).toBe(404);
});

test('a message box returns the chosen button, or the cancel button when it is closed', async () => {
  const dialogs = createDialogs('KORVA', windows);
  // Opens the message box, presses the keys until there is an answer, and returns the index of the
  // button.
  const ask = async (...keys: string[]) => {
    let answer: number | undefined;
    const asking = dialogs
      .showMessage({
        type: 'warning',
        message: 'Sign out of KORVA on this computer?',
        detail: 'Nothing will record until you sign back in.',
        buttons: ['Sign Out', 'Cancel'],
        defaultId: 1,
        cancelId: 1,
      })
      .then((id) => {
        answer = id;
      });
    await vi.waitFor(async () => {
      // The answer may have arrived between two attempts, and then there is no window left to
      // search for.
      if (answer !== undefined) return;
      // Do not press keys before the page is loaded: that would stop it from loading.
      const place = await desktop.input('search', '--name', '^KORVA$', 'getwindowgeometry');
      // Accepts heights from 100 to 199. Until the window has that size, the failed check makes
      // `waitFor` try again without pressing a key.
      expect(place).toMatch(/ 440x1\d\d\n/); // as high as its text
      await desktop.input('key', ...keys);
      await Promise.race([asking, delay(3000)]); // if the window has the focus, pressing the keys twice would choose another button
      expect(answer).toBeDefined();
    }, WAIT);
    await asking;
    return answer;
  };
  expect(await ask('Escape')).toBe(1);
  // The focus starts on the default button, Cancel, at index 1. Shift+Tab moves it back to Sign
  // Out at index 0, and Return presses that.
  expect(await ask('shift+Tab', 'Return')).toBe(0);
});

test('a message box with a long text fits on the screen', async () => {
  const dialogs = createDialogs('KORVA', windows);
  const detail = Array.from({ length: 100 }, (_, n) => `Film ${n}.txt`).join('\n');
  const asking = dialogs.showMessage({
    type: 'info',
    title: 'Long',
    message: 'Ignored',
    detail,
    buttons: ['OK'],
  });
  await vi.waitFor(async () => {
    const place = await desktop.input('search', '--name', '^Long$', 'getwindowgeometry', '--shell');
    // With `--shell` the values come as lines such as `Y=20`. A missing line gives NaN, which
    // fails both comparisons and leads to another attempt.
    const [top, height] = ['Y', 'HEIGHT'].map((name) =>
      Number(place.match(new RegExp(`^${name}=(\\d+)`, 'm'))?.[1]),
    );
    // The lower bound proves that the window grew with its 100 lines, and the next check that its
    // bottom edge stays on the screen, which is 800 pixels high.
    expect(height).toBeGreaterThan(600);
    expect(Number(top) + Number(height)).toBeLessThanOrEqual(800);
  }, WAIT);
  await desktop.input('key', 'Return');
  expect(await asking).toBe(0);
});

test('closes a window when the process of its page has ended', async () => {
  const closed = vi.fn();
  const window = await windows.open({ title: 'Crash', width: 300, height: 200, content: { url: site } });
  window.onClosed(closed);
  const { page } = window as unknown as { page: Page };
  // Not awaited, since a crashed page may never answer. The handler absorbs the error if the
  // command is rejected.
  page.send('Page.crash').catch(() => {});
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce(), WAIT);
  // The search fails when it finds nothing, so its rejection is the proof that the window is gone.
  // It looks for the title of the web page, not for the one given to `open`.
  const search = () => desktop.input('search', '--onlyvisible', '--name', 'Theirs');
  await vi.waitFor(() => expect(search()).rejects.toThrow(), WAIT);
});

test('reports the windows of a killed browser as closed, and starts a new browser for the next window', async () => {
  const closed = vi.fn();
  const first = await windows.open({ title: 'First', width: 300, height: 200, content: { url: site } });
  first.onClosed(closed);
  const ours = ['--class', 'trevik-agent']; // the window class that the app menu entry names
  const pid = Number(await desktop.input('search', '--onlyvisible', ...ours, 'getwindowpid'));
  // SIGKILL gives the browser no chance to announce its end, so `windows` has to notice the loss
  // by itself.
  process.kill(pid, 'SIGKILL');
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce(), WAIT);
  // Showing a window of the dead browser must neither throw nor make it count as visible.
  await first.show();
  expect(first.isVisible()).toBe(false);
  const warned = vi.spyOn(console, 'warn');
  const second = await windows.open({ title: 'Second', width: 300, height: 200, content: { url: site } });
  expect(second.isVisible()).toBe(true);
  expect(warned).not.toHaveBeenCalled(); // a warning says that the window keeps its plain shape
  await second.close();
  const display = process.env.DISPLAY;
  // The display is looked up again for each window, so `open` must fail with this error although
  // earlier windows could be opened.
  delete process.env.DISPLAY;
  await expect(windows.open({ title: '', width: 1, height: 1, content: { url: site } })).rejects.toThrow(
    NoDisplayError,
  );
  // Later tests open windows on the same display.
  process.env.DISPLAY = display;
});

test('hides a popover on Xfce without a change to its taskbar, which would keep an entry each time', async () => {
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'XFCE');
  onTestFinished(() => void vi.unstubAllEnvs());
  const content = { page: 'page.html' };
  const window = await windows.open({ title: 'Ours', width: 300, height: 200, popover: true, content });
  // A second connection to the display, which only observes what `hide` sends.
  const { client, screen } = await promisify(x11.createClient)();
  onTestFinished(() => client.terminate());
  const seen = vi.fn();
  client.on('event', seen);
  client.ChangeWindowAttributes(screen[0].root, { eventMask: 0x80000 }); // what happens to the windows on the screen
  await window.hide();
  const messages = seen.mock.calls.filter(([{ name }]) => name === 'ClientMessage');
  const changes = new Set(messages.map(([{ data }]) => data[0]));
  // Comparing the whole set also fails when no message was seen at all.
  expect(changes).toEqual(new Set([3])); // only "minimize": 0 and 1 would change its states
  await window.close();
});

test.runIf(existsSync(GNOME))('shows a hidden popover and a minimized window again on GNOME', async () => {
  await useGnome();
  const size = { width: 340, height: 320 };
  const window = await windows.open({
    title: 'Ours',
    ...size,
    popover: true,
    content: { page: 'page.html' },
  });
  // Judges by the state that the browser reports to the page itself, not by `isVisible()`.
  const becomes = (shown: ShellWindow, state: string) => {
    const { page } = shown as unknown as { page: Page };
    return vi.waitFor(async () => expect(await page.run('document.visibilityState')).toBe(state), WAIT);
  };
  // The second round hides a window that has already been hidden and shown once.
  for (let i = 0; i < 2; i++) {
    await window.hide();
    await becomes(window, 'hidden');
    await window.show({ x: 300, y: 200, ...size });
    await becomes(window, 'visible');
  }

  const other = await windows.open({ title: 'Second', ...size, content: { page: 'page.html' } });
  const { frame } = other as unknown as { frame: number };
  await desktop.input('windowminimize', String(frame));
  await becomes(other, 'hidden');
  // The loop left the window at (300, 200), so this point is inside it.
  await click(window, 310, 215); // GNOME then keeps programs from taking the focus
  await other.show();
  await becomes(other, 'visible');
  await window.close();
  await other.close();
});
