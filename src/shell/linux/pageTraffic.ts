/** Reports the network requests and responses of a page to a watcher, including those of its frames and workers. */
import type { JsonRecord } from '../../util/records.js';
import { asRecord } from '../../util/records.js';
import { runAll } from '../listeners.js';
import type { PageWatcher, WatchedResponse } from '../types.js';
import type { Browser, BrowserEvent } from './browser.js';
import { netErrorCode } from './netErrors.js';

type Headers = Record<string, string>;

/**
 * Watches the page with this target and session until the returned function is called. The browser reports some headers
 * in separate messages, before or after the request or response that they belong to.
 */
export async function watchTraffic(
  browser: Browser,
  targetId: string,
  pageSession: string,
  watcher: PageWatcher,
): Promise<() => void> {
  /** The session ids of the page, its frames and its workers. */
  const sessions = new Set([pageSession]);
  const requestHeaders = new Map<unknown, Headers>();
  const responseHeaders = new Map<unknown, Headers>();
  const incomplete = new Map<unknown, WatchedResponse>();
  /** The addresses of the requests for the page's own document. */
  const documents = new Map<unknown, string>();

  const isMainFrame = ({ type, frameId }: JsonRecord) => type === 'Document' && frameId === targetId;
  const tell = (call: () => void) => void runAll('page watcher', [call]);

  function noteRequest(params: JsonRecord): void {
    const { requestId, redirectResponse, redirectHasExtraInfo } = params;
    if (redirectResponse !== undefined)
      noteResponse({ ...params, response: redirectResponse, hasExtraInfo: redirectHasExtraInfo });
    const { url, method, headers } = asRecord(params.request);
    if (isMainFrame(params)) documents.set(requestId, String(url));
    const known = requestHeaders.get(requestId) ?? {};
    requestHeaders.set(requestId, Object.assign(known, headers));
    tell(() => watcher.onRequest?.({ url: String(url), method: String(method), headers: known }));
  }

  function noteResponse(params: JsonRecord): void {
    const { requestId, hasExtraInfo } = params;
    const { url, status, headers } = asRecord(params.response);
    const response: WatchedResponse = {
      url: String(url),
      status: Number(status),
      headers: headers as Headers,
      isMainFrame: isMainFrame(params),
      isForScript: params.type === 'XHR' || params.type === 'Fetch' || undefined,
    };
    const more = responseHeaders.get(requestId);
    if (more === undefined && hasExtraInfo === true) return void incomplete.set(requestId, response);
    responseHeaders.delete(requestId);
    tellResponse(response, more);
  }

  function tellResponse(response: WatchedResponse, more: Headers = {}): void {
    tell(() => watcher.onResponse?.({ ...response, headers: { ...response.headers, ...more } }));
  }

  function noteFailure({ requestId, errorText }: JsonRecord): void {
    const url = documents.get(requestId);
    const description = String(errorText);
    const code = netErrorCode(description);
    if (url !== undefined) tell(() => watcher.onLoadFailed?.({ url, code, description }));
    forget(requestId);
  }

  /** Keeps an incomplete response, because on a busy computer its headers arrive after the end of the request. */
  function forget(requestId: unknown): void {
    for (const known of [requestHeaders, responseHeaders, documents]) known.delete(requestId);
  }

  function take({ method, params, sessionId }: BrowserEvent): void {
    // When memory is short, the system ends the page's process, and the browser shows an error in its place.
    const hasCrashed = method === 'Inspector.targetCrashed' && sessionId === pageSession;
    if (hasCrashed || (method === 'Target.detachedFromTarget' && params.sessionId === pageSession))
      tell(() => watcher.onGone?.());
    if (sessionId === undefined || !sessions.has(sessionId)) return;
    const { requestId } = params;
    switch (method) {
      case 'Target.attachedToTarget':
        // A site's service worker also loads what other pages of the site request. The page reports its own requests.
        if (asRecord(params.targetInfo).type !== 'service_worker') sessions.add(String(params.sessionId));
        void watchSession(String(params.sessionId));
        break;
      case 'Network.requestWillBeSent':
        noteRequest(params);
        break;
      case 'Network.requestWillBeSentExtraInfo':
        // Add the headers to the existing object, because the watcher may have it already.
        requestHeaders.set(requestId, Object.assign(requestHeaders.get(requestId) ?? {}, params.headers));
        break;
      case 'Network.responseReceived':
        noteResponse(params);
        break;
      case 'Network.responseReceivedExtraInfo': {
        const response = incomplete.get(requestId);
        const headers = params.headers as Headers;
        incomplete.delete(requestId);
        if (response) tellResponse(response, headers);
        else responseHeaders.set(requestId, headers);
        break;
      }
      case 'Network.loadingFinished':
        forget(requestId);
        break;
      case 'Network.loadingFailed':
        noteFailure(params);
        break;
    }
  }

  /**
   * Starts watching a new frame or worker. It waits for this before it runs, so that no request is missed. The commands
   * take effect in their order, and a service worker answers none of them before the last.
   */
  async function watchSession(sessionId: string): Promise<void> {
    const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
    // Ignore errors: some workers do not support all commands, or have ended already.
    await Promise.all([
      browser.send('Network.enable', { maxTotalBufferSize: 0 }, sessionId).catch(() => {}),
      browser.send('Target.setAutoAttach', attach, sessionId).catch(() => {}),
      browser.send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => {}),
    ]);
  }

  const stopListening = browser.listen(take);
  void browser.ended.then(() => tell(() => watcher.onGone?.()));
  await watchSession(pageSession);
  return () => {
    stopListening();
    watcher = {};
  };
}
