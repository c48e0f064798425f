/**
 * The agent's only HTTP server. Players at home connect to it, and all requests from away are forwarded to
 * it.
 */
import type { Server } from 'node:http';
import { createServer } from 'node:http';
import { LOCAL_PORT } from '../core/localPort.js';
import { startSpaceWatch, stopSpaceWatch } from '../library/cacheSpace.js';
import { startDownloadSweeper, stopDownloadSweeper } from '../library/downloadCache.js';
import { startCacheSweeper, stopCacheSweeper } from '../library/hlsCache.js';
import { setLocalPortTaken } from '../viewers/localRequest.js';
import { handleRequest } from './localServer/dispatch.js';

export { M3U_LOCAL_ONLY_BODY, pathBarsM3u } from './localServer/playlistSources.js';

let server: Server | null = null;

/**
 * Starts the server. If the port is in use there is no retry here: the watchdog restarts the server when it
 * does not answer.
 */
export function startLocalServer(): void {
  if (server !== null) return;
  const started = createServer((req, res) => {
    // Without this, a player with an open connection would stay with the stopped server.
    if (server !== started) res.shouldKeepAlive = false;
    handleRequest(req, res);
  });
  server = started;
  startCacheSweeper();
  startDownloadSweeper();
  startSpaceWatch();
  started.on('error', (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EADDRINUSE') return console.error('[localServer] Server error', error);
    setLocalPortTaken(true);
    console.error(`[localServer] Port ${LOCAL_PORT} already in use — skipping local server.`);
  });
  started.listen(LOCAL_PORT, '0.0.0.0', () => {
    setLocalPortTaken(false);
    console.log(`[localServer] Listening on http://localhost:${LOCAL_PORT}`);
  });
}

/** Stops accepting connections; requests in progress continue. */
export function stopLocalServer(): void {
  server?.close(() => console.log('[localServer] Stopped.'));
  server = null;
  stopCacheSweeper();
  stopDownloadSweeper();
  stopSpaceWatch();
}
