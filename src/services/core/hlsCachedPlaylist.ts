/** Decides whether recordings and library items play from the on-disk HLS cache. The backend's setting goes first. */
import { config } from '../../config.js';

let backendSetting: boolean | null = null;

/** Sets the backend's setting. Null means that the backend has none, or that it is unknown until the tunnel is connected. */
export function setHlsCachedPlaylist(setting: boolean | null): void {
  backendSetting = setting;
}

/** Call this for every request, because the setting can change. */
export function getHlsCachedPlaylistEnabled(): boolean {
  return backendSetting ?? config.useCachedPlaylist;
}

/** Returns true only when the backend has switched the cache off, not when its setting is unknown. */
export function isHlsCachedPlaylistRefused(): boolean {
  return backendSetting === false;
}
