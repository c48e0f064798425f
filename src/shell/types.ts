/** What the agent asks of the desktop it runs on. `linux/` is the real one, `fake.ts` keeps it in memory for tests. */

export interface Shell {
  readonly lifecycle: ShellLifecycle;
  readonly power: ShellPower;
  readonly tray: ShellTray;
  readonly windows: ShellWindows;
  readonly dialogs: ShellDialogs;
  readonly notifications: ShellNotifications;
  readonly keychain: ShellKeychain;
  readonly providerBrowser: ShellProviderBrowser;
  /** Rejects where there is no display. */
  readonly clipboard: { writeText(text: string): Promise<void> };
  /** Hands files, folders and web addresses to the desktop's own programs; false when nothing took them. */
  readonly opener: {
    openExternal(url: string): Promise<boolean>;
    openPath(path: string): Promise<boolean>;
    /** Shows the file selected in its folder. */
    revealFile(path: string): Promise<boolean>;
  };
}

export interface ShellLifecycle {
  /** The per-user data folder: small state files of the agent live here. */
  readonly userDataDir: string;
  readonly logDir: string;
  readonly appName: string;
  /** Connects to the desktop; resolves also where parts of it are missing, and then names them in `missing`. */
  whenReady(): Promise<{ missing: string[] }>;
  /**
   * False when another agent of this user already runs; that one is told through its `onSecondLaunch`, or starts anew
   * after its end when it is already quitting.
   */
  requestSingleInstance(): Promise<boolean>;
  onSecondLaunch(listener: () => void): void;
  /** Runs on every quit request; `hold()` keeps the process alive until `quit()` is called again. */
  onBeforeQuit(listener: (quit: { hold(): void }) => void): void;
  /** Runs last, after a quit that nobody held; the answer replaces the exit code. */
  onWillQuit(listener: () => number | undefined): void;
  quit(): void;
  /** Leaves at once, without the quit listeners. */
  exit(code: number): void;
  /** Starts a new instance once this process has ended. */
  relaunchAfterExit(): void;
}

export type PowerEvent = 'suspend' | 'resume' | 'lock' | 'unlock';

export interface ShellPower {
  /** `suspend` listeners run before the computer sleeps. */
  on(event: PowerEvent, listener: () => void): void;
  /** Keeps an idle computer from sleeping, never the user from putting it to sleep; the answer ends it. */
  preventSleep(reason: string): () => void;
}

/** Straight RGBA pixels, rows from the top. */
export interface Bitmap {
  width: number;
  height: number;
  data: Buffer;
}

export type MenuItem =
  | { type: 'separator' }
  | { type?: 'item'; label: string; enabled?: boolean; click?: () => void }
  | {
      type: 'checkbox' | 'radio';
      label: string;
      checked: boolean;
      enabled?: boolean;
      click?: (checked: boolean) => void;
    }
  | { type: 'submenu'; label: string; enabled?: boolean; items: MenuItem[] };

export interface ShellTray {
  /** Shows the icon; later calls of the setters change it. */
  create(look: { icon: Bitmap | string; tooltip: string }): void;
  setIcon(icon: Bitmap | string): void;
  setTooltip(text: string): void;
  /** The menu is built afresh each time the desktop is about to show it. */
  setMenu(build: () => MenuItem[]): void;
  /** A plain click, with its place on the screen where the desktop tells it. */
  onClick(listener: (at: { x: number; y: number } | null) => void): void;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  resizable?: boolean;
  /** No frame, above other windows, not in the task bar; for the popover. */
  popover?: boolean;
  position?: { x: number; y: number };
  /**
   * A page of our own, which gets the bridge: an HTML file below `assets/ui/`, and the one origin from which it may
   * load images. Or a web address, which gets nothing.
   */
  content: { page: string; imagesFrom?: string } | { url: string };
}

export interface ShellWindow {
  show(): Promise<void>;
  hide(): Promise<void>;
  isVisible(): boolean;
  focus(): Promise<void>;
  setSize(width: number, height: number): Promise<void>;
  close(): Promise<void>;
  onClosed(listener: () => void): void;
  /** The window lost the keyboard focus. */
  onBlur(listener: () => void): void;
  /** Sends a message to the page's listeners; only pages of our own hear it. */
  send(channel: string): void;
}

export interface ShellWindows {
  /** Rejects with `NoDisplayError` where there is no display, and when no browser can draw the window. */
  open(options: WindowOptions): Promise<ShellWindow>;
  /** Answers a page's call on a channel; a rejection fails the page's call. */
  handle(channel: string, handler: (...args: unknown[]) => unknown): void;
  /** Takes a page's one-way message. */
  listen(channel: string, listener: (...args: unknown[]) => void): void;
  /** Runs before pages load: the members of `window.trevik`, each bound to one channel. */
  setBridge(members: BridgeMember[]): void;
}

export interface BridgeMember {
  name: string;
  channel: string;
  /** `invoke` awaits an answer, `send` does not, `listen` registers a callback for messages to the page. */
  kind: 'invoke' | 'send' | 'listen';
}

/** There is no display to show a window on. */
export class NoDisplayError extends Error {
  constructor() {
    super('no display');
  }
}

export interface ShellDialogs {
  /** The index of the chosen button; `cancelId` when the box is closed or cannot be shown. */
  showMessage(box: {
    type: 'info' | 'error' | 'question' | 'warning';
    title?: string;
    message: string;
    detail?: string;
    buttons: string[];
    defaultId?: number;
    cancelId?: number;
  }): Promise<number>;
  /** The chosen folder, or null. */
  pickFolder(options: { title: string; startIn: string }): Promise<string | null>;
}

export interface DesktopNotification {
  title: string;
  /** Plain text; it reads exactly as given. */
  body: string;
  silent?: boolean;
  buttons?: string[];
  onClick?: () => void;
  onButton?: (index: number) => void;
}

export interface ShellNotifications {
  /** Known once the shell is ready. */
  isSupported(): boolean;
  /** Throws when the notification cannot be handed to the desktop. */
  show(notification: DesktopNotification): void;
}

/** Every call answers or fails within 5 s; secrets live in the desktop's keyring and nowhere else. */
export interface ShellKeychain {
  /** Null only when there is no such entry. */
  get(service: string, account: string): Promise<string | null>;
  /** When it fails, the secret still serves this run, and is kept should the keyring open later. */
  set(service: string, account: string, secret: string): Promise<void>;
  /** Deleting what is not there succeeds. */
  delete(service: string, account: string): Promise<void>;
  /** The keyring was locked when something was read, and has been opened since: it can be read now. */
  onOpened(listener: () => void): void;
}

/**
 * The browser for the pages of TV networks. It has a profile of its own, its pages reach nothing of the agent and may
 * use fullscreen, but no camera, notifications or the like. Both `open…` reject with `NoDisplayError` where there is no
 * display, and when no browser starts.
 */
export interface ShellProviderBrowser {
  /** Loads a page that nobody sees or hears, and that cannot open a window. */
  openHidden(url: string, watcher: PageWatcher): Promise<HiddenPage>;
  openWalk(options: WalkOptions): Promise<WalkWindow>;
  /** For requests made without the browser. Whoever holds them across a `clear` can send none of them any more. */
  readonly cookies: SessionCookies;
  /** Brings `cookies` up to date with what the pages have set; cheap when no browser runs. */
  syncCookies(): Promise<void>;
  /** Ends the browser and deletes its profile and all cookies. Rejects when something of them is left. */
  clear(): Promise<void>;
}

export interface SessionCookies {
  /** The value of the `Cookie` header for a request; empty when it gets none. */
  headerFor(url: string): string;
  /** Takes the `Set-Cookie` headers of an answer. */
  keep(url: string, lines: string[]): void;
}

/** Hears what a page does, its frames and workers included. */
export interface PageWatcher {
  onRequest?(request: WatchedRequest): void;
  onResponse?(response: WatchedResponse): void;
  /** The page's own document did not load. `code` is the browser's number of the network error. */
  onLoadFailed?(failure: { url: string; code: number; description: string }): void;
  /** The page has gone without being closed here: its browser ended. */
  onGone?(): void;
}

export interface WatchedRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
}

export interface WatchedResponse {
  url: string;
  status: number;
  headers: Record<string, string>;
  /** It answers the request for the page's own document. A redirect does, too. */
  isMainFrame: boolean;
}

export interface HiddenPage {
  /** Calling it twice is harmless; the watcher hears nothing more. */
  close(): void;
}

/** A window with a bar of ours on top and a network's page below it. */
export interface WalkOptions {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  barHeight: number;
  /** Links of the bar that begin with this address are told to `onBarLink` and lead nowhere. */
  barLinkPrefix: string;
  /** Gets what follows the prefix. */
  onBarLink(rest: string): void;
  watcher: PageWatcher;
}

export interface WalkWindow {
  /** Shows a page of ours in the bar; scripts do not run there. */
  setBar(html: string): Promise<void>;
  /** Loads a network's page below the bar. One that fails to load shows that by itself. */
  load(url: string): void;
  /** Brings the window to the front, also when it was minimised. */
  focus(): Promise<void>;
  close(): Promise<void>;
  onClosed(listener: () => void): void;
}
