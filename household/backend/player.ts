/** The dashboard's page for watching: `/watch?recorder=<address of the agent's local server>`. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Router } from './router.js';

/**
 * Reads the page once at registration, so a missing page fails at startup, while the script is
 * read again for each request. Both routes are open because a browser loads them without a bearer
 * token.
 */
export function addPlayerRoutes(router: Router): void {
  const page = readFileSync(new URL('player.html', import.meta.url), 'utf8');
  const hls = createRequire(import.meta.url).resolve('hls.js/dist/hls.min.js');
  const headers = { 'content-type': 'text/javascript' };
  router.route('GET /watch', () => ({ body: page }), { open: true });
  router.route('GET /hls.js', () => ({ headers, body: readFileSync(hls, 'utf8') }), { open: true });
}
