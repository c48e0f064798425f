/** Refuses to send playlist and TV-provider channels over the backend's or the relay's servers. */
import type { ServerResponse } from 'node:http';
import type { StreamSource } from '../../tuners/channelSourceMap.js';
import { prepareNetwork } from '../../tve/relay.js';
import type { StreamPath } from '../../viewers/streamPath.js';
import { json } from './answers.js';

/** The response body of these refusals. */
export const M3U_LOCAL_ONLY_BODY = {
  error:
    'Playlist and TV provider channels play from your recorder only at home, or away over a direct connection.',
  code: 'm3u_local_only',
} as const;

export function pathBarsM3u(path: StreamPath): boolean {
  return path === 'relay' || path === 'cloud';
}

/** Returns true when it has refused a channel that may not be sent over this path. */
export function denyPlaylistSource(res: ServerResponse, path: StreamPath, usesNoTuner: boolean): boolean {
  const isBarred = usesNoTuner && pathBarsM3u(path);
  if (isBarred) json(res, 403, M3U_LOCAL_ONLY_BODY);
  return isBarred;
}

/**
 * Makes a TV provider's network ready for the stream that is about to start: an ffmpeg gives up on its input before a
 * cold network can be found. Returns true when it has answered why the network does not play.
 */
export async function denyUnreadyNetwork(
  res: ServerResponse,
  { tveNetworkId }: StreamSource,
): Promise<boolean> {
  if (!tveNetworkId) return false;
  const prepared = await prepareNetwork(tveNetworkId);
  if (!prepared.ok) json(res, 503, { error: prepared.detail, code: `tve_${prepared.reason}` });
  return !prepared.ok;
}
