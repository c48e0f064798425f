/** Repeats away viewers' requests on this agent's own local server. Of the address only the path is the viewer's. */
import type { IncomingMessage } from 'node:http';
import { request } from 'node:http';
import { LOCAL_PORT } from '../core/localPort.js';
import type { AwayPath } from './streamPath.js';
import { PATH_HEADER } from './streamPath.js';

export const LOCAL_LIMIT_MS = 30_000;

/** The local server did not begin an answer. */
export class NoAnswerError extends Error {}

/**
 * Resolves with an answer of any status as soon as its head is there. The signal closes the connection at any time.
 * The label says by which way the request came; a label among the viewer's headers never counts.
 */
export function askLocalServer(
  label: AwayPath,
  { method, path, headers }: { method: string; path: string; headers: Record<string, string> },
  signal: AbortSignal,
): Promise<IncomingMessage> {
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
