/** Tests requests to the backend over a connection that loses packets, and beside a proxy that the HTTP client cannot use. */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import { askBackend } from '../../src/session/http.js';

test('reaches the backend when the environment names a SOCKS proxy', async () => {
  const server = createServer((_req, res) => res.end('{"status":"ok"}')).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  vi.stubEnv('ALL_PROXY', 'socks5://127.0.0.1:1');
  // The module imported at the top was loaded before ALL_PROXY was set. After this reset, the
  // import below evaluates it again, now with the proxy in the environment.
  vi.resetModules();
  const http = await import('../../src/session/http.js');
  const answer = await http.askBackend('GET', `http://127.0.0.1:${port}/`, { timeoutMs: 15_000 });
  expect(answer.status).toBe(200);
  vi.unstubAllEnvs();
  server.close();
});

test('a home without IPv6 reaches a backend that has an IPv6 address, too, when the first packet gets lost', async () => {
  const server = createServer((_req, res) => res.end('{"status":"ok"}')).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  // The set holds source ports. The first SYN from port 40000, say, is not in it, so the rule adds
  // the port and drops the packet. The repeated SYN comes from the same port, is found in the set
  // and passes. A client that gives up early and opens a socket on another port loses its first
  // packet again.
  const loseFirstPackets = `table inet slow {
    set seen { type inet_service; flags dynamic; size 999; }
    chain input {
      type filter hook input priority 0;
      tcp dport ${port} tcp flags syn tcp sport != @seen add @seen { tcp sport } drop
    }
  }`;
  execFileSync('nft', [loseFirstPackets], { env: { PATH: `${process.env.PATH}:/usr/sbin` } });
  const answer = await askBackend('GET', `http://both-families.test:${port}/`, { timeoutMs: 15_000 });
  expect(answer).toEqual({ status: 200, body: { status: 'ok' } });
  server.close();
});
