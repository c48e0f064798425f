/** Serves the agent's own pages to its windows, from the application's files. These pages cannot reach the network. */
import { readFile } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isInside } from '../../util/isInside.js';
import type { PageAnswer } from './page.js';

/** The origin of the agent's pages. The host does not exist, so requests to it never leave this computer. */
export const PAGE_ORIGIN = 'https://app.korva.invalid';

/** The folder of the agent's pages. */
export const PAGES = fileURLToPath(new URL('../../../assets/ui', import.meta.url));

/** Files from outside that folder, which the pages load from `lib/`. */
const LIBRARY: Record<string, string> = {
  'icon.png': 'assets/icon.png',
  'morphdom.js': 'node_modules/morphdom/dist/morphdom-esm.js',
  'inter-400.woff2': 'node_modules/@fontsource/inter/files/inter-latin-400-normal.woff2',
  'inter-600.woff2': 'node_modules/@fontsource/inter/files/inter-latin-600-normal.woff2',
  'plex-mono.woff2': 'node_modules/@fontsource/ibm-plex-mono/files/ibm-plex-mono-latin-400-normal.woff2',
};
const ROOT = fileURLToPath(new URL('../../..', import.meta.url));
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
};

/** Returns the response for a page's request: the file, or 404 when there is none. */
export async function readPageFile(
  dir: string,
  url: string,
  imagesFrom: string | undefined,
): Promise<PageAnswer> {
  const { pathname } = new URL(url);
  const library = pathname.startsWith('/lib/') ? LIBRARY[pathname.slice('/lib/'.length)] : undefined;
  const path = resolve(library ? join(ROOT, library) : join(dir, decodeURIComponent(pathname)));
  const type = TYPES[extname(path)];
  const isAllowed = type !== undefined && (library !== undefined || isInside(dir, path));
  const body = isAllowed ? await readFile(path).catch(() => null) : null;
  if (type === undefined || body === null) return { status: 404, headers: [], body: Buffer.alloc(0) };
  const policy = [
    "default-src 'none'; script-src 'self'; style-src 'self'; font-src 'self'",
    `img-src 'self' ${imagesFrom ?? ''}`,
    "base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
  ].join('; ');
  const headers = [
    { name: 'content-type', value: type },
    { name: 'content-security-policy', value: policy },
    { name: 'cache-control', value: 'no-store' },
  ];
  return { status: 200, headers, body };
}
