/** The one way out of our pages: `window.trevik`, whose members reach one named channel each. */
import { randomUUID } from 'node:crypto';
import { asRecord, errorText } from '../../services/util/records.js';
import { redact } from '../../services/util/redact.js';
import { runAll } from '../listeners.js';
import type { BridgeMember } from '../types.js';

/** The name under which the browser lends a page its way out; the script below takes it away before the page runs. */
export const BINDING = '__trevikSend';

/** What a page sends when its window loses the keyboard focus. */
export const BLUR = 'blur';

/** Messages to a page travel as an event that only the script below knows by name. */
const EVENT = `trevik-${randomUUID()}`;

export class Bridge {
  private members: BridgeMember[] = [];
  private readonly handlers = new Map<string, (...args: unknown[]) => unknown>();

  setMembers(members: BridgeMember[]): void {
    this.members = members;
  }

  on(channel: string, handler: (...args: unknown[]) => unknown): void {
    this.handlers.set(channel, handler);
  }

  /** Runs in every document of our windows before the document's own scripts. */
  script(origin: string): string {
    const given = {
      binding: BINDING,
      blur: BLUR,
      event: EVENT,
      origin,
      platform: process.platform,
      members: this.members,
    };
    return `(${INSTALL})(${JSON.stringify(given)})`;
  }

  /** The script that hands a message to a page. */
  delivery(message: { channel: string } | Answer): string {
    return `dispatchEvent(new CustomEvent(${JSON.stringify(EVENT)}, { detail: ${JSON.stringify(message)} }))`;
  }

  /** Takes a page's call; null when it expects no answer. Only channels of the members are reached. */
  async take(payload: string): Promise<Answer | null> {
    const { call, channel, args } = asRecord(JSON.parse(payload));
    const member = this.members.find((other) => other.channel === channel && other.kind !== 'listen');
    const handler = member && this.handlers.get(member.channel);
    const values = Array.isArray(args) ? args : [];
    if (typeof call !== 'number') {
      if (handler) runAll(`${channel}`, [handler], ...values);
      return null;
    }
    try {
      if (!handler) throw new Error(`nothing answers ${channel}`);
      return { call, ok: true, value: await handler(...values) };
    } catch (error) {
      return { call, ok: false, value: redact(errorText(error)) };
    }
  }
}

export interface Answer {
  call: number;
  ok: boolean;
  value: unknown;
}

/** A text, not a function: it runs in the page, where nothing of this module exists. */
const INSTALL = `({ binding, blur, event, origin, platform, members }) => {
  const send = window[binding];
  delete window[binding];
  if (location.origin !== origin || window !== top) return;
  const calls = new Map();
  const listeners = [];
  let lastCall = 0;
  addEventListener(event, ({ detail }) => {
    if ('channel' in detail) {
      for (const [channel, callback] of listeners) if (channel === detail.channel) callback();
      return;
    }
    const waiting = calls.get(detail.call);
    calls.delete(detail.call);
    if (detail.ok) waiting?.resolve(detail.value);
    else waiting?.reject(new Error(detail.value));
  });
  addEventListener('blur', () => send(blur));
  const kinds = {
    invoke: (channel) => (...args) => new Promise((resolve, reject) => {
      lastCall += 1;
      calls.set(lastCall, { resolve, reject });
      send(JSON.stringify({ call: lastCall, channel, args }));
    }),
    send: (channel) => (...args) => void send(JSON.stringify({ channel, args })),
    listen: (channel) => (callback) => void listeners.push([channel, callback]),
  };
  const bridge = { platform };
  for (const { name, channel, kind } of members) bridge[name] = kinds[kind](channel);
  Object.defineProperty(window, 'trevik', { value: Object.freeze(bridge), enumerable: true });
}`;
