/**
 * Detects bot checks in the requests and responses of a network's page. The agent does not try to pass a bot check. It
 * leaves the network alone for a day.
 */
import { CHALLENGE_DOMAINS, CHALLENGE_PATHS, isHostOf } from './knownServices.js';

export type PageJudgement = 'bot_defense' | 'rate_limited' | 'ok';

type Headers = Record<string, string | string[] | undefined>;

/** Cookies that are set only together with a bot check, never by an ordinary page view. */
const CHALLENGE_COOKIE = /(?:^|[;,]\s*)(?:cf_chl_\w*|datadome|_px3|_pxhd|reese84|incap_ses_[\d_]+)=/i;
const CHALLENGE_PATH = new RegExp(CHALLENGE_PATHS.map(({ source }) => source).join('|'), 'i');
const BLOCKED_STATUS = [403, 429, 503];

/** Judges the response to the request for a page's own document. */
export function classifyPageResponse(response: {
  url: string;
  status: number;
  headers: Headers;
}): PageJudgement {
  const { url, status, headers } = response;
  if (isChallengeRequest(url) || headerOf(headers, 'cf-mitigated').toLowerCase() === 'challenge')
    return 'bot_defense';
  const isBlocked = BLOCKED_STATUS.includes(status);
  const isMarked =
    CHALLENGE_COOKIE.test(headerOf(headers, 'set-cookie')) || headerOf(headers, 'x-datadome') !== '';
  if (isBlocked && isMarked) return 'bot_defense';
  return status === 429 ? 'rate_limited' : 'ok';
}

/** Returns true if this is the address of a bot check. */
export function isChallengeRequest(url: string): boolean {
  if (CHALLENGE_PATH.test(url)) return true;
  return URL.canParse(url) && isHostOf(new URL(url).hostname, CHALLENGE_DOMAINS);
}

export function headerOf(headers: Headers, wanted: string): string {
  const name = Object.keys(headers).find((name) => name.toLowerCase() === wanted);
  return [headers[name ?? ''] ?? ''].flat().join(', ');
}
