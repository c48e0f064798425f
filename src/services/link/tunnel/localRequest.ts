/** How away viewers' requests reach this agent's own local server, and nothing else: of an address only the path is theirs. */
import type { IncomingMessage } from 'node:http';
import { request } from 'node:http';
import { LOCAL_PORT } from '../../core/localPort.js';
import type { AwayPath } from '../../viewers/streamPath.js';
import { PATH_HEADER } from '../../viewers/streamPath.js';
import type { HeaderMap } from '../tunnelV2.js';
import { lowercaseHeaders } from '../tunnelV2.js';

export const LOCAL_LIMIT_MS = 30_000;

/** The local server did not begin an answer. */
export class NoAnswerError extends Error {}

/**
 * Answers with any status as soon as its head is there. The signal closes the connection at any time.
 * The label says by which way the request came; a label that the viewer sent never counts.
 */
export function askLocalServer(
  label: AwayPath,
  { method, path, headers }: { method: string; path: string; headers: HeaderMap },
  signal: AbortSignal,
): Promise<IncomingMessage> {
  const { host: _, ...passedOn } = lowercaseHeaders(headers);
  return new Promise((resolve, reject) => {
    const asked = request({
      host: '127.0.0.1',
      port: LOCAL_PORT,
      agent: false,
      method,
      path,
      headers: { ...passedOn, [PATH_HEADER]: label },
    });
    signal.addEventListener('abort', () => asked.destroy(signal.reason), { once: true });
    asked.on('response', resolve);
    asked.on('error', (error) => reject(new NoAnswerError(error.message)));
    asked.end();
  });
}
