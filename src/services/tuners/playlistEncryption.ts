/**
 * Detects encrypted playlist channels, so that they are refused with a reason instead of failing inside
 * ffmpeg, and playlists that have ended.
 */
import type { Readable } from 'node:stream';
import { createHttpClient } from '../../session/http.js';
import { errorText } from '../../util/records.js';
import { isPlaylistUrl, PLAYER_HEADERS } from '../../util/webSource.js';
import { isFetchableUrl } from './channelSourceMap.js';

export type EncryptionVerdict =
  | { state: 'clear' }
  | { state: 'encrypted'; reason: string }
  /** The playlist could not be read; the caller decides whether to start anyway. */
  | { state: 'unknown'; reason: string };

const READ_TIMEOUT_MS = 4000;
const MAX_BYTES = 256 * 1024; // the address may be an endless stream
const MAX_REDIRECTS = 5;
const VERDICT_TRUST_MS = 300_000;

const KEY_TAG = /^#EXT-X-((?:SESSION-)?KEY):(.*)$/i;
const VARIANT_TAG = /^#EXT-X-STREAM-INF:/i;

/** Playlists come from the internet: unlike tuners they may need a proxy or answer with a redirect. */
const http = createHttpClient({
  responseType: 'stream',
  maxRedirects: MAX_REDIRECTS,
  headers: PLAYER_HEADERS,
});
const verdicts = new Map<string, { at: number; verdict: EncryptionVerdict }>();

/** Checks the playlist and, when it is a master playlist, its first variant. Never rejects. */
export async function probeStreamEncryption(url: string): Promise<EncryptionVerdict> {
  const now = Date.now();
  for (const [known, { at }] of verdicts) if (now - at >= VERDICT_TRUST_MS) verdicts.delete(known);
  const kept = verdicts.get(url);
  if (kept) return kept.verdict;
  try {
    const verdict = await probe(url);
    if (verdict.state !== 'unknown') verdicts.set(url, { at: Date.now(), verdict });
    return verdict;
  } catch (error) {
    return { state: 'unknown', reason: errorText(error) };
  }
}

/** Returns true when the playlist says that nothing will be added to it. Never rejects. */
export async function hasPlaylistEnded(url: string): Promise<boolean> {
  return linesOf((await readMediaPlaylist(url)) ?? '').includes('#EXT-X-ENDLIST');
}

/** Returns the media playlist, of a master playlist that of its first variant; null when it cannot be read. */
export async function readMediaPlaylist(url: string): Promise<string | null> {
  if (!isPlaylistUrl(url)) return null;
  try {
    const playlist = await readHead(url);
    const variant = firstVariantUri(playlist.text, playlist.url);
    return variant === null ? playlist.text : (await readHead(variant)).text;
  } catch {
    return null;
  }
}

/** Returns the encryption that a playlist declares, or null. */
export function playlistEncryption(text: string): string | null {
  for (const line of linesOf(text)) {
    const [, tag, attributes] = KEY_TAG.exec(line) ?? [];
    if (tag === undefined || attributes === undefined) continue;
    const declares = `playlist declares EXT-X-${tag.toUpperCase()}`;
    const format = attributeOf(attributes, 'KEYFORMAT');
    if (format !== '' && format.toLowerCase() !== 'identity') return `${declares} KEYFORMAT=${format}`;
    const method = attributeOf(attributes, 'METHOD').toUpperCase();
    if (method !== '' && method !== 'NONE') return `${declares} METHOD=${method}`;
  }
  return null;
}

/** Returns the address of a master playlist's first variant; null for a media playlist. */
export function firstVariantUri(text: string, base: string): string | null {
  const lines = linesOf(text);
  const tag = lines.findIndex((line) => VARIANT_TAG.test(line));
  const variant = tag < 0 ? undefined : lines.slice(tag).find((line) => line !== '' && !line.startsWith('#'));
  return variant !== undefined && URL.canParse(variant, base) ? new URL(variant, base).href : null;
}

async function probe(url: string): Promise<EncryptionVerdict> {
  const playlist = isPlaylistUrl(url) ? await readHead(url) : null;
  // `trimStart` also removes a byte-order mark.
  if (!playlist?.text.trimStart().startsWith('#EXTM3U')) {
    return { state: 'unknown', reason: 'not an HLS playlist' };
  }
  let reason = playlistEncryption(playlist.text);
  const variant = firstVariantUri(playlist.text, playlist.url);
  if (reason === null && variant !== null) reason = playlistEncryption((await readHead(variant)).text);
  return reason === null ? { state: 'clear' } : { state: 'encrypted', reason };
}

/** Returns the beginning of a response, and the address after redirects. */
async function readHead(url: string): Promise<{ text: string; url: string }> {
  if (!isFetchableUrl(url)) throw new Error('not a web address');
  let answering = url;
  const limit = AbortSignal.timeout(READ_TIMEOUT_MS);
  const beforeRedirect = (next: { href?: string }) => {
    answering = next.href ?? answering;
  };
  const { data: body } = await http
    .get<Readable>(url, { signal: limit, beforeRedirect })
    .catch((error: unknown) => {
      throw limit.aborted ? new Error(`no answer within ${READ_TIMEOUT_MS} ms`) : error;
    });
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of body as AsyncIterable<Buffer>) {
      chunks.push(chunk);
      size += chunk.length;
      if (size >= MAX_BYTES) break;
    }
  } catch (error) {
    if (!limit.aborted) throw error; // what arrived before the timeout is enough
  }
  return { text: Buffer.concat(chunks).toString(), url: answering };
}

function linesOf(text: string): string[] {
  return text.split(/\r?\n/).map((line) => line.trim());
}

/** Returns a value from a tag's attribute list without its quotes; empty when it is missing. */
function attributeOf(attributes: string, name: string): string {
  for (const [, key, quoted, plain] of attributes.matchAll(/([\w-]+)\s*=\s*(?:"([^"]*)"|([^,]*))/g)) {
    if (key?.toUpperCase() === name) return (quoted ?? plain ?? '').trim();
  }
  return '';
}
