/** What a simulated home can do with the agent: start it, send it the backend's messages, and watch TV. */
import { startAgent } from '../../../src/agent.js';
import { handleMessage } from '../../../src/services/link/tunnel/dispatch.js';
import { makeLink } from '../../../src/services/link/tunnel/links.js';
import { createFakeShell } from '../../../src/shell/fake.js';
import { setShell } from '../../../src/shell/index.js';
import type { JsonRecord } from '../../../src/util/records.js';

export { getLocalStreamToken } from '../../../src/services/core/userConfig.js';
export { runSampleOnce } from '../../../src/services/guide/psipSampler.js';
export { getSignalScanStatus, startSignalScan } from '../../../src/services/guide/signalScan.js';
export {
  consumerKey,
  getStreamOutputDir,
  noteStreamConsumer,
  touchStream,
} from '../../../src/services/live/streamer.js';
export { getCompositeStatus } from '../../../src/services/multiview/compositor.js';
export { getInbox } from '../../../src/services/notifications/inbox.js';
export { getActiveRecordings, stopRecording } from '../../../src/services/recording/recorder.js';
export { handleRequest } from '../../../src/services/server/localServer/dispatch.js';
export { isStreamingOrRetrying } from '../../../src/services/server/localServer/livePlaylist.js';
export {
  getMaxConcurrentStreams,
  TunerUse,
  tunersInUse,
  tunerUses,
} from '../../../src/services/tuners/tunerUse.js';
export { signOutNow } from '../../../src/session/account.js';
export { storeSession } from '../../../src/session/auth.js';

export const desktop = createFakeShell('/home/tv/.config/trevik-agent');
setShell(desktop);

/** Resolves when all services have started. */
export function start(): Promise<void> {
  return startAgent();
}

/** Handles a message that the backend sends through the tunnel. */
export function receive(message: JsonRecord): void {
  const socket = { readyState: 3 } as Parameters<typeof makeLink>[1]; // closed, so that nothing is answered
  handleMessage(makeLink('cloud', socket), Buffer.from(JSON.stringify(message)));
}
