/** Decides whether recordings and library items play from the on-disk HLS cache. The backend's setting goes first. */
import { config } from '../../config.js';
import { createAccountMemory } from './accountMemory.js';

/** Null when the backend has none, and until the tunnel is connected. */
let backendSetting: boolean | null = null;
const memory = createAccountMemory('cached-playlist.json');

/** Sets the backend's setting. Null means that the backend has none. */
export function setHlsCachedPlaylist(setting: boolean | null): void {
  backendSetting = setting;
  memory.store(setting);
}

/** Called when the agent disconnects from the account. If it is still signed in, the last setting counts until the next one. */
export function forgetHlsCachedPlaylist(): void {
  backendSetting = null;
}

/** Call this for every request, because the setting can change. */
export function getHlsCachedPlaylistEnabled(): boolean {
  return lastSetting() ?? config.useCachedPlaylist;
}

/** Returns true only when the backend has switched the cache off, not when its setting is unknown. */
export function isHlsCachedPlaylistRefused(): boolean {
  return lastSetting() === false;
}

function lastSetting(): boolean | null {
  const recalled = backendSetting ?? memory.recall();
  return typeof recalled === 'boolean' ? recalled : null;
}
