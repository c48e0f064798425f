/** Keeps what is reached at home off the proxy that the environment names: ffmpeg follows `http_proxy` wherever it leads. */
import { platformEnv } from '../../config.js';

/** Adds hosts to those that this process and every later child reach directly. */
export function bypassProxy(hosts: readonly string[]): void {
  // ffmpeg knows only the small letters, and with them set nobody reads the capitals any more.
  const named = (platformEnv.no_proxy || platformEnv.NO_PROXY || '').split(/[\s,]+/).filter(Boolean);
  platformEnv.no_proxy = [...new Set([...named, ...hosts])].join(',');
}
