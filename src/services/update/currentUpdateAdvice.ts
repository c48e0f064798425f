/** Knows what an update would interrupt at this moment, and advises accordingly. */
import { getRawStreamsInfo } from '../live/rawPassthrough.js';
import { liveViewerCount } from '../live/streamer.js';
import { isCompositeActive } from '../multiview/compositor.js';
import { getActiveRecordings } from '../recording/recorder.js';
import type { HouseholdActivity, UpdateAdvice } from './updateAdvice.js';
import { adviseUpdate } from './updateAdvice.js';
import { getUpdateState } from './updater.js';

/** Call this again for every use: recordings and viewers change from minute to minute. */
export function currentUpdateAdvice(): UpdateAdvice {
  return adviseUpdate({ state: getUpdateState(), ...householdActivity() });
}

export function householdActivity(): HouseholdActivity {
  const rawViewers = getRawStreamsInfo().filter(({ clients, feeds }) => clients > feeds).length;
  const multiviews = isCompositeActive() ? 1 : 0;
  return {
    activeRecordings: getActiveRecordings().map(({ title, deadlineAt }) => ({ title, endsAtMs: deadlineAt })),
    viewerCount: liveViewerCount() + rawViewers + multiviews,
  };
}
