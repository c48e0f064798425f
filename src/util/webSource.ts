/** Checks the URLs of playlist channels, and keeps ffmpeg from opening local files through them. */
import { redact } from './redact.js';

/**
 * The protocols for the playlist, its segments and its keys. `tls` is needed for https, and `crypto` for AES-128
 * segments.
 */
export const WEB_INPUT_PROTOCOL_WHITELIST = 'http,https,tcp,tls,crypto';

/**
 * Sent with every request to the provider of a playlist. This is how ffmpeg introduces itself: some providers refuse programs that they
 * do not know, or count each program as another viewer.
 */
export const PLAYER_HEADERS = { 'user-agent': 'Lavf/59.27.100' };

const MAX_URL_CHARS = 8192;
const NEVER_IN_A_URL = ['\0', '\r', '\n'];

export class NonWebSourceError extends Error {
  override readonly name = 'NonWebSourceError';
  readonly code = 'STREAM_URL_NOT_WEB';

  constructor() {
    super('Playlist channels must be web addresses (http:// or https://).');
  }
}

/** Returns whether the value is an absolute http or https URL. */
export function isWebSourceUrl(url: unknown): url is string {
  if (typeof url !== 'string' || url.length > MAX_URL_CHARS) return false;
  if (NEVER_IN_A_URL.some((character) => url.includes(character))) return false;
  if (!URL.canParse(url)) return false;
  const { protocol, hostname } = new URL(url);
  return /^https?:$/.test(protocol) && hostname !== '';
}

/**
 * Returns true for the address of an HLS playlist. Other addresses are taken for plain transport streams. Nobody may open those only
 * for a look: some providers allow a household one connection, and count it for some seconds after its end.
 */
export function isPlaylistUrl(url: string): boolean {
  return /\.m3u8/i.test(url);
}

export interface WebSourceProblem {
  code: 'NO_STREAM_URL' | 'STREAM_URL_NOT_WEB';
  message: string;
}

/** Returns why the URL of a playlist channel cannot be opened, in words for the user, or null. */
export function webSourceProblem(channel: string, url: string | null | undefined): WebSourceProblem | null {
  if (!url) {
    const message = `Channel ${channel} has no stream URL. Its source may have been removed or failed to refresh.`;
    return { code: 'NO_STREAM_URL', message };
  }
  if (isWebSourceUrl(url)) return null;
  const message = `Channel ${channel} is not a web address. Playlist channels must start with http:// or https://.`;
  return { code: 'STREAM_URL_NOT_WEB', message };
}

/** Returns ffmpeg's input arguments for a playlist URL. They keep a playlist from pointing ffmpeg at a local file. */
export function webSourceInputArgs(url: string): string[] {
  if (!isWebSourceUrl(url)) throw new NonWebSourceError();
  return ['-protocol_whitelist', WEB_INPUT_PROTOCOL_WHITELIST, '-i', url];
}

/** Hides the paths of web URLs for a log line, because providers put user names and passwords into them. */
export function redactWebPaths(text: string): string {
  return redact(text).replace(/(https?:\/\/[^\s/"']+)\/[^\s"']*/gi, '$1/…');
}
