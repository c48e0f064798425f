/** Asks the window manager for what the browser cannot do: windows without a frame, above others, or of a fixed size. */

import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { XClient } from 'x11';
import x11 from 'x11';
import { platformEnv } from '../../config.js';
import { errorText } from '../../util/records.js';
import { within } from '../../util/within.js';

/** On a busy computer it can take many seconds until the browser has shown and named a window. */
const APPEAR_LIMIT_MS = 15_000;
/** The window manager may start at the same time as the agent. */
const MANAGER_LIMIT_MS = 3000;
const SCREEN_LIMIT_MS = 5000;
const ANY_TYPE = 0;
const WHOLE = 1000; // the most units to read of a property: more than any used here has
const REMOVE = 0; // the codes for switching a window state off and on
const ADD = 1;
const MINIMIZED = 3;
const FROM_APPLICATION = 1;
const FROM_USER = 2;
const MIN_SIZE = 16; // the flag of WM_NORMAL_HINTS for its fields 5 and 6
const MAX_SIZE = 32; // the same for its fields 7 and 8
const STRUCTURE_EVENTS = 0x20000; // moved, resized, shown or hidden
const PROPERTY_EVENTS = 0x400000;
const DECORATIONS = 2; // the flag of _MOTIF_WM_HINTS for its field 2

/**
 * The windows that `findWindow` has returned before. Of several windows with one title, the newest is wanted. A window
 * is known by its process, too, because a browser that is started again gets the numbers of the old one's windows.
 */
const seen = new Set<string>();

/**
 * Returns the newest window with this title, of one process or of any (`null`). Returns null when there is no window manager, or when
 * the window's page has `ended` before the window appeared.
 */
export function findWindow(
  pid: number | null,
  title: string,
  ended: Promise<unknown>,
): Promise<number | null> {
  let isOver = false;
  void ended.then(() => {
    isOver = true;
  });
  return onScreen(async (screen) => {
    const start = Date.now();
    for (; !isOver && Date.now() - start < APPEAR_LIMIT_MS; await sleep(20)) {
      const isLate = Date.now() - start > MANAGER_LIMIT_MS;
      if (isLate && (await screen.read(screen.root, '_NET_SUPPORTING_WM_CHECK')).length === 0)
        throw new Error('there is no window manager');
      for (const window of await screen.read(screen.root, '_NET_CLIENT_LIST')) {
        const [owner] = await screen.read(window, '_NET_WM_PID');
        const known = `${owner} ${window}`;
        if (seen.has(known) || (pid !== null && owner !== pid)) continue;
        if ((await screen.readText(window, '_NET_WM_NAME')) !== title) continue;
        seen.add(known);
        return window;
      }
    }
    if (isOver) return null;
    throw new Error('it did not appear');
  }, APPEAR_LIMIT_MS + SCREEN_LIMIT_MS);
}

interface Size {
  width: number;
  height: number;
}

/** `size` is in pixels of the page, of which each has `scale` pixels of the screen. */
export async function fixSize(window: number, size: Size, scale: number): Promise<void> {
  const fixed = screenSize(size, scale);
  await changeSizeHints(window, MIN_SIZE | MAX_SIZE, [...fixed, ...fixed]);
}

/** The same for the least size of a window that the user can resize. */
export async function setMinSize(window: number, size: Size, scale: number): Promise<void> {
  await changeSizeHints(window, MIN_SIZE, screenSize(size, scale));
}

/** Removes the frame, keeps the window above the others and hides it from the task bar. */
export async function makePopover(window: number): Promise<void> {
  await onScreen(async (screen) => {
    await screen.removeFrame(window);
    await screen.changeState(window, ADD, 'ABOVE', 'STICKY');
    await screen.changeState(window, ADD, 'SKIP_TASKBAR', 'SKIP_PAGER');
  });
}

export async function hideFromTaskbar(window: number): Promise<void> {
  await onScreen((screen) => screen.changeState(window, ADD, 'SKIP_TASKBAR', 'SKIP_PAGER'));
}

/** Minimizes a window that the taskbar does not show. */
export async function minimizeHidden(window: number): Promise<void> {
  await onScreen(async (screen) => {
    // GNOME only minimizes windows that are in its taskbar. Xfce's taskbar keeps an entry each time a window comes and goes.
    const mustBeInTaskbar = !platformEnv.XDG_CURRENT_DESKTOP?.includes('XFCE');
    if (mustBeInTaskbar) await screen.changeState(window, REMOVE, 'SKIP_TASKBAR', 'SKIP_PAGER');
    await screen.tell(window, 'WM_CHANGE_STATE', [MINIMIZED]);
    if (mustBeInTaskbar) await screen.changeState(window, ADD, 'SKIP_TASKBAR', 'SKIP_PAGER');
  });
}

/** Brings a window to the user, also when it is minimized or on another workspace. A request of the browser is not enough for that. */
export async function bringToUser(window: number): Promise<void> {
  await onScreen(async (screen) => {
    // GNOME on Wayland does not set it before the user first changes the workspace.
    const [workspace = 0] = await screen.read(screen.root, '_NET_CURRENT_DESKTOP');
    await screen.tell(window, '_NET_WM_DESKTOP', [workspace, FROM_USER]);
    await screen.tell(window, '_NET_ACTIVE_WINDOW', [FROM_USER, 0, 0]);
  });
}

/**
 * Tells the desktop that the user opens another program, as the startup notification protocol says. Returns the token with which that
 * program may bring its window to the front, or null.
 */
export function announceProgram(): Promise<string | null> {
  return onScreen(async (screen) => {
    const token = `korva-${randomUUID()}_TIME${(process.hrtime.bigint() / 1_000_000n) % 2n ** 32n}`;
    await screen.broadcast(`new: ID=${token} NAME=KORVA SCREEN=0\0`);
    return token;
  });
}

/**
 * Makes two windows look and act like one: `inner` loses its frame, covers `outer` except for the top `top` pixels, and
 * follows it. The returned function ends this.
 */
export async function joinWindows(outer: number, inner: number, top: number): Promise<() => void> {
  await onScreen(async (screen) => {
    await screen.removeFrame(inner);
    await screen.write(inner, 'WM_TRANSIENT_FOR', 'WINDOW', [outer]);
    await screen.changeState(inner, ADD, 'SKIP_TASKBAR', 'SKIP_PAGER');
  });
  const { client, screen } = await connect();
  const follow = async () => {
    const { x, y, width, height } = await screen.placeOf(outer);
    client.MoveResizeWindow(inner, x, y + top, width, Math.max(height - top, 1));
  };
  client.on('event', () => void follow().catch(() => {})); // only events of `outer` arrive here
  client.ChangeWindowAttributes(outer, { eventMask: STRUCTURE_EVENTS });
  await follow();
  return () => client.terminate();
}

function screenSize({ width, height }: Size, scale: number): [width: number, height: number] {
  return [Math.ceil(width * scale), Math.ceil(height * scale)];
}

async function changeSizeHints(window: number, flags: number, sizes: number[]): Promise<void> {
  await onScreen(async (screen) => {
    const hints = await screen.read(window, 'WM_NORMAL_HINTS');
    const fields = Array.from({ length: 18 }, (_, index) => hints[index] ?? 0);
    fields[0] = (fields[0] ?? 0) | flags;
    fields.splice(5, sizes.length, ...sizes);
    await screen.write(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', fields);
  });
}

/** Runs work on the X11 display. A failure is only logged: the window then keeps its normal frame and size. */
async function onScreen<T>(
  work: (screen: Screen) => Promise<T>,
  limitMs = SCREEN_LIMIT_MS,
): Promise<T | null> {
  if (!platformEnv.DISPLAY) return null;
  const run = async () => {
    const { client, screen } = await connect();
    try {
      return await work(screen);
    } finally {
      client.terminate();
    }
  };
  try {
    return await within(limitMs, run(), 'the display does not answer');
  } catch (error) {
    console.warn(`[shell] a window keeps its plain shape: ${errorText(error)}`);
    return null;
  }
}

async function connect(): Promise<{ client: XClient; screen: Screen }> {
  const { client, screen } = await promisify(x11.createClient)();
  client.on('error', () => {}); // the window may be closed during a call
  return { client, screen: new Screen(client, screen[0].root) };
}

/** Wraps the calls of the X11 client, so that they take names instead of numbers. */
class Screen {
  readonly root: number;
  private readonly client: XClient;

  constructor(client: XClient, root: number) {
    this.client = client;
    this.root = root;
  }

  async read(window: number, property: string): Promise<number[]> {
    const data = await this.bytes(window, property);
    return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
  }

  async readText(window: number, property: string): Promise<string> {
    return (await this.bytes(window, property)).toString('utf8');
  }

  async write(window: number, property: string, type: string, values: number[]): Promise<void> {
    this.client.ChangeProperty(0, window, await this.atom(property), await this.atom(type), 32, values);
  }

  async changeState(
    window: number,
    change: typeof ADD | typeof REMOVE,
    first: string,
    second: string,
  ): Promise<void> {
    const states = [await this.atom(`_NET_WM_STATE_${first}`), await this.atom(`_NET_WM_STATE_${second}`)];
    await this.tell(window, '_NET_WM_STATE', [change, ...states, FROM_APPLICATION]);
  }

  /** Sends the window manager a message about a window. */
  async tell(window: number, message: string, values: number[]): Promise<void> {
    this.client.SendClientMessage(this.root, window, await this.atom(message), 32, values);
  }

  /** A message has room for 20 characters. */
  async broadcast(text: string): Promise<void> {
    for (let at = 0; at < text.length; at += 20) {
      const type = await this.atom(at === 0 ? '_NET_STARTUP_INFO_BEGIN' : '_NET_STARTUP_INFO');
      const part = Buffer.from(text.slice(at, at + 20).padEnd(20, '\0'));
      this.client.SendClientMessage(this.root, this.root, type, 8, [...part], PROPERTY_EVENTS);
    }
  }

  removeFrame(window: number): Promise<void> {
    return this.write(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [DECORATIONS, 0, 0, 0, 0]);
  }

  /** Returns the position and size of the window's content on the screen. */
  async placeOf(window: number): Promise<{ x: number; y: number; width: number; height: number }> {
    const size = promisify(this.client.GetGeometry).call(this.client, window);
    const place = promisify(this.client.TranslateCoordinates).call(this.client, window, this.root, 0, 0);
    const [{ width, height }, { destX, destY }] = await Promise.all([size, place]);
    return { x: destX, y: destY, width, height };
  }

  private async bytes(window: number, property: string): Promise<Buffer> {
    const name = await this.atom(property);
    return new Promise((resolve, reject) => {
      this.client.GetProperty(0, window, name, ANY_TYPE, 0, WHOLE, (error, found) =>
        error ? reject(error) : resolve(found.data),
      );
    });
  }

  private atom(name: string): Promise<number> {
    return new Promise((resolve, reject) => {
      this.client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve(atom)));
    });
  }
}
