/** Receives the agents' reports about signals, the stations' schedules and the tuner maker's guide. */
import type { JsonRecord } from '../../src/util/records.js';
import { isRecord } from '../../src/util/records.js';
import type { Router } from './router.js';

export interface GuideState {
  /** The latest posted guide of each channel, by account and channel number. */
  readonly listings: Map<string | null, Map<string, JsonRecord>>;
}

export function addGuideRoutes(router: Router): GuideState {
  const state: GuideState = { listings: new Map() };

  router.route('POST /system/tuner-signals', () => ({ body: {} }));
  router.route('POST /api/epg/agent-psip', () => ({ body: {} }));

  router.route('POST /api/epg/agent-guide', ({ account, body }) => {
    const channels = Array.isArray(body.guide) ? body.guide.filter(isRecord) : [];
    const listings = state.listings.get(account) ?? new Map<string, JsonRecord>();
    for (const channel of channels) listings.set(String(channel.GuideNumber), channel);
    state.listings.set(account, listings);
    const programmes = channels.flatMap(({ Guide }) => (Array.isArray(Guide) ? Guide : []));
    return { body: { programs_written: programmes.length, programs_removed: 0 } };
  });

  return state;
}
