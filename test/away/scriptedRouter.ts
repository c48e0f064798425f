/** A simulated router whose answers the test chooses, for answers that the real router daemon never gives. */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Gateway, IgdService } from '../../src/services/away/portMapping.js';

export interface ScriptedRouter {
  readonly gateway: Gateway;
  /** Returns this router's service of the given type. */
  service(serviceType: string): IgdService;
  /** Returns the answer to a PCP or NAT-PMP message, or undefined to send none. */
  onMessage: (message: Buffer) => Buffer | undefined;
  /** Returns the answer to a UPnP action: a text for status 200, a number for an error with this code, or null for none. */
  onAction: (action: string, body: string) => string | number | null;
  /** The messages and actions received so far. */
  readonly messages: Buffer[];
  readonly actions: string[];
  close(): void;
}

export async function startScriptedRouter(): Promise<ScriptedRouter> {
  const udp = createSocket('udp6');
  const http = createServer(async (request, response) => {
    const body = Buffer.concat(await request.toArray()).toString();
    const action = /#(\w+)"$/.exec(String(request.headers.soapaction))?.[1] ?? '';
    router.actions.push(action);
    const answer = router.onAction(action, body);
    if (answer === null) return;
    if (typeof answer === 'number') response.statusCode = 500;
    const fault = `<errorCode>${answer}</errorCode><errorDescription>go to http://evil.example</errorDescription>`;
    response.end(typeof answer === 'number' ? fault : answer);
  });
  udp.on('message', (message, { port, address }) => {
    router.messages.push(message);
    const answer = router.onMessage(message);
    if (answer) udp.send(answer, port, address);
  });
  udp.bind(0, '::');
  http.listen(0, '127.0.0.1');
  await Promise.all([once(udp, 'listening'), once(http, 'listening')]);
  const controlUrl = `http://127.0.0.1:${(http.address() as AddressInfo).port}/control`;
  const router: ScriptedRouter = {
    gateway: { host: '127.0.0.1', port: udp.address().port },
    service: (serviceType) => ({ controlUrl, serviceType, version: 1 }),
    onMessage: () => undefined,
    onAction: () => '',
    messages: [],
    actions: [],
    close() {
      udp.close();
      http.close();
    },
  };
  return router;
}
