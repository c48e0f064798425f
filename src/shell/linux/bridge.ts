/** Connects the agent's pages with the agent: in a page, each member of `window.trevik` calls one named channel. */
import { randomUUID } from 'node:crypto';
import { asRecord, errorText } from '../../util/records.js';
import { redact } from '../../util/redact.js';
import { runAll } from '../listeners.js';
import type { BridgeMember } from '../types.js';

/**
 * The name of the function that the browser adds to a page. The script below removes it before the page's scripts
 * run.
 */
export const BINDING = '__trevikSend';

/** The message of a page whose window has lost the keyboard focus. */
export const BLUR = 'blur';

/** The name of the event that delivers messages to a page. Only the script below knows it. */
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

  /** Returns the script that runs in every document of the agent's windows, before the document's own scripts. */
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

  /** Returns the script that delivers a message to a page. */
  delivery(message: { channel: string } | Answer): string {
    return `dispatchEvent(new CustomEvent(${JSON.stringify(EVENT)}, { detail: ${JSON.stringify(message)} }))`;
  }

  /**
   * Handles a page's call and returns the answer, or null when the page expects none. Only the members' channels can
   * be called.
   */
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

/** The source of a function that runs in the page. It cannot use anything of this module. */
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
