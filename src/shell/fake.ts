/** A desktop in memory, for tests. They can look at what the agent has shown, and act as the user. */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SharedCookies } from './cookies.js';
import type {
  BridgeMember,
  DesktopNotification,
  KeyringState,
  MenuItem,
  PageWatcher,
  PowerEvent,
  Shell,
  ShellWindow,
  WalkOptions,
  WindowOptions,
} from './types.js';

/**
 * The agent gets this same object from `windows.open`, and tests find it in `openWindows` until it
 * closes.
 */
export interface FakeWindow extends ShellWindow {
  options: WindowOptions;
  /** The channels of the messages that were sent to the page. */
  received: string[];
  /** Closes the window as the user does. */
  closeByUser(): void;
}

/** A hidden page of a TV network. Tests call its watcher. */
export interface FakeHiddenPage {
  url: string;
  watcher: PageWatcher;
}

/**
 * What a test sees of an open walk. The handle that `openWalk` returns writes to this object, and
 * both share one `close`, so a test can end the walk just as the agent does.
 */
export interface FakeWalk {
  options: WalkOptions;
  /** The page in the bar. `url` is the address of the page below it. */
  bar: string;
  url: string;
  focused: number;
  close(): Promise<void>;
}

/**
 * The services read these fields again at each call, so a test may change one at any time, for
 * example set `notificationsSupported` to false halfway through.
 */
export interface FakeShell extends Shell {
  secrets: Map<string, string>;
  notificationsShown: DesktopNotification[];
  notificationsSupported: boolean;
  openWindows: FakeWindow[];
  /** The user's answers to the next dialogs: the index of a button, or a folder. */
  dialogAnswers: (number | string | null)[];
  messages: string[];
  opened: string[];
  clipboardText: string;
  trayLook: { tooltip: string; menu: () => MenuItem[] };
  /**
   * Counts the calls of `quit`, including those that a listener held back.
   */
  quitRequests: number;
  /**
   * Stays null until a quit goes through or `exit` is called. The test process itself keeps
   * running.
   */
  exitCode: number | null;
  preventingSleep: boolean;
  /**
   * Closing a page replaces this array, so read it from the shell again instead of keeping a
   * reference.
   */
  hiddenPages: FakeHiddenPage[];
  walk: FakeWalk | null;
  /** Called in place of clearing the provider browser. */
  clearProvider: () => Promise<void>;
  emitPower(event: PowerEvent): void;
  secondLaunch(): void;
  clickTray(): void;
  /** Lets the keyring ask for its password, or answers that dialog as the user does. */
  setKeyring(state: KeyringState): void;
  /**
   * Returns what the handler returns, perhaps a promise, or undefined when nothing is registered
   * for the channel.
   */
  callChannel(channel: string, ...args: unknown[]): unknown;
}

/**
 * The default folder is made anew for each call, so shells don't share data unless a test passes
 * the same folder to both.
 */
export function createFakeShell(userDataDir = mkdtempSync(join(tmpdir(), 'shell-'))): FakeShell {
  const power = new Map<PowerEvent, (() => void)[]>();
  const channels = new Map<string, (...args: unknown[]) => unknown>();
  const keyringOpened: (() => void)[] = [];
  const keyringLocked: (() => void)[] = [];
  let keyringState: KeyringState = 'open';
  const secondLaunchListeners: (() => void)[] = [];
  const trayClicks: ((at: null) => void)[] = [];
  const beforeQuit: ((quit: { hold(): void }) => void)[] = [];
  const willQuit: (() => number | undefined)[] = [];
  // Tests that fill or read `secrets` directly need this key: service `a` and account `b` give
  // `a/b`.
  const entry = (service: string, account: string) => `${service}/${account}`;

  const fake: FakeShell = {
    secrets: new Map(),
    notificationsShown: [],
    notificationsSupported: true,
    openWindows: [],
    dialogAnswers: [],
    messages: [],
    opened: [],
    clipboardText: '',
    trayLook: { tooltip: '', menu: () => [] },
    quitRequests: 0,
    exitCode: null,
    preventingSleep: false,
    hiddenPages: [],
    walk: null,
    clearProvider: async () => {},
    emitPower: (event) => power.get(event)?.forEach((listener) => void listener()),
    secondLaunch: () => secondLaunchListeners.forEach((listener) => void listener()),
    clickTray: () => trayClicks.forEach((listener) => void listener(null)),
    // The state is stored first, so a listener that reads it sees the new one. Each state other
    // than `open` counts as locked, and the listeners run even if the state was the same before.
    setKeyring(state) {
      keyringState = state;
      for (const listener of state === 'open' ? keyringOpened : keyringLocked) listener();
    },
    callChannel: (channel, ...args) => channels.get(channel)?.(...args),

    lifecycle: {
      userDataDir,
      logDir: join(userDataDir, 'logs'),
      appName: 'KORVA',
      whenReady: async () => ({ missing: [] }),
      requestSingleInstance: async () => true,
      onSecondLaunch: (listener) => void secondLaunchListeners.push(listener),
      onBeforeQuit: (listener) => void beforeQuit.push(listener),
      onWillQuit: (listener) => void willQuit.push(listener),
      // Each call starts unheld and asks all listeners, even after one has called `hold`. A held
      // quit leaves `exitCode` as it was; the agent has to call `quit` again.
      quit() {
        fake.quitRequests += 1;
        let held = false;
        for (const listener of beforeQuit)
          listener({
            hold: () => {
              held = true;
            },
          });
        // `map` runs all listeners before `find` picks the first code that is not undefined.
        // Answers of undefined, 3 and 5 give 3; no answers give 0.
        if (!held)
          fake.exitCode = willQuit.map((listener) => listener()).find((code) => code !== undefined) ?? 0;
      },
      exit: (code) => {
        fake.exitCode = code;
      },
      relaunchAfterExit: () => true,
    },
    power: {
      // Builds a new array instead of pushing, so a listener that is added while an event is being
      // emitted first hears the next one.
      on: (event, listener) => void power.set(event, [...(power.get(event) ?? []), listener]),
      preventSleep() {
        fake.preventingSleep = true;
        return () => {
          fake.preventingSleep = false;
        };
      },
    },
    tray: {
      isPresent: () => true,
      create: ({ tooltip }) => {
        fake.trayLook.tooltip = tooltip;
      },
      setIcon() {},
      setTooltip: (text) => {
        fake.trayLook.tooltip = text;
      },
      setMenu: (build) => {
        fake.trayLook.menu = build;
      },
      onMenuOpen() {},
      onClick: (listener) => void trayClicks.push(listener),
    },
    windows: {
      async open(options) {
        // The callback uses `window` before its declaration is complete, which works because it
        // runs only when the window closes.
        const window = fakeWindow(options, () => {
          fake.openWindows = fake.openWindows.filter((other) => other !== window);
        });
        fake.openWindows.push(window);
        return window;
      },
      // Handlers and listeners share one map, so a later registration for the same channel
      // replaces the earlier one, whichever kind it was.
      handle: (channel, handler) => void channels.set(channel, handler),
      listen: (channel, listener) => void channels.set(channel, listener),
      setBridge(_members: BridgeMember[]) {},
    },
    dialogs: {
      // Takes one answer from the queue, even if it has the wrong type. With the answers `[1]`,
      // the first dialog returns 1 and the second returns its `cancelId`, or 0 without one.
      async showMessage(box) {
        fake.messages.push(`${box.message}: ${box.detail ?? ''}`);
        const answer = fake.dialogAnswers.shift();
        return typeof answer === 'number' ? answer : (box.cancelId ?? 0);
      },
      // Uses the same queue as `showMessage`, so a test must list the answers in the order in
      // which the dialogs appear.
      async pickFolder() {
        const answer = fake.dialogAnswers.shift();
        return typeof answer === 'string' ? answer : null;
      },
    },
    notifications: {
      isSupported: () => fake.notificationsSupported,
      show: (notification) => void fake.notificationsShown.push(notification),
    },
    keychain: {
      // Goes through `setKeyring`, so the listeners have been called before the promise resolves.
      unlock: async () => fake.setKeyring('open'),
      // A getter, because a plain property would keep the state from the time when the shell was
      // created.
      get state() {
        return keyringState;
      },
      async get(service, account) {
        if (keyringState !== 'open') throw new Error('the keyring is locked');
        return fake.secrets.get(entry(service, account)) ?? null;
      },
      set: async (service, account, secret) => void fake.secrets.set(entry(service, account), secret),
      delete: async (service, account) => void fake.secrets.delete(entry(service, account)),
      onOpened: (listener) => void keyringOpened.push(listener),
      onLocked: (listener) => void keyringLocked.push(listener),
    },
    providerBrowser: {
      cookies: new SharedCookies(),
      async openHidden(url, watcher) {
        // Nothing is loaded. The page is later removed by identity, so two pages with the same
        // address stay separate.
        const page = { url, watcher };
        fake.hiddenPages.push(page);
        return {
          close() {
            fake.hiddenPages = fake.hiddenPages.filter((other) => other !== page);
          },
        };
      },
      async openWalk(options) {
        const closed: (() => void)[] = [];
        const walk: FakeWalk = {
          options,
          bar: '',
          url: '',
          focused: 0,
          // `walk` is null before the listeners run. `splice(0)` empties the list first, so a
          // second close, even from within a listener, calls none of them again.
          async close() {
            fake.walk = null;
            for (const listener of closed.splice(0)) listener();
          },
        };
        fake.walk = walk;
        return {
          async setBar(html) {
            walk.bar = html;
          },
          load(url) {
            walk.url = url;
          },
          async focus() {
            walk.focused += 1;
          },
          close: walk.close,
          onClosed: (listener) => void closed.push(listener),
        };
      },
      async syncCookies() {},
      // Looks the function up at each call, so that a test can replace `clearProvider` later.
      clear: () => fake.clearProvider(),
    },
    clipboard: {
      writeText: async (text) => {
        fake.clipboardText = text;
      },
    },
    opener: {
      // `push` returns the new length, which is at least 1, so opening succeeds each time.
      openExternal: async (url) => fake.opened.push(url) > 0,
      openPath: async (path) => fake.opened.push(path) > 0,
      revealFile: async (path) => fake.opened.push(path) > 0,
    },
  };
  return fake;
}

function fakeWindow(options: WindowOptions, gone: () => void): FakeWindow {
  const closed: (() => void)[] = [];
  let visible = true;
  // By the time the listeners run, the window is invisible and gone from `openWindows`. Each
  // listener is called once, however often the window is closed.
  const close = () => {
    visible = false;
    gone();
    for (const listener of closed.splice(0)) listener();
  };
  return {
    options,
    received: [],
    closeByUser: close,
    async show() {
      visible = true;
    },
    async hide() {
      visible = false;
    },
    isVisible: () => visible,
    async focus() {},
    // A fixed screen, so that positions computed from it are the same on every computer.
    workArea: async () => ({ x: 0, y: 0, width: 1280, height: 800 }),
    async close() {
      close();
    },
    onClosed: (listener) => void closed.push(listener),
    onBlur() {},
    // Records only the channel name. It finds the list through `this`, so it must be called on the
    // window object.
    send(channel) {
      this.received.push(channel);
    },
  };
}
