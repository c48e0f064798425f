/** Knows what an update would interrupt at this moment, and advises accordingly. */
import { getRawStreamsInfo } from '../live/rawPassthrough.js';
import { liveViewerCount } from '../live/streamer.js';
import { isCompositeActive } from '../multiview/compositor.js';
import { getActiveRecordings } from '../recording/recorder.js';
import { getBuildIdentity } from '../uptime/buildIdentity.js';
import type { HouseholdActivity, UpdateAdvice } from './updateAdvice.js';
import { adviseUpdate } from './updateAdvice.js';
import { getUpdateState } from './updater.js';

/**
 * Call this again for every use: recordings and viewers change from minute to minute. Offers nothing while a newer build is already
 * on this computer: the household only has to restart the agent.
 */
export function currentUpdateAdvice(): UpdateAdvice {
  const known = getUpdateState();
  const { stale } = getBuildIdentity(known.currentVersion);
  const state = stale ? { ...known, latest: null, securityPageUrl: null } : known;
  return adviseUpdate({ state, ...householdActivity() });
}

export function householdActivity(): HouseholdActivity {
  const rawViewers = getRawStreamsInfo().filter(({ clients, feeds }) => clients > feeds).length;
  const multiviews = isCompositeActive() ? 1 : 0;
  return {
    activeRecordings: getActiveRecordings().map(({ title, deadlineAt }) => ({ title, endsAtMs: deadlineAt })),
    viewerCount: liveViewerCount() + rawViewers + multiviews,
  };
}
