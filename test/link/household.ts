/** An agent's tunnel between a simulated backend and a local server that does what a test says. */
import { once } from 'node:events';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { vi } from 'vitest';
import { WebSocketServer } from 'ws';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { FarEnd } from '../../household/backend/farEnd.js';
import { serveFarEnd } from '../../household/backend/farEnd.js';
import type { FakeShell } from '../../src/shell/fake.js';
import { createFakeShell } from '../../src/shell/fake.js';

const LIMIT_MS = 20_000;

export interface TunnelHousehold {
  backend: Backend;
  desktop: FakeShell;
  tunnel: typeof import('../../src/services/link/tunnel.js');
  auth: typeof import('../../src/session/auth.js');
  localServer: Server;
  close(): Promise<void>;
}

export async function startHousehold(
  serve: (request: IncomingMessage, response: ServerResponse) => void = (_, response) => void response.end(),
): Promise<TunnelHousehold> {
  const localServer = createServer(serve);
  // Port 0 lets the system pick a free port. It is known only once the server listens, which is
  // why this is awaited before address() is read.
  await new Promise<void>((resolve) => localServer.listen(0, '127.0.0.1', resolve));
  const backend = await startBackend();
  const desktop = createFakeShell();
  await backend.session.signIn(desktop.keychain);
  process.env.BACKEND_URL = backend.url;
  process.env.TREVIK_LOCAL_PORT = String((localServer.address() as AddressInfo).port);
  // Clears the module registry, so the imports below create new modules that see this household's
  // environment and share no state with an earlier one. A test must use the instances returned
  // here, or import its own after this call.
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  const auth = await import('../../src/session/auth.js');
  const tunnel = await import('../../src/services/link/tunnel.js');
  return {
    backend,
    desktop,
    tunnel,
    auth,
    localServer,
    async close() {
      // The tunnel stops first, so that it does not take the closing backend for a lost
      // connection.
      tunnel.stopTunnel();
      localServer.close();
      // close() only refuses new connections; those with a request in progress would stay open.
      localServer.closeAllConnections();
      await backend.close();
    },
  };
}

/** Looks again after every turn of the event loop, whatever clock the test runs on. */
export async function until<T>(look: () => T | null | undefined | false): Promise<T> {
  const startedAt = performance.now();
  for (;;) {
    const seen = look();
    if (seen) return seen;
    if (performance.now() - startedAt > LIMIT_MS) throw new Error(`never came true: ${look}`);
    await new Promise((resolve) => setImmediate(resolve));
  }
}

/** The newest socket, once the agent has taken the backend's `hello_ack` on it. */
export async function connected({
  backend,
  tunnel,
}: Pick<TunnelHousehold, 'backend' | 'tunnel'>): Promise<FarEnd> {
  tunnel.startTunnel();
  // There is no socket until the agent has dialled, so this keeps looking. One that is already
  // there ends the wait at once.
  const farEnd = await until(() => backend.tunnel.sockets.at(-1));
  await until(() => farEnd.messages.some(({ type }) => type === 'hello'));
  return farEnd;
}

/** The far end of a relay's socket that this agent serves. */
export async function attachRelay({ tunnel }: Pick<TunnelHousehold, 'tunnel'>): Promise<FarEnd> {
  const relay = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  await once(relay, 'listening');
  const agentsEnd = tunnel.dialSocket(`ws://127.0.0.1:${(relay.address() as AddressInfo).port}`, {});
  agentsEnd.on('open', () => tunnel.serveRelayLink(agentsEnd));
  // Nothing may be awaited between dialling and this line, because a connection event that fires
  // before anyone listens is lost.
  const [socket] = await once(relay, 'connection');
  // The server exists for this one socket and ends with it, so callers have no server to close.
  socket.on('close', () => relay.close());
  return serveFarEnd(socket);
}
