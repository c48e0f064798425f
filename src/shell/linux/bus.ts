/** Connects to the desktop's message buses (D-Bus): calls with a time limit, signals, and the presence of services. */

import { once } from 'node:events';
import { existsSync } from 'node:fs';
import type { Duplex } from 'node:stream';
import type { Message, MessageBus } from 'dbus-next';
import dbus from 'dbus-next';
import { platformEnv } from '../../config.js';
import { errorText } from '../../util/records.js';
import { within } from '../../util/within.js';

declare module 'dbus-next' {
  /** The package's types leave these out. */
  interface MessageBus {
    /** The connection's own name on the bus. */
    readonly name: string;
    readonly _connection: { readonly stream: Duplex };
  }
}

export interface BusTarget {
  name: string;
  path: string;
  interface: string;
}

const BUS: BusTarget = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};
const CALL_LIMIT_MS = 5000;
/** Long, because without its session bus the agent runs signed out. At login, the computer may be busy. */
const CONNECT_LIMIT_MS = 20_000;

interface Subscription {
  /** Tells the bus which messages to send to this connection. */
  rule: string;
  handle(message: Message): void;
}

export class Bus {
  private current: MessageBus;
  private address: string;
  private isOver = false;
  /** The owner of each watched name. Signals of other senders are ignored. */
  private readonly owners = new Map<string, string>();
  private readonly watchers = new Map<string, ((present: boolean) => void)[]>();
  /** The names about which this bus has sent a signal. */
  private readonly signalled = new Set<string>();
  private readonly subscriptions = new Set<Subscription>();
  private readonly exported = new Map<string, dbus.interface.Interface>();
  /** The functions that reject the pending calls. */
  private readonly pending = new Set<(error: Error) => void>();

  constructor(connection: MessageBus, address: string) {
    this.current = connection;
    this.address = address;
    this.prepare(connection);
  }

  get connection(): MessageBus {
    return this.current;
  }

  /**
   * Moves everything to the bus at this address: exported objects, watched names and signals. Does nothing while the
   * connection to this address works, or when the new bus does not answer.
   */
  async moveTo(address: string | null): Promise<void> {
    if (address === null || (address === this.address && !this.isOver)) return;
    const connection = await openConnection(address);
    if (connection === null) return;
    this.forgetServices();
    const old = this.current;
    this.current = connection;
    this.address = address;
    this.isOver = false;
    this.signalled.clear();
    this.prepare(connection);
    old.disconnect();
    for (const [path, object] of this.exported) connection.export(path, object);
    for (const { rule } of this.subscriptions) await this.call(BUS, 'AddMatch', 's', [rule]);
    for (const name of this.watchers.keys()) await this.findOwner(name);
  }

  /** Offers an object to the other programs on the bus. */
  export(path: string, object: dbus.interface.Interface): void {
    this.exported.set(path, object);
    this.current.export(path, object);
  }

  /** Returns the values of the answer. Rejects when the service refuses the call or does not answer in time. */
  async call(
    target: BusTarget,
    member: string,
    signature = '',
    body: unknown[] = [],
    limitMs = CALL_LIMIT_MS,
  ): Promise<unknown[]> {
    const { name: destination, path, interface: of } = target;
    if (this.isOver) throw new Error('the message bus has ended');
    const message = new dbus.Message({ destination, path, interface: of, member, signature, body });
    let fail: (error: Error) => void = () => {};
    const ended = new Promise<never>((_, reject) => {
      fail = reject;
    });
    this.pending.add(fail);
    try {
      const answer = Promise.race([this.current.call(message), ended]);
      return (await within(limitMs, answer, `${of}.${member} did not answer`))?.body ?? [];
    } finally {
      this.pending.delete(fail);
    }
  }

  /** Tells the listener whether the service with this name is running, now and at every change. */
  async watchName(name: string, listener: (present: boolean) => void): Promise<void> {
    const known = this.watchers.get(name);
    if (known) {
      known.push(listener);
      listener(this.owners.has(name));
      return;
    }
    this.watchers.set(name, [listener]);
    await this.subscribe(
      `type='signal',sender='${BUS.name}',member='NameOwnerChanged',arg0='${name}'`,
      ({ sender, interface: from, member, body }) => {
        if (sender !== BUS.name || from !== BUS.interface || member !== 'NameOwnerChanged') return;
        const [changed, , owner] = body as [string, string, string];
        if (changed !== name) return;
        this.signalled.add(name);
        this.setOwner(name, owner);
      },
    );
    await this.findOwner(name);
  }

  /**
   * Listens to a signal of one object, or of all objects when the path is empty, until the returned function is
   * called.
   */
  async onSignal(
    from: BusTarget,
    member: string,
    listener: (...values: unknown[]) => void,
  ): Promise<() => void> {
    if (!this.watchers.has(from.name)) await this.watchName(from.name, () => {});
    const path = from.path === '' ? '' : `,path='${from.path}'`;
    return this.subscribe(
      `type='signal',sender='${from.name}',interface='${from.interface}',member='${member}'${path}`,
      (message) => {
        if (message.type !== dbus.MessageType.SIGNAL || message.sender !== this.owners.get(from.name)) return;
        if (message.interface !== from.interface || message.member !== member) return;
        if (from.path === '' || message.path === from.path) listener(...message.body);
      },
    );
  }

  /** Returns whether the service is running, or is started by the bus when it is called. */
  async offers(name: string): Promise<boolean> {
    const [owned] = await this.call(BUS, 'NameHasOwner', 's', [name]);
    return owned === true || this.starts(name);
  }

  async starts(name: string): Promise<boolean> {
    const [names] = await this.call(BUS, 'ListActivatableNames');
    return Array.isArray(names) && names.includes(name);
  }

  /** Receives the messages that match the rule, until the returned function is called. */
  private async subscribe(rule: string, handle: (message: Message) => void): Promise<() => void> {
    const subscription = { rule, handle };
    this.subscriptions.add(subscription);
    await this.call(BUS, 'AddMatch', 's', [rule]);
    return () => {
      this.subscriptions.delete(subscription);
      this.call(BUS, 'RemoveMatch', 's', [rule]).catch(() => {});
    };
  }

  private async findOwner(name: string): Promise<void> {
    const [owner = ''] = await this.call(BUS, 'GetNameOwner', 's', [name]).catch(() => []);
    // If the service has just started or ended, the signal about that is newer than this answer.
    if (!this.signalled.has(name)) this.setOwner(name, String(owner));
  }

  private prepare(connection: MessageBus): void {
    // The agent continues when the bus has ended. Then `send` throws, which would interrupt whatever repaints the tray.
    const send = connection.send.bind(connection);
    connection.send = (message) => {
      try {
        send(message);
      } catch (error) {
        if (!errorText(error).includes('stream is closed')) throw error;
      }
    };
    connection.on('message', (message) => {
      for (const { handle } of this.subscriptions) handle(message);
    });
    connection._connection.stream.once('close', () => {
      if (connection !== this.current) return;
      this.isOver = true;
      this.forgetServices();
    });
  }

  /** Called when the services of this bus are out of reach. */
  private forgetServices(): void {
    for (const fail of this.pending) fail(new Error('the message bus has ended'));
    for (const name of this.watchers.keys()) this.setOwner(name, '');
  }

  private setOwner(name: string, owner: string): void {
    if (owner === '') this.owners.delete(name);
    else this.owners.set(name, owner);
    for (const listener of this.watchers.get(name) ?? []) listener(owner !== '');
  }
}

/** Returns null when there is no such bus, or when it does not answer. */
export async function connectBus(address: string | null): Promise<Bus | null> {
  if (address === null) return null;
  const connection = await openConnection(address);
  return connection && new Bus(connection, address);
}

async function openConnection(address: string): Promise<MessageBus | null> {
  try {
    const connection = dbus.sessionBus({ busAddress: address });
    // Without an error listener, the end of the bus would end this process.
    connection.on('error', () => {});
    await within(CONNECT_LIMIT_MS, once(connection, 'connect'), 'no answer');
    return connection;
  } catch {
    return null;
  }
}

export function sessionAddress(): string | null {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: dir } = platformEnv;
  if (address) return address;
  return dir && existsSync(`${dir}/bus`) ? `unix:path=${dir}/bus` : null;
}

export function systemAddress(): string | null {
  const { DBUS_SYSTEM_BUS_ADDRESS: address } = platformEnv;
  const usual = '/run/dbus/system_bus_socket';
  return address || (existsSync(usual) ? `unix:path=${usual}` : null);
}
