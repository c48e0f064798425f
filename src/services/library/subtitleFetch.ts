/** Downloads a subtitle that the backend has chosen and saves it beside its video. */
import type { IncomingMessage } from 'node:http';
import { get } from 'node:https';
import { dirname, join, parse } from 'node:path';
import { config } from '../../config.js';
import type { JsonRecord } from '../../util/records.js';
import { errorCode } from '../../util/records.js';
import { lstat, realpath, rm, writeFile } from '../core/drives.js';
import { assertPathUnderEnabledFolder } from './libraryFolders.js';
import { resolveItemSourcePath } from './libraryMaps.js';
import { registerSidecar } from './libraryScanner.js';

export type RefusalCode =
  | 'failed'
  | 'untrusted_url'
  | 'unknown_item'
  | 'exists'
  | 'download_failed'
  | 'too_large'
  | 'not_text'
  | 'not_writable';

export type SubtitleFetchResult = { type: 'library:subtitle_fetch_result'; requestId: string } & (
  | {
      ok: true;
      /** Null when the file was saved but the backend does not list it. */
      subtitleId: string | null;
    }
  | { ok: false; error: RefusalCode }
);

/** Thrown when a subtitle cannot be saved. The backend receives the code. */
export class FetchRefusal extends Error {
  readonly code: RefusalCode;

  constructor(code: RefusalCode) {
    super(code);
    this.code = code;
  }
}

const MAX_BYTES = 5 * 1024 * 1024;
const TIMEOUT_MS = 30_000; // of inactivity
const MAX_REDIRECTS = 3;
const USER_AGENT = 'KORVA v1.0';

/** Saves the subtitle and returns the answer for the backend. Returns null if the message has no valid `requestId`. */
export async function answerSubtitleFetch(message: JsonRecord): Promise<SubtitleFetchResult | null> {
  const { requestId, itemId, language, url } = message;
  if (typeof requestId !== 'string' || requestId === '' || requestId.length > 64) return null;
  const result = { type: 'library:subtitle_fetch_result', requestId } as const;
  try {
    return { ...result, ok: true, subtitleId: await fetchSubtitle(itemId, language, url) };
  } catch (error) {
    return { ...result, ok: false, error: error instanceof FetchRefusal ? error.code : 'failed' };
  }
}

async function fetchSubtitle(itemId: unknown, language: unknown, url: unknown): Promise<string | null> {
  if (typeof itemId !== 'string' || !/^[A-Za-z0-9-]{1,64}$/.test(itemId)) throw new FetchRefusal('failed');
  if (typeof language !== 'string' || !/^[a-z]{2}$/.test(language)) throw new FetchRefusal('failed');
  if (!isTrustedSubtitleUrl(url)) throw new FetchRefusal('untrusted_url');
  const sourcePath = await resolveItemSourcePath(itemId);
  const videoPath = sourcePath && (await assertPathUnderEnabledFolder(sourcePath));
  if (!videoPath) throw new FetchRefusal('unknown_item');

  const name = `${parse(videoPath).name}.${language}.srt`;
  const target = join(dirname(videoPath), name);
  if (await lstat(target).catch(() => null)) throw new FetchRefusal('exists');
  const bytes = await download(url);
  if (!looksLikeSubtitle(bytes)) throw new FetchRefusal('not_text');
  await writeNew(target, bytes);

  // Register the path that a scan would use, which can contain a link. Otherwise the next scan would replace the row.
  const scanned = join(dirname(sourcePath), name);
  const isSameFile = (await realpath(scanned).catch(() => null)) === target;
  const subtitleId = await registerSidecar(itemId, videoPath, isSameFile ? scanned : target);
  const row = subtitleId ?? 'not registered';
  console.log(`[subtitleFetch] saved ${name} for item ${itemId} (${bytes.length} B) → ${row}`);
  return subtitleId;
}

/** Returns true for an HTTPS address on a domain of the subtitle service or on a subdomain. */
export function isTrustedSubtitleUrl(raw: unknown): raw is string {
  if (typeof raw !== 'string' || !URL.canParse(raw)) return false;
  const { protocol, hostname } = new URL(raw);
  const domains = config.subtitleHosts.toLowerCase().split(',');
  return protocol === 'https:' && domains.some((domain) => isInDomain(hostname, domain.trim()));
}

function isInDomain(host: string, domain: string): boolean {
  return domain !== '' && (host === domain || host.endsWith(`.${domain}`));
}

/** Looks for the arrow between the two times of a subtitle. A zero byte means that the file is UTF-16 or not text. */
export function looksLikeSubtitle(bytes: Buffer): boolean {
  return !bytes.includes(0) && bytes.includes('-->');
}

/** Downloads a file. `redirects` is the number of redirects so far. Rejects with a `FetchRefusal`. */
export async function download(address: string, redirects = 0): Promise<Buffer> {
  if (!isTrustedSubtitleUrl(address)) throw new FetchRefusal('untrusted_url');
  const response = await request(address);
  const { statusCode = 0 } = response;
  if (statusCode === 200) return readBody(response);
  response.destroy();
  const location = statusCode >= 300 && statusCode <= 399 ? response.headers.location : undefined;
  if (!location || !URL.canParse(location, address) || redirects === MAX_REDIRECTS)
    throw new FetchRefusal('download_failed');
  return download(new URL(location, address).href, redirects + 1);
}

function request(address: string): Promise<IncomingMessage> {
  const url = new URL(address);
  url.username = ''; // otherwise it would be sent as a login
  url.password = '';
  return new Promise((resolve, reject) => {
    const options = { agent: false, timeout: TIMEOUT_MS, headers: { 'User-Agent': USER_AGENT } };
    const sent = get(url, options, resolve);
    sent.on('timeout', () => sent.destroy());
    sent.on('error', () => reject(new FetchRefusal('download_failed')));
  });
}

async function readBody(response: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  try {
    for await (const chunk of response) {
      chunks.push(chunk);
      bytes += chunk.length;
      if (bytes > MAX_BYTES) throw new FetchRefusal('too_large'); // leaving the loop also ends the request
    }
  } catch (error) {
    throw error instanceof FetchRefusal ? error : new FetchRefusal('download_failed');
  }
  return Buffer.concat(chunks);
}

/** Creates the file. Rejects if the name is already in use, even by a broken link. */
async function writeNew(path: string, bytes: Buffer): Promise<void> {
  try {
    await writeFile(path, bytes, { flag: 'wx' });
  } catch (error) {
    if (errorCode(error) === 'EEXIST') throw new FetchRefusal('exists');
    await rm(path, { force: true }).catch(() => {}); // otherwise an incomplete file would block the next attempt
    throw new FetchRefusal('not_writable');
  }
}
