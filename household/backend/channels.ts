/** The account's channels: those of its tuners, which the agent posts, and others that the user has added. */
import type { JsonRecord } from '../../src/util/records.js';
import { isRecord } from '../../src/util/records.js';
import type { Router } from './router.js';

export interface ChannelsState {
  /** Channels that the user has added, such as `{ guide_number: '901', source_type: 'm3u', url: … }`. */
  added: JsonRecord[];
}

export function addChannelRoutes(router: Router): ChannelsState {
  const state: ChannelsState = { added: [] };
  const antenna = new Map<string | null, JsonRecord[]>();

  router.route('POST /guide/channels', ({ account, body }) => {
    const rows = Array.isArray(body.channels) ? body.channels.filter(isRecord) : [];
    antenna.set(
      account,
      rows.map((row) => ({
        guide_number: row.GuideNumber,
        guide_name: row.GuideName,
        source_type: 'ota',
        drm: row.DRM === 1,
      })),
    );
    return { body: { count: rows.length } };
  });

  router.route('GET /guide/channels', ({ account }) => ({
    body: { channels: [...(antenna.get(account) ?? []), ...state.added] },
  }));

  return state;
}
