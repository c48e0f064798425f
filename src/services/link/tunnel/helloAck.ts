/** Applies the settings that the backend or a relay sends when it has accepted a connection. */
import type { JsonRecord } from '../../../util/records.js';
import { renewDirectPorts } from '../../away/directAccess.js';
import { setHlsCachedPlaylist } from '../../core/hlsCachedPlaylist.js';
import { refreshLibraryFolders } from '../../library/libraryFolders.js';
import { retryPendingImports } from '../../library/libraryImporter.js';
import { warmLibraryMapsFromBackend } from '../../library/libraryMaps.js';
import { drainPendingCompletions } from '../../recording/recorder.js';
import { reconcileActiveRecordings } from '../../recording/recordingReconciliation.js';
import { pollScheduleNow } from '../../recording/scheduler.js';
import { setRemoteLimitsEnabled } from '../../viewers/remoteSessions.js';
import { backendBackoff } from '../backoff.js';
import { MAX_CHUNK_SIZE } from '../tunnelV2.js';
import type { TunnelLink } from './links.js';

/** The tasks that need a connection to the backend. They are started in this order and not awaited. */
const CATCH_UP: { run: () => Promise<unknown>; warning: string }[] = [
  // A programme that was scheduled during an outage may have begun.
  { run: async () => pollScheduleNow(), warning: '[scheduler] unexpected throw' },
  // The router may have restarted, and the backend may announce a viewer at any moment.
  { run: renewDirectPorts, warning: '[direct] unexpected throw' },
  { run: warmLibraryMapsFromBackend, warning: '[libraryWarming] unexpected throw' },
  { run: refreshLibraryFolders, warning: '[tunnel] library folder refresh unexpected throw' },
  { run: drainPendingCompletions, warning: '[pendingCompletions] drain throw' },
  { run: reconcileActiveRecordings, warning: '[reconciliation] unexpected throw' },
  { run: retryPendingImports, warning: '[libraryImporter] retry unexpected throw' },
];

export function applyHelloAck(message: JsonRecord, link: TunnelLink): void {
  const { serverChunkSize, serverWindow } = message;
  if (isCount(serverChunkSize)) link.chunkSize = Math.min(serverChunkSize, MAX_CHUNK_SIZE);
  if (isCount(serverWindow)) link.window = serverWindow;
  const transport = `chunkSize=${link.chunkSize} window=${link.window}`;
  // Ignore the other settings of a relay: only the backend may change them.
  if (link.kind === 'relay') console.log(`[relay] hello_ack: ${transport} (transport only)`);
  else {
    link.acceptedAtMs = Date.now();
    followBackend(message, transport);
  }
}

function followBackend(message: JsonRecord, transport: string): void {
  backendBackoff.reset();
  const { hlsCachedPlaylistEnabled: cached } = message;
  const cachedPlaylist = typeof cached === 'boolean' ? cached : null;
  setHlsCachedPlaylist(cachedPlaylist);
  const remoteLimits = message.remoteLimitsEnabled === true;
  setRemoteLimitsEnabled(remoteLimits);
  console.log(
    `[tunnel] hello_ack: ${transport} hlsCachedPlaylistEnabled=${cachedPlaylist ?? '<unset>'} remoteLimitsEnabled=${remoteLimits}`,
  );
  for (const { run, warning } of CATCH_UP) run().catch((error: unknown) => console.warn(warning, error));
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}
