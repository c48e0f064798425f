/** One page of the browser: commands to it, what it asks of the network, scripts run in it. */
import type { JsonRecord } from '../../services/util/records.js';
import { asRecord, errorText } from '../../services/util/records.js';
import type { Browser } from './browser.js';

export interface PageAnswer {
  status: number;
  headers: { name: string; value: string }[];
  body: Buffer;
}

export interface PageRequest {
  url: string;
  /** "Document", "Image" and the like. */
  kind: string;
}

type Listener = (params: JsonRecord) => void;

export class Page {
  /** Settles when the page has closed, or its browser ended. */
  readonly ended: Promise<void>;
  readonly sessionId: string;
  private readonly browser: Browser;
  private readonly listeners = new Map<string, Set<Listener>>();

  constructor(browser: Browser, sessionId: string) {
    this.browser = browser;
    this.sessionId = sessionId;
    const closed = new Promise<void>((resolve) => {
      const stopListening = browser.listen(({ method, params, sessionId: from }) => {
        if (from === sessionId) for (const listener of this.listeners.get(method) ?? []) listener(params);
        if (method !== 'Target.detachedFromTarget' || params.sessionId !== sessionId) return;
        stopListening();
        resolve();
      });
    });
    this.ended = Promise.race([closed, browser.ended]);
  }

  send(method: string, params: JsonRecord = {}): Promise<JsonRecord> {
    return this.browser.send(method, params, this.sessionId);
  }

  /** Hears one kind of the page's events until the answer is called. */
  on(method: string, listener: Listener): () => void {
    const listeners = this.listeners.get(method) ?? new Set();
    this.listeners.set(method, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  /** Answers everything that the page asks for: with a file, from the network ("network"), or not at all (null). */
  async serve(answer: (request: PageRequest) => Promise<PageAnswer | 'network' | null>): Promise<void> {
    this.on('Fetch.requestPaused', (params) => {
      const { requestId, resourceType } = params;
      const url = String(asRecord(params.request).url);
      answer({ url, kind: String(resourceType) })
        .catch((error) => {
          console.warn(`[shell] a page's file could not be read: ${errorText(error)}`);
          return null;
        })
        .then((given) => {
          if (given === 'network') return this.send('Fetch.continueRequest', { requestId });
          if (given === null)
            return this.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
          const { status, headers, body } = given;
          return this.send('Fetch.fulfillRequest', {
            requestId,
            responseCode: status,
            responseHeaders: headers,
            body: body.toString('base64'),
          });
        })
        .catch(() => {}); // the page has gone meanwhile
    });
    await this.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
  }

  /** Runs a script as if the user had just clicked, and answers its value; rejects when it throws. */
  async run(script: string, contextId?: number): Promise<unknown> {
    const outcome = await this.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      userGesture: true,
      returnByValue: true,
      contextId,
    });
    if (outcome.exceptionDetails !== undefined)
      throw new Error(String(asRecord(asRecord(outcome.exceptionDetails).exception).description));
    return asRecord(outcome.result).value;
  }
}
