/** The interface between the agent and the desktop. `linux/` implements it, and `fake.ts` does so in memory for tests. */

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
  /** Opens files, folders and web addresses in the desktop's programs. Returns false when no program opened them. */
  readonly opener: {
    openExternal(url: string): Promise<boolean>;
    openPath(path: string): Promise<boolean>;
    /** Shows the file selected in its folder. */
    revealFile(path: string): Promise<boolean>;
  };
}

export interface ShellLifecycle {
  /** The agent's folder for small state files, one for each user. */
  readonly userDataDir: string;
  readonly logDir: string;
  readonly appName: string;
  /** Connects to the desktop. Never rejects: `missing` names the parts that this desktop lacks. */
  whenReady(): Promise<{ missing: string[] }>;
  /**
   * Returns false when another agent of this user already runs. That agent calls its `onSecondLaunch` listeners. If it is
   * quitting, waits until it has ended.
   */
  requestSingleInstance(): Promise<boolean>;
  onSecondLaunch(listener: () => void): void;
  /** The listener is called on every quit request. `hold()` keeps the process alive until `quit()` is called again. */
  onBeforeQuit(listener: (quit: { hold(): void }) => void): void;
  /** The listener is called last, when no listener holds the quit. A returned number replaces the exit code. */
  onWillQuit(listener: () => number | undefined): void;
  quit(): void;
  /** Ends the process immediately, without calling the quit listeners. */
  exit(code: number): void;
  /**
   * Makes the agent start again after this process has ended. Returns false when that is impossible, because an update has
   * removed its files.
   */
  relaunchAfterExit(): boolean;
}

export type PowerEvent = 'suspend' | 'resume' | 'lock' | 'unlock';

export interface ShellPower {
  /** The computer waits for the `suspend` listeners before it goes to sleep. */
  on(event: PowerEvent, listener: () => void): void;
  /** Keeps an idle computer awake until the returned function is called. The user can still put it to sleep. */
  preventSleep(reason: string): () => void;
}

/** RGBA pixels without premultiplied alpha, from the top row down. */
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
  /** False while the desktop has no tray, like GNOME without an extension. */
  isPresent(): boolean;
  /** Shows the icon. The setters change it later. */
  create(look: { icon: Bitmap | string; tooltip: string }): void;
  setIcon(icon: Bitmap | string): void;
  setTooltip(text: string): void;
  /** `build` is called each time the desktop is about to show the menu. */
  setMenu(build: () => MenuItem[]): void;
  /** The listener is called when the menu is about to open. */
  onMenuOpen(listener: () => void): void;
  /** The listener gets the position of the click on the screen, or null when the desktop does not report it. */
  onClick(listener: (at: { x: number; y: number } | null) => void): void;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  resizable?: boolean;
  /** The user cannot make the window smaller than this. */
  minSize?: { width: number; height: number };
  /** Shows the window without a frame, above other windows and not in the task bar. */
  popover?: boolean;
  position?: Point;
  /**
   * Either one of the agent's own pages, which can call the agent through the bridge: an HTML file below `assets/ui/`
   * and the one origin from which it may load images. Or a web address, without the bridge.
   */
  content: { page: string; imagesFrom?: string } | { url: string };
}

/** A part of the screen, in pixels. */
export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type Point = Pick<Rect, 'x' | 'y'>;

export interface ShellWindow {
  /** Shows the window and gives it the keyboard focus. */
  show(place?: Rect): Promise<void>;
  /** Returns the part of a screen that no taskbar covers: of the screen with the point `at`, by default of the window's. */
  workArea(at?: Point): Promise<Rect>;
  hide(): Promise<void>;
  isVisible(): boolean;
  focus(): Promise<void>;
  close(): Promise<void>;
  onClosed(listener: () => void): void;
  /** The listener is called when the window loses the keyboard focus. */
  onBlur(listener: () => void): void;
  /** Sends a message to the page. Only the agent's own pages can receive it. */
  send(channel: string): void;
}

export interface ShellWindows {
  /** Rejects with `NoDisplayError` when there is no display, and with another error when no browser starts. */
  open(options: WindowOptions): Promise<ShellWindow>;
  /** Sets the function that answers the pages' calls on a channel. If it rejects, so does the page's call. */
  handle(channel: string, handler: (...args: unknown[]) => unknown): void;
  /** Sets the listener for the pages' one-way messages on a channel. */
  listen(channel: string, listener: (...args: unknown[]) => void): void;
  /** Sets the members of `window.trevik` in the pages that load from now on. Each is bound to one channel. */
  setBridge(members: BridgeMember[]): void;
}

export interface BridgeMember {
  name: string;
  channel: string;
  /**
   * `invoke` returns a promise of the answer, `send` gets none, and `listen` adds a callback for messages to the
   * page.
   */
  kind: 'invoke' | 'send' | 'listen';
}

/** Thrown when there is no display for a window. */
export class NoDisplayError extends Error {
  constructor() {
    super('no display');
  }
}

export interface ShellDialogs {
  /** Returns the index of the chosen button, or `cancelId` when the box is closed or cannot be shown. */
  showMessage(box: {
    type: 'info' | 'error' | 'question' | 'warning';
    title?: string;
    message: string;
    detail?: string;
    buttons: string[];
    defaultId?: number;
    cancelId?: number;
  }): Promise<number>;
  /** Returns the chosen folder, or null. When the desktop has no folder chooser, the user is told so. */
  pickFolder(options: { title: string; startIn: string }): Promise<string | null>;
}

export interface DesktopNotification {
  title: string;
  /** Plain text, which is shown as it is. */
  body: string;
  silent?: boolean;
  buttons?: string[];
  onClick?: () => void;
  onButton?: (index: number) => void;
}

export interface ShellNotifications {
  /** Returns a reliable answer only after `whenReady`. */
  isSupported(): boolean;
  /** Throws when the desktop cannot show notifications. */
  show(notification: DesktopNotification): void;
}

/** `asking` while the keyring waits for its password, and `locked` after the user has closed that dialog. */
export type KeyringState = 'open' | 'asking' | 'locked';

/** Stores secrets in the desktop's keyring and nowhere else. Every call except `unlock` ends within 5 s. */
export interface ShellKeychain {
  /** `open` also on a desktop without a keyring. */
  readonly state: KeyringState;
  /** Gives the user ten minutes to unlock a locked keyring. Rejects when the user does not. */
  unlock(): Promise<void>;
  /** Returns null only when there is no such entry. Rejects when the keyring cannot be read. */
  get(service: string, account: string): Promise<string | null>;
  /** After a failure the secret is still available in this run, and is stored if the keyring opens later. */
  set(service: string, account: string, secret: string): Promise<void>;
  /** Also succeeds when there is no such entry. */
  delete(service: string, account: string): Promise<void>;
  /** The listener is called when a keyring that was locked or missing during a read can be used. */
  onOpened(listener: () => void): void;
  /**
   * The listener is called when a read has to wait for the keyring's password, when the user has closed that dialog, and when
   * the keyring is so new that it has no password yet.
   */
  onLocked(listener: () => void): void;
}

/**
 * The browser for the pages of TV networks, with a profile of its own. Its pages cannot call the agent, and cannot use
 * the camera, notifications and the like. Both `open…` functions reject with `NoDisplayError` when there is no display,
 * and with another error when no browser starts.
 */
export interface ShellProviderBrowser {
  /** Loads a hidden page without sound, which cannot open windows. */
  openHidden(url: string, watcher: PageWatcher): Promise<HiddenPage>;
  openWalk(options: WalkOptions): Promise<WalkWindow>;
  /** The browser's cookies, for requests without the browser. After `clear`, an object read before contains none. */
  readonly cookies: SessionCookies;
  /** Updates `cookies` with those that pages have set. Does nothing when the browser is not running. */
  syncCookies(): Promise<void>;
  /** Ends the browser and deletes its profile and all cookies. Rejects when a part of them could not be deleted. */
  clear(): Promise<void>;
}

export interface SessionCookies {
  /** Returns the value of the `Cookie` header for a request, or "" when it gets no cookies. */
  headerFor(url: string): string;
  /** Stores the cookies of a response. `lines` are its `Set-Cookie` headers. */
  keep(url: string, lines: string[]): void;
  /** Returns a copy. New cookies of the copy are also stored in the original, but not the other way round. */
  copy(): SessionCookies;
}

/** Functions that are called for the network requests of a page, including its frames and workers. */
export interface PageWatcher {
  onRequest?(request: WatchedRequest): void;
  onResponse?(response: WatchedResponse): void;
  /** Called when the page's own document did not load. `code` is the browser's number for the network error. */
  onLoadFailed?(failure: { url: string; code: number; description: string }): void;
  /** Called when the page has crashed, or was closed because its browser has ended. */
  onGone?(): void;
}

export interface WatchedRequest {
  url: string;
  method: string;
  /** Some of them are added a moment later, because the browser reports them separately. */
  headers: Record<string, string>;
}

export interface WatchedResponse {
  url: string;
  status: number;
  headers: Record<string, string>;
  /** True for the response to the request for the page's own document, also when it is a redirect. */
  isMainFrame: boolean;
  /** True for the response to a request that a script of the page has made. */
  isForScript?: boolean;
}

export interface HiddenPage {
  /** Closes the page. The watcher is not called any more. */
  close(): void;
}

/** Options of a window that shows a bar of the agent at the top and a network's page below it. */
export interface WalkOptions {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  barHeight: number;
  /** A click on a link of the bar that begins with this address calls `onBarLink` and loads nothing. */
  barLinkPrefix: string;
  /** `rest` is the part of the link's address after the prefix. */
  onBarLink(rest: string): void;
  watcher: PageWatcher;
}

export interface WalkWindow {
  /** Shows this page in the bar. Its scripts do not run. */
  setBar(html: string): Promise<void>;
  /** Loads a network's page below the bar. If that fails, the browser shows its error page. */
  load(url: string): void;
  /** Brings the window to the front, even if it is minimised. */
  focus(): Promise<void>;
  close(): Promise<void>;
  onClosed(listener: () => void): void;
}
