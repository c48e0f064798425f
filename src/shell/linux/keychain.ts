/**
 * Stores secrets in the desktop's keyring through the Secret Service interface. Secrets that were read or written are
 * also kept in memory, because a quit still needs its token when the keyring has already ended.
 */
import type { Variant } from 'dbus-next';
import dbus from 'dbus-next';
import { within } from '../../util/within.js';
import { runAll } from '../listeners.js';
import type { ShellKeychain } from '../types.js';
import type { Bus, BusTarget } from './bus.js';

const LIMIT_MS = 5000;
const DIALOG_LIMIT_MS = 600_000; // some keyrings ask the user for a password before they answer any call
const SERVICE = 'org.freedesktop.secrets';
const ROOT = '/org/freedesktop/secrets';
const NONE = '/'; // the interface's word for "no object"
/** KDE's keyring. It offers the Secret Service interface, but the bus only starts it by this name. */
const KDE_KEYRING: BusTarget = {
  name: 'org.kde.kwalletd5', // newer versions have it, too
  path: '/modules/kwalletd5',
  interface: 'org.kde.KWallet',
};
const START_LIMIT_MS = 20_000; // at login, the computer may be busy

type Attributes = Record<string, string>;

export interface LinuxKeychain extends ShellKeychain {
  /** Returns false when this desktop has no keyring now. It is used as soon as there is one. */
  connect(bus: Bus | null): Promise<boolean>;
}

export function createKeychain(): LinuxKeychain {
  const known = new Map<string, string | null>();
  const opened: (() => void)[] = [];
  const locked: (() => void)[] = [];
  let keyring: Keyring | null = null;
  /** The end of the queue of writes: they run in order, however long one of them waits for the keyring to open. */
  let writes: Promise<unknown> = Promise.resolve();

  const attributes = (service: string, username: string): Attributes => ({ service, username });
  const keyOf = (service: string, account: string) => JSON.stringify([service, account]);
  const open = (): Keyring => {
    if (keyring === null) throw new Error('this desktop has no keyring');
    return keyring;
  };
  const write = <T>(work: (keyring: Keyring) => Promise<T>, limitMs = LIMIT_MS): Promise<T> => {
    const done = writes.then(() => work(open()));
    writes = done.catch(() => {});
    return within(limitMs, done, 'the keyring did not open in time');
  };

  /** The pending reads, by entry. A second read of the same entry waits for the first one's result. */
  const reads = new Map<string, Promise<string | null>>();
  /** The entries whose read has exceeded its time limit and is still pending. */
  const late = new Set<string>();

  const read = (service: string, account: string, key: string): Promise<string | null> => {
    const reading = open()
      .read(attributes(service, account))
      .then(async (secret) => {
        if (secret === null && (await open().isNew())) runAll('keyring locked', locked);
        // Keep the value of a write that happened during the read.
        if (!known.has(key)) known.set(key, secret);
        return known.get(key) ?? null;
      })
      .finally(() => reads.delete(key));
    reads.set(key, reading);
    return reading;
  };
  /** Calls the listeners when the last of the late reads has ended. */
  const awaitLateRead = async (key: string, reading: Promise<unknown>) => {
    if (late.has(key)) return;
    late.add(key);
    if (late.size === 1) runAll('keyring locked', locked);
    const found = await reading.then(
      () => true,
      () => false,
    );
    late.delete(key);
    if (late.size > 0) return;
    if (found) runAll('keyring opened', opened);
    else if (keyring?.dismissed) runAll('keyring locked', locked);
  };

  return {
    get state() {
      if (late.size > 0) return 'asking';
      return keyring?.dismissed ? 'locked' : 'open';
    },
    onOpened: (listener) => void opened.push(listener),
    onLocked: (listener) => void locked.push(listener),
    async unlock() {
      const wasLocked = keyring?.dismissed;
      if (keyring !== null) await write((keyring) => keyring.openCollection(), DIALOG_LIMIT_MS);
      if (wasLocked) runAll('keyring opened', opened);
    },
    async connect(bus) {
      if (bus === null) return false;
      const isThere = () => bus.offers(SERVICE).catch(() => false);
      const startKdeKeyring = () =>
        bus.call(KDE_KEYRING, 'isEnabled', '', [], START_LIMIT_MS).catch(() => null);
      if ((await isThere()) || ((await startKdeKeyring()) && (await isThere()))) {
        keyring = new Keyring(bus);
        return true;
      }
      // At login, some keyrings start after the agent.
      const watching = bus.watchName(SERVICE, (present) => {
        if (!present || keyring !== null) return;
        keyring = new Keyring(bus);
        runAll('keyring opened', opened);
      });
      watching.catch(() => {});
      return false;
    },
    async get(service, account) {
      const key = keyOf(service, account);
      const remembered = known.get(key);
      if (remembered !== undefined) return remembered;
      const reading = reads.get(key) ?? read(service, account, key);
      // After the first timeout the next reads fail immediately, so that a start that reads four entries waits only once.
      const patienceMs = late.size === 0 ? LIMIT_MS : 0;
      try {
        return await within(patienceMs, reading, 'the keyring is locked');
      } catch (error) {
        if (reads.has(key)) void awaitLateRead(key, reading);
        throw error;
      }
    },
    async set(service, account, secret) {
      known.set(keyOf(service, account), secret);
      const label = `${service}: ${account}`;
      await write((keyring) => keyring.write(attributes(service, account), label, secret));
    },
    async delete(service, account) {
      known.set(keyOf(service, account), null);
      await write((keyring) => keyring.remove(attributes(service, account)));
    },
  };
}

class Keyring {
  private readonly bus: Bus;
  private session: Promise<string> | null = null;
  private unlocking: Promise<void> | null = null;
  /**
   * True after the user has closed the password dialog. Then only a write may open it again, since the user caused
   * it.
   */
  dismissed = false;
  private readonly prompts = new Set<(error: Error) => void>();

  constructor(bus: Bus) {
    this.bus = bus;
    // When the keyring service ends, its session and open dialogs are gone.
    void bus.watchName(SERVICE, () => {
      this.session = null;
      this.dismissed = false;
      for (const fail of this.prompts) fail(new Error('the keyring has gone'));
    });
  }

  async read(attributes: Attributes): Promise<string | null> {
    const { open, locked } = await this.search(attributes);
    const item = open[0] ?? locked[0];
    if (item === undefined) return null;
    if (open.length === 0) {
      if (this.dismissed) throw new Error('the keyring is locked');
      await this.unlock(item);
    }
    this.dismissed = false; // another program may have opened the keyring
    const [secret] = await this.call(item, 'Item', 'GetSecret', 'o', [await this.openSession()]);
    const [, , value] = secret as [string, Buffer, Buffer, string];
    return value.toString('utf8');
  }

  /** Returns the collection for new secrets. The user may have to unlock it, or to choose a password for a new one. */
  async openCollection(): Promise<string> {
    const known = await this.defaultCollection();
    const collection = known === NONE ? await this.createCollection() : known;
    await this.unlock(collection);
    return collection;
  }

  async write(attributes: Attributes, label: string, secret: string): Promise<void> {
    const collection = await this.openCollection();
    const properties = {
      'org.freedesktop.Secret.Item.Label': new dbus.Variant('s', label),
      'org.freedesktop.Secret.Item.Attributes': new dbus.Variant('a{ss}', attributes),
    };
    const value = [await this.openSession(), Buffer.alloc(0), Buffer.from(secret), 'text/plain'];
    const [, prompt] = await this.call(collection, 'Collection', 'CreateItem', 'a{sv}(oayays)b', [
      properties,
      value,
      true,
    ]);
    await this.prompt(prompt);
  }

  async remove(attributes: Attributes): Promise<void> {
    const { open, locked } = await this.search(attributes);
    for (const item of locked) await this.unlock(item);
    for (const item of [...open, ...locked]) {
      const [prompt] = await this.call(item, 'Item', 'Delete');
      await this.prompt(prompt);
    }
  }

  private async search(attributes: Attributes): Promise<{ open: string[]; locked: string[] }> {
    const [open, locked] = await this.call(ROOT, 'Service', 'SearchItems', 'a{ss}', [attributes]);
    return { open: open as string[], locked: locked as string[] };
  }

  /** Unlocks the keyring that contains the object. Concurrent callers wait for the same dialog. */
  private unlock(object: string): Promise<void> {
    this.unlocking ??= this.call(ROOT, 'Service', 'Unlock', 'ao', [[object]])
      .then(([, prompt]) => this.prompt(prompt))
      .then(() => {
        this.dismissed = false;
      })
      .finally(() => {
        this.unlocking = null;
      });
    return this.unlocking;
  }

  /** Returns true when nothing was ever stored. For the first secret, the user has to choose a password. */
  async isNew(): Promise<boolean> {
    return (await this.defaultCollection().catch(() => null)) === NONE;
  }

  private async defaultCollection(): Promise<string> {
    const [alias] = await this.call(ROOT, 'Service', 'ReadAlias', 's', ['default']);
    return String(alias);
  }

  private async createCollection(): Promise<string> {
    const label = { 'org.freedesktop.Secret.Collection.Label': new dbus.Variant('s', 'Default keyring') };
    const [made, prompt] = await this.call(ROOT, 'Service', 'CreateCollection', 'a{sv}s', [label, 'default']);
    const answer = await this.prompt(prompt);
    return made === NONE ? String(answer) : String(made);
  }

  /** Shows the keyring's password dialog if it needs one, and waits for the user without a time limit. */
  private async prompt(path: unknown): Promise<unknown> {
    if (typeof path !== 'string' || path === NONE) return undefined;
    const target = { name: SERVICE, path, interface: 'org.freedesktop.Secret.Prompt' };
    let answer: (outcome: unknown[]) => void = () => {};
    let fail: (error: Error) => void = () => {};
    const answered = new Promise<unknown[]>((resolve, reject) => {
      answer = resolve;
      fail = reject;
    });
    answered.catch(() => {}); // it may reject before it is awaited below
    this.prompts.add(fail);
    const stopListening = await this.bus.onSignal(target, 'Completed', (...outcome) => answer(outcome));
    try {
      await this.bus.call(target, 'Prompt', 's', ['']);
      const [dismissed, result] = await answered;
      this.dismissed = dismissed === true;
      if (this.dismissed) throw new Error('the keyring stayed locked');
      return (result as Variant).value;
    } finally {
      this.prompts.delete(fail);
      stopListening();
    }
  }

  /**
   * Opens a session without encryption. Only the user's own programs can use this bus, and they can read the keyring
   * anyway.
   */
  private openSession(): Promise<string> {
    this.session ??= this.call(ROOT, 'Service', 'OpenSession', 'sv', [
      'plain',
      new dbus.Variant('s', ''),
    ]).then(([, path]) => String(path));
    this.session.catch(() => {
      this.session = null;
    });
    return this.session;
  }

  private call(path: string, kind: string, member: string, signature = '', body: unknown[] = []) {
    const target: BusTarget = { name: SERVICE, path, interface: `org.freedesktop.Secret.${kind}` };
    return this.bus.call(target, member, signature, body, DIALOG_LIMIT_MS);
  }
}
