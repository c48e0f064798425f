/** Lets the demo's page watch from away: the simulated dashboard connects to the agent like a player on the internet. */
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { request } from 'node:https';
import { buffer } from 'node:stream/consumers';
import type { TLSSocket } from 'node:tls';
import { asRecord } from '../../src/util/records.js';
import type { Backend } from '../backend/backend.js';
import type { Answer } from '../backend/router.js';

export function addAwayRoutes(backend: Backend): void {
  /** Returns what the agent has reported about its listener. The first report comes with the second heartbeat. */
  const reported = () => asRecord(backend.received('POST /system/heartbeat').at(-1)?.body.direct);

  backend.route('GET /demo/away', () => ({ body: { ready: Boolean(reported().certFingerprint256) } }), {
    open: true,
  });
  backend.route(
    'GET /demo/away/stream/:channel/:file',
    ({ path, query }) => askRecorder(`${path.replace('/demo/away', '')}?${query}`),
    { open: true },
  );

  async function askRecorder(path: string): Promise<Answer> {
    const { port, certFingerprint256 } = reported();
    const asked = request({
      host: '127.0.0.1',
      port: Number(port),
      path,
      headers: { authorization: `Bearer ${backend.direct.ticket()}` },
      agent: false,
      rejectUnauthorized: false, // checked below: the certificate must be the reported one
    });
    asked.on('socket', (socket) =>
      socket.on('secureConnect', () => {
        const { fingerprint256 } = (socket as TLSSocket).getPeerCertificate();
        if (fingerprint256 !== certFingerprint256) asked.destroy(new Error('this is not the recorder'));
      }),
    );
    const [answer] = (await once(asked.end(), 'response')) as [IncomingMessage];
    const type = answer.headers['content-type'] ?? 'application/octet-stream';
    return { status: answer.statusCode, headers: { 'content-type': type }, body: await buffer(answer) };
  }
}
