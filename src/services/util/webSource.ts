/** What the address of a playlist channel may be, and how ffmpeg is made to stay on the web with it. */
import { redact } from './redact.js';

/** The manifest, its segments and its keys; `tls` carries https and `crypto` reads AES-128 segments. */
export const WEB_INPUT_PROTOCOL_WHITELIST = 'http,https,tcp,tls,crypto';

const MAX_URL_CHARS = 8192;
const NEVER_IN_A_URL = ['\0', '\r', '\n'];

export class NonWebSourceError extends Error {
  override readonly name = 'NonWebSourceError';
  readonly code = 'STREAM_URL_NOT_WEB';

  constructor() {
    super('Playlist channels must be web addresses (http:// or https://).');
  }
}

/** True for an absolute http or https address; files, pipes and relative paths are none. */
export function isWebSourceUrl(url: unknown): url is string {
  if (typeof url !== 'string' || url.length > MAX_URL_CHARS) return false;
  if (NEVER_IN_A_URL.some((character) => url.includes(character))) return false;
  if (!URL.canParse(url)) return false;
  const { protocol, hostname } = new URL(url);
  return /^https?:$/.test(protocol) && hostname !== '';
}

export interface WebSourceProblem {
  code: 'NO_STREAM_URL' | 'STREAM_URL_NOT_WEB';
  message: string;
}

/** Why the address of a playlist channel cannot be opened, in words for the user; null when it can. */
export function webSourceProblem(channel: string, url: string | null | undefined): WebSourceProblem | null {
  if (!url) {
    const message = `Channel ${channel} has no stream URL. Its source may have been removed or failed to refresh.`;
    return { code: 'NO_STREAM_URL', message };
  }
  if (isWebSourceUrl(url)) return null;
  const message = `Channel ${channel} is not a web address. Playlist channels must start with http:// or https://.`;
  return { code: 'STREAM_URL_NOT_WEB', message };
}

/** ffmpeg's input arguments for a playlist address: a web manifest can then not lead it to a local file. */
export function webSourceInputArgs(url: string): string[] {
  if (!isWebSourceUrl(url)) throw new NonWebSourceError();
  return ['-protocol_whitelist', WEB_INPUT_PROTOCOL_WHITELIST, '-i', url];
}

/** For logs: providers put a subscriber's name and password into the path of a playlist as well as into its query. */
export function redactWebPaths(text: string): string {
  return redact(text).replace(/(https?:\/\/[^\s/"']+)\/[^\s"']*/gi, '$1/…');
}
