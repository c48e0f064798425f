/** Video of a channel that uses no tuner (a playlist address, a TV provider) never crosses the backend's or the relay's lines. */
import type { ServerResponse } from 'node:http';
import type { StreamPath } from '../../viewers/streamPath.js';
import { json } from './answers.js';

/** The body of every refusal where `pathBarsM3u` holds. */
export const M3U_LOCAL_ONLY_BODY = {
  error:
    'Playlist and TV provider channels play from your recorder only at home, or away over a direct connection.',
  code: 'm3u_local_only',
} as const;

export function pathBarsM3u(path: StreamPath): boolean {
  return path === 'relay' || path === 'cloud';
}

/** True when it has refused a channel that its path must not carry. */
export function denyPlaylistSource(res: ServerResponse, path: StreamPath, usesNoTuner: boolean): boolean {
  const isBarred = usesNoTuner && pathBarsM3u(path);
  if (isBarred) json(res, 403, M3U_LOCAL_ONLY_BODY);
  return isBarred;
}
