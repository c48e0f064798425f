/** Forwards requests of viewers away from home to the agent's local server. */
import type { IncomingMessage } from 'node:http';
import { request } from 'node:http';
import { LOCAL_PORT } from '../core/localPort.js';
import type { AwayPath } from './streamPath.js';
import { PATH_HEADER } from './streamPath.js';

export const LOCAL_LIMIT_MS = 30_000;

/** Thrown when the local server does not answer. */
export class NoAnswerError extends Error {}

let isPortTaken = false;

/**
 * Set while another program has the local server's port. It can be the agent of another user of this computer, which
 * would show this household's viewers the recordings of that user.
 */
export function setLocalPortTaken(taken: boolean): void {
  isPortTaken = taken;
}

export function isLocalPortTaken(): boolean {
  return isPortTaken;
}

/**
 * Resolves with the response as soon as its head has arrived, whatever its status. The signal closes the connection.
 * `label` tells the local server by which path the request came. It replaces a label in the viewer's headers.
 */
export function askLocalServer(
  label: AwayPath,
  { method, path, headers }: { method: string; path: string; headers: Record<string, string> },
  signal: AbortSignal,
): Promise<IncomingMessage> {
  if (isPortTaken) return Promise.reject(new NoAnswerError(`another program has port ${LOCAL_PORT}`));
  const passedOn = Object.entries(headers)
    .map(([name, value]) => [name.toLowerCase(), value])
    .filter(([name]) => name !== 'host');
  return new Promise((resolve, reject) => {
    const asked = request({
      host: '127.0.0.1',
      port: LOCAL_PORT,
      agent: false,
      method,
      path,
      headers: { ...Object.fromEntries(passedOn), [PATH_HEADER]: label },
    });
    signal.addEventListener('abort', () => asked.destroy(signal.reason), { once: true });
    asked.on('response', resolve);
    asked.on('error', (error) => reject(new NoAnswerError(error.message)));
    asked.end();
  });
}
