/*
 * Runs ffmpeg against a local server that plays both the proxy and the tuner, and tells the two
 * roles apart by the form of the requested address. The first run goes through the proxy, and
 * after `bypassProxy` the second goes straight to the device. The proxy settings live in the
 * environment of this process, which ffmpeg inherits when it is started.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { bypassProxy } from '../../src/services/tuners/proxyBypass.js';

// Later tests and their child processes would otherwise inherit these settings.
afterEach(() => {
  for (const name of ['http_proxy', 'no_proxy', 'NO_PROXY']) delete process.env[name];
});

test('ffmpeg connects to a tuner directly although the environment names a proxy', async () => {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    // A proxy would receive the full address, the device receives only the path.
    asked.push(request.url ?? '');
    response.writeHead(404).end();
  }).listen(0, '0.0.0.0');
  // The port is known only once the server listens, because port 0 lets the system choose a free
  // one.
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  // Waits for ffmpeg to end whatever its exit code, since the 404 makes it fail in both runs.
  const tune = () =>
    once(spawn('ffmpeg', ['-i', `http://127.0.0.9:${port}/auto/v7.1`], { stdio: 'ignore' }), 'close');

  process.env.http_proxy = `http://127.0.0.1:${port}`;
  process.env.NO_PROXY = 'intranet.example';
  await tune();
  bypassProxy(['127.0.0.8', '127.0.0.9']);
  await tune();
  // An address that was already added must not appear a second time, and the entry that the user
  // had set must stay in front.
  bypassProxy(['127.0.0.9']);
  expect(asked).toEqual([`http://127.0.0.9:${port}/auto/v7.1`, '/auto/v7.1']);
  expect(process.env.no_proxy).toBe('intranet.example,127.0.0.8,127.0.0.9');
  server.close();
});
