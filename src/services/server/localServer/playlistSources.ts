/** Video of a channel that uses no tuner (a playlist address, a TV provider) never crosses the backend's or the relay's lines. */
import type { StreamPath } from '../../viewers/streamPath.js';

/** The body of every refusal where `pathBarsM3u` holds. */
export const M3U_LOCAL_ONLY_BODY = {
  error:
    'Playlist and TV provider channels play from your recorder only at home, or away over a direct connection.',
  code: 'm3u_local_only',
} as const;

export function pathBarsM3u(path: StreamPath): boolean {
  return path === 'relay' || path === 'cloud';
}
