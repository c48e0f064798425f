/**
 * The simulated cloud backend with its dashboard, on a port of this computer.
 * Each group of routes has a file of its own. It adds the routes and returns their state, which tests can read and change.
 */
import type { ChannelsState } from './channels.js';
import { addChannelRoutes } from './channels.js';
import type { DirectState } from './direct.js';
import { addAcmeRoutes, createDirect } from './direct.js';
import type { GuideState } from './guide.js';
import { addGuideRoutes } from './guide.js';
import type { HeartbeatState } from './heartbeat.js';
import { addHeartbeatRoute } from './heartbeat.js';
import type { LibraryState } from './library.js';
import { addLibraryRoutes } from './library.js';
import type { LibraryItemsState } from './libraryItems.js';
import { addLibraryItemRoutes } from './libraryItems.js';
import type { RecordingsState } from './recordings.js';
import { addRecordingRoutes } from './recordings.js';
import type { ReleasesState } from './releases.js';
import { addReleaseRoute } from './releases.js';
import type { Router } from './router.js';
import { startRouter } from './router.js';
import type { SchedulesState } from './schedules.js';
import { addScheduleRoutes } from './schedules.js';
import type { SessionState } from './session.js';
import { addSessionRoutes } from './session.js';
import type { TunnelState } from './tunnel.js';
import { addTunnelRoute } from './tunnel.js';
import type { TveRoutesState } from './tve.js';
import { addTveRoutes } from './tve.js';

export interface Backend extends Router {
  session: SessionState;
  library: LibraryState;
  libraryItems: LibraryItemsState;
  recordings: RecordingsState;
  schedules: SchedulesState;
  channels: ChannelsState;
  tunnel: TunnelState;
  tve: TveRoutesState;
  direct: DirectState;
  heartbeat: HeartbeatState;
  guide: GuideState;
  releases: ReleasesState;
}

/** Starts the backend. Set `BACKEND_URL` and `DASHBOARD_URL` of the agent to its `url`. */
export async function startBackend(port = 0): Promise<Backend> {
  const router = await startRouter(port);
  const session = addSessionRoutes(router);
  const recordings = addRecordingRoutes(router);
  const direct = createDirect();
  addAcmeRoutes(router, direct);
  const releases = addReleaseRoute(router);
  return Object.assign(router, {
    session,
    library: addLibraryRoutes(router),
    libraryItems: addLibraryItemRoutes(router),
    recordings,
    schedules: addScheduleRoutes(router, recordings),
    channels: addChannelRoutes(router),
    tunnel: addTunnelRoute(router, session),
    tve: addTveRoutes(router),
    direct,
    heartbeat: addHeartbeatRoute(router, direct, releases),
    guide: addGuideRoutes(router),
    releases,
  });
}
