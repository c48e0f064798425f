/** Whether recordings and library items play from the on-disk HLS cache: the backend's word, else the environment's. */
import { config } from '../../config.js';

let backendSetting: boolean | null = null;

/** Null when the backend says nothing about it, or cannot be reached. */
export function setHlsCachedPlaylist(setting: boolean | null): void {
  backendSetting = setting;
}

/** Asked anew for every request, so that a change of the setting counts from the next one on. */
export function getHlsCachedPlaylistEnabled(): boolean {
  return backendSetting ?? config.useCachedPlaylist;
}

/** True only when the backend itself says no. Its silence may be a tunnel that is down for a moment. */
export function isHlsCachedPlaylistRefused(): boolean {
  return backendSetting === false;
}
