/**
 * Signs the addresses that a network's playlists name, so that the relay fetches those and no others. The same secret
 * stands in every path of the relay.
 */
import { createHmac, timingSafeEqual } from 'node:crypto';
import { isFetchableUrl } from '../../tuners/channelSourceMap.js';
import { relay } from './state.js';

const SIGNATURE_LENGTH = 22;
/** ffmpeg plays only segments whose address ends in a known extension. This one it accepts for every format. */
const EXTENSION = '?.ts';

export function relayPath(id: string, file: string): string {
  return `/tve/${relay.secret}/${id}/${file}`;
}

/** The relay's path for an address of a network's playlist. Throws for one that is not of the web. */
export function resourcePath(id: string, url: string): string {
  if (!isFetchableUrl(url)) {
    const [scheme] = url.split(':', 1);
    throw new Error(`unfetchable URI scheme in a playlist (${scheme}:)`);
  }
  return `${relayPath(id, `r/${Buffer.from(url).toString('base64url')}.${sign(id, url)}`)}${EXTENSION}`;
}

/** The address that a token stands for; null when the token was not made for this network. */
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
