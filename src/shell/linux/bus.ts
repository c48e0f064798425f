/** Connects to the desktop's message buses (D-Bus): calls with a time limit, signals, and the presence of services. */

import { once } from 'node:events';
import { existsSync } from 'node:fs';
import type { Message, MessageBus } from 'dbus-next';
import dbus from 'dbus-next';
import { platformEnv } from '../../config.js';
import { errorText } from '../../util/records.js';
import { within } from '../../util/within.js';

declare module 'dbus-next' {
  interface MessageBus {
    /** The connection's own name on the bus; the package's types leave it out. */
    readonly name: string;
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

export class Bus {
  readonly connection: MessageBus;
  /** The owner of each watched name. Signals of other senders are ignored. */
  private readonly owners = new Map<string, string>();
  private readonly watchers = new Map<string, ((present: boolean) => void)[]>();

  constructor(connection: MessageBus) {
    this.connection = connection;
    connection.setMaxListeners(0); // every awaited signal adds a listener
    // The agent continues when the bus has ended. Then `send` throws, which would interrupt whatever repaints the tray.
    const send = connection.send.bind(connection);
    connection.send = (message) => {
      try {
        send(message);
      } catch (error) {
        if (!errorText(error).includes('stream is closed')) throw error;
      }
    };
    connection.on('message', ({ sender, interface: from, member, body }) => {
      if (sender !== BUS.name || from !== BUS.interface || member !== 'NameOwnerChanged') return;
      const [name, , owner] = body as [string, string, string];
      if (this.watchers.has(name)) this.setOwner(name, owner);
    });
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
    const message = new dbus.Message({ destination, path, interface: of, member, signature, body });
    const reply = await within(limitMs, this.connection.call(message), `${of}.${member} did not answer`);
    return reply?.body ?? [];
  }

  /** Tells the listener whether the service with this name is running, now and at every change. */
  async watchName(name: string, listener: (present: boolean) => void): Promise<void> {
    const known = this.watchers.get(name);
    if (known) {
      known.push(listener);
      listener(this.owners.has(name));
      return;
    }
    let wasSignalled = false;
    const noteSignal = () => {
      wasSignalled = true;
    };
    this.watchers.set(name, [noteSignal, listener]);
    await this.call(BUS, 'AddMatch', 's', [
      `type='signal',sender='${BUS.name}',member='NameOwnerChanged',arg0='${name}'`,
    ]);
    const [owner = ''] = await this.call(BUS, 'GetNameOwner', 's', [name]).catch(() => []);
    // If the service has just started or ended, the signal about that is newer than this answer.
    if (!wasSignalled) this.setOwner(name, String(owner));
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
    const handle = (message: Message) => {
      if (message.type !== dbus.MessageType.SIGNAL || message.sender !== this.owners.get(from.name)) return;
      if (message.interface !== from.interface || message.member !== member) return;
      if (from.path === '' || message.path === from.path) listener(...message.body);
    };
    this.connection.on('message', handle);
    const path = from.path === '' ? '' : `,path='${from.path}'`;
    const rule = `type='signal',sender='${from.name}',interface='${from.interface}',member='${member}'${path}`;
    await this.call(BUS, 'AddMatch', 's', [rule]);
    return () => {
      this.connection.off('message', handle);
      this.call(BUS, 'RemoveMatch', 's', [rule]).catch(() => {});
    };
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

  private setOwner(name: string, owner: string): void {
    if (owner === '') this.owners.delete(name);
    else this.owners.set(name, owner);
    for (const listener of this.watchers.get(name) ?? []) listener(owner !== '');
  }
}

/** Returns null when there is no such bus, or when it does not answer. */
export async function connectBus(address: string | null): Promise<Bus | null> {
  if (address === null) return null;
  try {
    const connection = dbus.sessionBus({ busAddress: address });
    // Without an error listener, the end of the bus would end this process. Later calls fail with a timeout.
    connection.on('error', () => {});
    await within(CONNECT_LIMIT_MS, once(connection, 'connect'), 'no answer');
    return new Bus(connection);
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
