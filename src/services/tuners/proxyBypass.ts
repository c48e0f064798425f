/** Keeps requests to devices at home away from the proxy of the environment, which ffmpeg would use for them. */
import { platformEnv } from '../../config.js';

/** Adds hosts that this process, and child processes started later, reach without a proxy. */
export function bypassProxy(hosts: readonly string[]): void {
  // ffmpeg reads only `no_proxy`. Once that is set, other programs ignore `NO_PROXY`, so merge both.
  const named = (platformEnv.no_proxy || platformEnv.NO_PROXY || '').split(/[\s,]+/).filter(Boolean);
  platformEnv.no_proxy = [...new Set([...named, ...hosts])].join(',');
}
