/** Controls one page of the browser: sends commands, answers its network requests and runs scripts in it. */
import type { JsonRecord } from '../../util/records.js';
import { asRecord, errorText } from '../../util/records.js';
import type { Browser } from './browser.js';

export interface PageAnswer {
  status: number;
  headers: { name: string; value: string }[];
  body: Buffer;
}

export interface PageRequest {
  url: string;
  /** The browser's word for the type of the resource, such as "Document" or "Image". */
  kind: string;
}

type Listener = (params: JsonRecord) => void;

export class Page {
  /** Resolves when the page has closed or its browser has ended. */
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

  /** Calls the listener for one type of the page's events, until the returned function is called. */
  on(method: string, listener: Listener): () => void {
    const listeners = this.listeners.get(method) ?? new Set();
    this.listeners.set(method, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  /**
   * Decides about every request of the page: `answer` returns the response, "network" to let it pass, or null to
   * block it.
   */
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
        .catch(() => {}); // the page was closed in the meantime
    });
    await this.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
  }

  /** Runs a script as if the user had just clicked, and returns its value. Rejects when the script throws. */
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
