/** The drives of a simulated computer: a system disk, and one for recordings that can be pulled out, fill up or fall silent. */
import { dirname, join, resolve } from 'node:path';
import type { Clock } from './clock.js';

/** What a capture has written. Its size follows from the time. */
export interface Media {
  channel: string;
  fromMs: number;
  /** Null while it is being written. */
  toMs: number | null;
  /** What the computer's clock showed at the last write. */
  lastWriteMs: number | null;
}

interface Entry {
  kind: 'folder' | 'file' | 'link';
  text: string;
  media: Media | null;
  changedMs: number;
  id: number;
}

interface StatOptions {
  throwIfNoEntry?: boolean;
  bigint?: boolean;
}

type Place = Map<string, Entry>;
type Act = (...args: unknown[]) => unknown;
type ReadDone = (error: null, result: { bytesRead: number }) => void;

/** Where the drive for recordings is mounted. */
export const DRIVE = '/media/hdd';
export const RECORDINGS = join(DRIVE, 'Recordings');
const BYTES_PER_MS = 1500;
const DRIVE_BYTES = 500e9;
/** How much space becomes free when somebody deletes files from the full drive. */
const DELETED_BYTES = 300e9;
/** After so long without work, a drive that can sleep does so. Real ones wait for some minutes, but an evening is short. */
const IDLE_MS = 30_000;
/** Whoever needs a silent drive sees after this time whether it answers again. */
export const LOOK_MS = 1000;
/** What the system answers from its memory while the drive sleeps. */
const READS = ['access', 'lstat', 'open', 'readdir', 'readFile', 'readlink', 'realpath', 'stat', 'statfs'];
const OWN_MOUNT = '1 0 8:1 / / rw - ext4 /dev/sda1 rw\n';
const BOTH_MOUNTS = `${OWN_MOUNT}2 1 8:2 / ${DRIVE} rw - ext4 /dev/sdb1 rw\n`;

export function isOnDrive(path: string): boolean {
  return path === DRIVE || path.startsWith(`${DRIVE}/`);
}

class FileInfo {
  #kind: Entry['kind'] | undefined;

  constructor(kind?: Entry['kind']) {
    this.#kind = kind;
  }

  isFile(): boolean {
    return this.#kind === 'file';
  }

  isDirectory(): boolean {
    return this.#kind === 'folder';
  }

  isSymbolicLink(): boolean {
    return this.#kind === 'link';
  }
}

export class Disk {
  isDriveThere = true;
  /** Called when the drive answers again; null while it does. */
  #waiting: (() => void)[] | null = null;
  /** How long after a change a sleeping drive begins to wake, and how long that takes; null when it never sleeps. */
  sleep: { afterMs: number; wakingMs: number } | null = null;
  /** How long the next operation takes. */
  delayMs = () => 0;
  /** True for a drive in the network that sometimes answers late. */
  isFar = false;
  /** The last time at which the drive let somebody wait for seconds. */
  heldUpMs = 0;
  /** When somebody last changed something on the drive. */
  #changedMs = 0;
  /** When the drive last began to wake, and when it was awake. */
  #waking = { fromMs: 0, toMs: 0 };
  /** What is left for recordings, apart from what these have taken. */
  spaceBytes = DRIVE_BYTES;
  readonly #clock: Clock;
  readonly #system: Place = new Map();
  readonly #drive: Place = new Map();
  #lastId = 0;

  constructor(clock: Clock) {
    this.#clock = clock;
    for (const path of ['/', '/home', '/home/tv', '/tmp', '/media', DRIVE]) this.#put(this.#system, path);
    this.#put(this.#drive, DRIVE);
    for (const [name, act] of Object.entries(this.fs))
      if (name.endsWith('Sync'))
        this.promises[name.slice(0, -'Sync'.length)] = async (...args) => (act as Act)(...args);
  }

  get isSilent(): boolean {
    return this.#waiting !== null;
  }

  /** From now on, the drive for recordings answers nothing, like one that is switched off or wakes slowly. */
  fallSilent(): void {
    this.#waiting ??= [];
  }

  wake(): void {
    const waiting = this.#waiting ?? [];
    this.#waiting = null;
    for (const goOn of waiting) this.#clock.after(0, goOn, true); // the answers come one after the other
  }

  /** Somebody changes something at this path, which wakes a sleeping drive. Returns how long that must wait. */
  change(path: string): number {
    const { now } = this.#clock;
    if (!isOnDrive(path)) return 0;
    if (this.isSilent) return LOOK_MS;
    const isWritten = () => this.recordings().some(([, { toMs }]) => toMs === null);
    if (this.sleep !== null && now - this.#changedMs > IDLE_MS && !isWritten()) {
      const fromMs = now + this.sleep.afterMs;
      this.#waking = { fromMs, toMs: fromMs + this.sleep.wakingMs };
    }
    this.#changedMs = now;
    return this.#holdUp(this.#stillWakesMs());
  }

  #stillWakesMs(): number {
    const { now } = this.#clock;
    const { fromMs, toMs } = this.#waking;
    return now < fromMs ? 0 : Math.max(0, toMs - now);
  }

  #holdUp(wakesMs: number): number {
    const ms = wakesMs + this.delayMs();
    if (ms >= LOOK_MS) this.heldUpMs = Math.max(this.heldUpMs, this.#clock.now + ms);
    return ms;
  }

  /** Resolves when the drive can do what the agent asks. */
  async whenReady(call: string, path: string): Promise<void> {
    // To create a folder that exists, or to delete nothing, is no change.
    const isRead = READS.includes(call) || (call === 'mkdir') === (this.#find(path) !== undefined);
    // A system that remembers no changes also remembers no answers.
    const readMs = () => this.#holdUp(this.sleep?.afterMs === 0 ? this.#stillWakesMs() : 0);
    const waitMs = this.isSilent ? 0 : isRead ? readMs() : this.change(path);
    const wasThere = this.isDriveThere;
    if (waitMs > 0) await new Promise<void>((goOn) => this.#clock.after(waitMs, goOn, true));
    if (this.#waiting !== null) await new Promise<void>((goOn) => this.#waiting?.push(goOn));
    if (wasThere && !this.isDriveThere) throw failure('EIO', path); // somebody has pulled it out meanwhile
  }

  /** An agent that has ended hears no answers. */
  forgetQuestions(): void {
    if (this.#waiting !== null) this.#waiting = [];
  }

  /** The recordings on the drive by path, even while it is away. */
  recordings(): [string, Media][] {
    const recordings: [string, Media][] = [];
    for (const [path, { media }] of this.#drive) if (media !== null) recordings.push([path, media]);
    return recordings;
  }

  freeBytes(): number {
    let bytes = this.spaceBytes;
    for (const { media } of this.#drive.values()) if (media !== null) bytes -= this.sizeOf(media);
    return Math.max(0, bytes);
  }

  /** Fills the drive up to the given rest. Returns a function that deletes most of what fills it. */
  takeSpace(leftBytes: number): () => void {
    this.spaceBytes -= Math.max(0, this.freeBytes() - leftBytes);
    return () => {
      this.spaceBytes += DELETED_BYTES;
    };
  }

  sizeOf({ fromMs, toMs }: Media): number {
    return ((toMs ?? this.#clock.now) - fromMs) * BYTES_PER_MS;
  }

  /** Creates the file of a capture. Throws when a program could not create it. */
  record(path: string, channel: string): Media {
    if (this.#find(path) !== undefined) throw new Error('File exists');
    this.#need(dirname(path));
    const media = { channel, fromMs: this.#clock.now, toMs: null, lastWriteMs: null };
    this.#put(this.#placeOf(path), path, 'file').media = media;
    return media;
  }

  endRecord(media: Media): void {
    media.toMs ??= this.#clock.now;
    this.#changedMs = this.#clock.now;
    media.lastWriteMs ??= this.#clock.shown;
  }

  /** What the agent gets in place of `node:fs`. */
  readonly fs = {
    constants: { W_OK: 2, R_OK: 4, F_OK: 0 },
    Dirent: FileInfo,
    existsSync: (path: string) => this.#real(path) !== null,
    accessSync: (path: string) => void this.#need(path),
    readFileSync: (path: string) => {
      if (path === '/proc/self/mountinfo') return this.isDriveThere ? BOTH_MOUNTS : OWN_MOUNT;
      return this.#need(this.#needReal(path)).text;
    },
    writeFileSync: (path: string, text: string) => {
      this.#need(dirname(path));
      this.#put(this.#placeOf(path), path, 'file', text);
    },
    mkdirSync: (path: string) => {
      const missing: string[] = [];
      for (let at = resolve(path); this.#find(at) === undefined; at = dirname(at)) missing.unshift(at);
      for (const folder of missing) this.#put(this.#placeOf(folder), folder);
    },
    mkdtempSync: (start: string) => {
      const path = `${start}${this.#lastId}`;
      this.fs.mkdirSync(path);
      return path;
    },
    renameSync: (from: string, to: string) => {
      this.#need(from);
      for (const path of this.#below(from)) {
        const entry = this.#need(path);
        this.#placeOf(path).delete(path);
        this.#placeOf(to).set(to + path.slice(from.length), entry);
      }
    },
    rmSync: (path: string, { force = false } = {}) => {
      if (!force) this.#need(path);
      for (const one of this.#below(path)) this.#placeOf(one).delete(one);
    },
    unlinkSync: (path: string) => this.fs.rmSync(path),
    rmdirSync: (path: string) => this.fs.rmSync(path),
    statfsSync: (path: string) => {
      this.#need(path);
      return { bsize: 1, bavail: this.freeBytes(), blocks: DRIVE_BYTES };
    },
    symlinkSync: (target: string, path: string) => {
      if (this.#find(path) !== undefined) throw failure('EEXIST', path);
      this.#need(dirname(path));
      this.#put(this.#placeOf(path), path, 'link', target);
    },
    /** Like on most USB drives, a file has only one name here. */
    linkSync: (_: string, path: string) => {
      throw failure('EPERM', path);
    },
    readlinkSync: (path: string) => {
      const { kind, text } = this.#need(path);
      if (kind !== 'link') throw failure('EINVAL', path);
      return text;
    },
    realpathSync: (path: string) => this.#needReal(path),
    realpath: {
      native: (path: string, done: (error: unknown, real?: string) => void) => {
        const real = this.#real(path);
        if (real === null) done(failure('ENOENT', path));
        else done(null, real);
      },
    },
    /** An open file has its path instead of a number. */
    open: (path: string, _: string, done: (error: unknown, file?: string) => void) =>
      this.fs.realpath.native(path, done),
    fstatSync: (file: string) => this.fs.statSync(file),
    read: (file: string, buffer: Buffer, ...[, , , done]: [number, number, number, ReadDone]) =>
      done(null, { bytesRead: buffer.write(this.#need(file).text) }),
    closeSync: () => {},
    /** These do nothing, because no evening needs them. */
    chmodSync: () => {},
    utimesSync: () => {},
    statSync: (path: string, options?: StatOptions) => this.#stats(path, this.#real(path), options),
    lstatSync: (path: string, options?: StatOptions) => this.#stats(path, path, options),
    readdirSync: (path: string, { withFileTypes = false } = {}) => {
      this.#need(path);
      const inside = [...this.#placeOf(path)].filter(([at]) => at !== path && dirname(at) === path);
      return inside.map(([at, { kind }]) => {
        const name = at.slice(path.length + 1);
        return withFileTypes ? Object.assign(new FileInfo(kind), { name, parentPath: path }) : name;
      });
    },
  };

  /** What the agent gets in place of `node:fs/promises`. */
  readonly promises: Record<string, (...args: unknown[]) => Promise<unknown>> = {
    open: async (path) => {
      this.#need(String(path));
      return { close: async () => {} };
    },
  };

  /** The path itself and everything in it. */
  #below(path: string): string[] {
    return [...this.#placeOf(path).keys()].filter((at) => at === path || at.startsWith(`${path}/`));
  }

  #placeOf(path: string): Place {
    return this.isDriveThere && isOnDrive(path) ? this.#drive : this.#system;
  }

  #put(place: Place, path: string, kind: Entry['kind'] = 'folder', text = ''): Entry {
    this.#lastId += 1;
    const entry: Entry = { kind, text, media: null, changedMs: this.#clock.shown, id: this.#lastId };
    place.set(path, entry);
    return entry;
  }

  #find(path: string): Entry | undefined {
    return this.#placeOf(path).get(path);
  }

  #need(path: string): Entry {
    const entry = this.#find(path);
    if (entry === undefined) throw failure('ENOENT', path);
    return entry;
  }

  /** Returns the path to which a path leads, or null when there is nothing. Only its last part can be a link here. */
  #real(path: string): string | null {
    const entry = this.#find(path);
    if (entry === undefined) return null;
    return entry.kind === 'link' ? this.#real(resolve(dirname(path), entry.text)) : path;
  }

  #needReal(path: string): string {
    const real = this.#real(path);
    if (real === null) throw failure('ENOENT', path);
    return real;
  }

  #stats(asked: string, path: string | null, { throwIfNoEntry = true, bigint = false }: StatOptions = {}) {
    const entry = path === null ? undefined : this.#find(path);
    if (path === null || entry === undefined) {
      if (throwIfNoEntry) throw failure('ENOENT', asked);
      return undefined;
    }
    const { kind, text, media, changedMs, id } = entry;
    const facts = {
      dev: this.#placeOf(path) === this.#drive ? 2 : 1,
      ino: id,
      nlink: 1,
      size: media ? this.sizeOf(media) : text.length,
      mtimeMs: media ? (media.lastWriteMs ?? this.#clock.shown) : changedMs,
    };
    const numbers = bigint
      ? Object.fromEntries(Object.entries(facts).map(([name, value]) => [name, BigInt(Math.round(value))]))
      : facts;
    return Object.assign(new FileInfo(kind), numbers);
  }
}

function failure(code: string, path: string): Error {
  return Object.assign(new Error(`${code}: ${path}`), { code });
}
