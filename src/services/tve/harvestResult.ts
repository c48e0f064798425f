/** The result of a harvest: the live stream of a network, or why none was found. */

import type { SessionCookies } from '../../shell/types.js';

export interface HarvestTarget {
  /** The network's id in the catalog. */
  id: string;
  /** The address of the network's live player page. */
  liveUrl: string;
}

export type HarvestFailureReason =
  | 'drm'
  | 'bot_defense'
  | 'rate_limited'
  | 'needs_sign_in'
  | 'not_entitled'
  | 'no_stream'
  | 'dash_only'
  | 'load_failed';

export interface HarvestSuccess {
  ok: true;
  /** The playlist's address as the page requested it. */
  masterUrl: string;
  /** Where that request ended after redirects: the base of the playlist's relative addresses. */
  masterBase: string;
  masterText: string;
  /** The page's own request headers, to be sent with every further request for the stream. */
  headers: Record<string, string>;
  /** The cookies of this stream. Each stream has its own, because the same server can give two networks cookies of the same name. */
  cookies?: SessionCookies;
  encryption: 'none' | 'aes128';
}

export interface HarvestFailure {
  ok: false;
  reason: HarvestFailureReason;
  /** A fixed sentence without any address: the backend and the household's players see it. */
  detail: string;
}

export type HarvestResult = HarvestSuccess | HarvestFailure;

export const CHECK_FAILED = failure('load_failed', 'Could not check this network.');
/** The page or its browser ended during the harvest. This says nothing about the network, so the harvest is repeated at once. */
export const PAGE_GONE = failure('load_failed', 'Could not check this network.');
export const DRM = failure('drm', 'The network encrypts this channel with DRM.');

export function failure(reason: HarvestFailureReason, detail: string): HarvestFailure {
  return { ok: false, reason, detail };
}
