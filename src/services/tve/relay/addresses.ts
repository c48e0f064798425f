/**
 * Signs the addresses in a network's playlists, so that the relay fetches no other addresses. The same secret is part of
 * every path of the relay.
 */
import { createHmac, timingSafeEqual } from 'node:crypto';
import { isFetchableUrl } from '../../tuners/channelSourceMap.js';
import { relay } from './state.js';

const SIGNATURE_LENGTH = 22;
/** ffmpeg only plays segments whose address ends in a known extension. It accepts this one for every format. */
export const EXTENSION = '?.ts';
export const MASTER_FILE = 'master.m3u8';

export function relayPath(id: string, file: string): string {
  return `/tve/${relay.secret}/${id}/${file}`;
}

/** Returns the last part of a playlist channel's address in the relay. */
export function channelFile(name: string, url: string): string {
  return `${name}?${Buffer.from(url).toString('base64url')}`;
}

/** Returns the relay's path for an address in a network's playlist. Throws if it is not an http or https address. */
export function resourcePath(id: string, url: string): string {
  if (!isFetchableUrl(url)) {
    const [scheme] = url.split(':', 1);
    throw new Error(`unfetchable URI scheme in a playlist (${scheme}:)`);
  }
  return `${relayPath(id, `r/${Buffer.from(url).toString('base64url')}.${sign(id, url)}`)}${EXTENSION}`;
}

/** Returns the address in a token, or null if the token was not signed for this network. */
export function verifyResource(id: string, token: string): string | null {
  const dot = token.lastIndexOf('.');
  const url = Buffer.from(token.slice(0, Math.max(dot, 0)), 'base64url').toString('utf8');
  return isFetchableUrl(url) && isSameSecret(token.slice(dot + 1), sign(id, url)) ? url : null;
}

export function isSameSecret(given: string, expected: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(expected)];
  return one.length === other.length && timingSafeEqual(one, other);
}

function sign(id: string, url: string): string {
  const hash = createHmac('sha256', relay.secret).update(`${id}|${url}`).digest('base64url');
  return hash.slice(0, SIGNATURE_LENGTH);
}
