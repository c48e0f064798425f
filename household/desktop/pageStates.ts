/** The states in which the agent's windows are tested and photographed: for each, what their pages are told. */
import { glanceControlsInput } from '../../src/services/desktop/glanceActions.js';
import type { ControlSection } from '../../src/services/desktop/glanceControls.js';
import { buildGlanceControls } from '../../src/services/desktop/glanceControls.js';
import type { HealthInput } from '../../src/services/desktop/statusSnapshot/health.js';
import { buildHeadline, buildHealth, overallMark } from '../../src/services/desktop/statusSnapshot/health.js';
import type { DetailsSnapshot } from '../../src/services/desktop/statusSnapshot/snapshots.js';
import { getDetailsSnapshot } from '../../src/services/desktop/statusSnapshot.js';
import type { InboxEntry } from '../../src/services/notifications/notifyStore.js';
import type { TunerSignal } from '../../src/services/tuners/deviceClient.js';

export interface PageState {
  /** It contains everything that the glance reads, too. */
  snapshot: DetailsSnapshot;
  controls: ControlSection[];
}

/** `first` is a new agent without a tuner, and `full` has every kind of trouble at once. */
export type PageStates = Record<'first' | 'usual' | 'full' | 'signedOut', PageState>;

const MIN_MS = 60_000;
const HOUR_MS = 60 * MIN_MS;
const LONG_TITLE = 'The Evening News with the Weather, the Traffic and Everything Else That Happened Today';
/** A programme's title is text from outside. The pages must show it as it is. */
export const MARKUP_TITLE = '<img src=x onerror="document.title=1">';

/** Builds the states with the agent's own functions. The shell must have been set. */
export async function buildPageStates(): Promise<PageStates> {
  const now = Date.now();
  const snapshot = await getDetailsSnapshot({ signedIn: true });
  const controls = { ...glanceControlsInput(), recordingsDir: '/home/ada/Trevik/Recordings' };

  const build = (change: Partial<DetailsSnapshot>, health: Partial<HealthInput> = {}): DetailsSnapshot => {
    const state = { ...snapshot, storage: { ...snapshot.storage, dir: controls.recordingsDir }, ...change };
    const rows = buildHealth({
      ...HEALTHY,
      epgLastSyncAtMs: now - 3 * HOUR_MS,
      heartbeatLastOkAtMs: now,
      ...health,
    });
    const { signedIn, alerts, recordingNow } = state;
    const overall = overallMark(signedIn, rows, alerts.unread, recordingNow.length);
    const headline = buildHeadline(overall, recordingNow, rows, alerts.unread, state);
    return { ...state, health: rows, overall, headline };
  };

  const box = { id: '10AB', name: 'HOME-2T', ip: '192.168.1.20' };
  const start = now + 95 * MIN_MS;
  const times = { startMs: start, effStartMs: start, endMs: start + HOUR_MS, effEndMs: start + HOUR_MS };
  const evening: Partial<DetailsSnapshot> = {
    next: { id: 'film', title: 'Late Film', episodeTitle: undefined, channelNumber: '5.1', ...times },
    scheduledCount: 4,
    tuners: { total: 2, inUse: 0 },
    device: { ...box, tunerCount: 2, deviceCount: 1 },
    connection: {
      ...snapshot.connection,
      tunnel: 'connected',
      heartbeatLastOkAtMs: now - 20_000,
      lanAddress: '192.168.1.5:8089',
      localServerHealthy: true,
    },
    epg: {
      ...snapshot.epg,
      running: true,
      lastSuccessAt: now - 3 * HOUR_MS,
      lastChannels: 45,
      nextRunAt: now + 17 * HOUR_MS,
    },
    updateCheck: { lastCheckAtMs: now - HOUR_MS, lastError: null },
    encoder: {
      ...snapshot.encoder,
      verdict: 'accelerated',
      summary: 'Quick Sync — hardware accelerated',
    },
    storage: { ...snapshot.storage, dir: controls.recordingsDir, recordingCount: 41 },
    hasLogFile: true,
  };

  const inbox = Array.from({ length: 8 }, (_, n): InboxEntry => {
    const title = `Recording failed: ${[LONG_TITLE, MARKUP_TITLE][n] ?? `Programme ${n}`}`;
    const rest = { atMs: now - n * 9 * HOUR_MS, readAtMs: n < 7 ? null : now } as const;
    const delivery = n === 2 ? 'rateLimited' : 'shown';
    const body = 'Every tuner was busy when it was due to start.';
    return { id: `alert${n}`, category: 'recordingProblem', title, body, delivery, ...rest };
  });
  const missed = [LONG_TITLE, 'Nature Hour', 'Quiz'].map((title, n) => ({
    ...{ title, channelNumber: '5.1', atMs: now - (n + 1) * 30 * HOUR_MS },
    reason: 'The computer was asleep.',
  }));
  const signal = (hdhomerunId: string, tunerIndex: number, quality: number | null): TunerSignal => ({
    ...{
      hdhomerunId,
      tunerIndex,
      channelVct: `${7 - tunerIndex}.1`,
      channelName: 'HILL',
      isRecording: false,
    },
    ...{ signalStrengthPct: quality, signalQualityPct: quality, symbolQualityPct: 100 },
    ...{ frequencyHz: 533e6, targetIp: null, networkRateBps: null, sampledAt: new Date(now).toISOString() },
  });
  const tile = (title: string, count: number) => ({
    ...{ title, count, latestAtMs: now, sizeText: '12.0 GB' },
    plan: { kind: 'single', poster: null } as const,
  });
  const heldSinceTs = new Date(now - 20 * MIN_MS).toISOString();
  const full: Partial<DetailsSnapshot> = {
    ...evening,
    recordingNow: [
      {
        title: LONG_TITLE,
        channelNumber: '7.1',
        startedAtMs: now - 20 * MIN_MS,
        endsAtMs: now + 40 * MIN_MS,
      },
      { title: MARKUP_TITLE, channelNumber: '6.1', startedAtMs: now - 5 * MIN_MS, endsAtMs: now + HOUR_MS },
    ],
    tuners: { total: 2, inUse: 2 },
    tunerSignals: [signal(box.id, 0, 92), signal(box.id, 1, 47), signal('99CD', 0, null)],
    tunerHolds: [
      {
        hdhomerunId: box.id,
        tunerIndex: 0,
        hold: { kind: 'recording', recordingId: 'news', title: LONG_TITLE, heldSinceTs },
      },
      {
        hdhomerunId: box.id,
        tunerIndex: 1,
        hold: { kind: 'recording', recordingId: 'odd', title: MARKUP_TITLE, heldSinceTs },
      },
      { hdhomerunId: '99CD', tunerIndex: 0, hold: { kind: 'external', targetIp: '192.168.1.9' } },
    ],
    deviceConfirm: { anyUnconfirmed: true, devices: [{ ...box, tuners: 2, confirmed: false }] },
    missed: { count: 4, items: missed },
    alerts: {
      unread: 7,
      items: inbox.slice(0, 5),
      missedShown: false,
      missedUnread: false,
      missedAcknowledged: true,
    },
    notifications: {
      ...snapshot.notifications,
      permissionExplained: true,
      suppressedByRateLimit: 1,
      holding: ['Low disk space'],
      inbox,
      unreadCount: 7,
    },
    update: {
      ...snapshot.update,
      updateAvailable: true,
      latestVersion: '9.9.9',
      notesSummary: 'Recordings start faster.\nFixes the guide of channels with two numbers.',
      safeNow: false,
      busyReason: 'Recording until 9:30 PM',
    },
    updateDownloadable: true,
    updateDownload: {
      ...snapshot.updateDownload,
      phase: 'downloading',
      version: '9.9.9',
      percent: 40,
      progressText: '40 of 100 MB',
    },
    library: {
      ...snapshot.library,
      totalRecordings: 41,
      hoursRecorded: 52.5,
      totalText: '310.4 GB',
      freeText: '1.9 GB',
      folders: [tile(LONG_TITLE, 20), tile('Nature Hour', 12), tile('Late Film', 1)],
    },
  };

  const usualControls = buildGlanceControls(controls);
  const fullControls = buildGlanceControls({
    ...controls,
    recordingsDir: '/media/ada/The big drive in the living room/Television/Recordings',
    update: {
      available: true,
      headline: 'Version 9.9.9 is available',
      busyReason: 'Recording until 9:30 PM',
      safeNow: false,
      security: false,
    },
    tve: { signInOpen: false, checking: false, working: 12, total: 31 },
    library: {
      folders: [
        {
          id: 'films',
          path: '/media/ada/The big drive in the living room/Films and series',
          enabled: true,
          problem: null,
        },
        { id: 'old', path: '/media/ada/old', enabled: false, problem: 'The drive is not connected' },
      ],
      scan: { busy: false, line: '312 titles found', ignored: 3 },
    },
  });
  const nothingFound = {
    deviceCount: 0,
    deviceName: null,
    noTunerSinceMs: now - HOUR_MS,
    epgLastSyncAtMs: null,
  };
  return {
    first: {
      snapshot: build({ discoveryStatus: 'none' }, { ...nothingFound, discoveryStatus: 'none' }),
      controls: usualControls,
    },
    usual: { snapshot: build(evening), controls: usualControls },
    full: {
      snapshot: build(full, {
        tunnelPhase: 'reconnecting',
        tunnelRetryInSec: 8,
        epgLastSyncAtMs: null,
        freeGb: 1.9,
      }),
      controls: fullControls,
    },
    signedOut: {
      snapshot: build({ ...evening, signedIn: false }, { signedIn: false }),
      controls: usualControls,
    },
  };
}

const HEALTHY: HealthInput = {
  signedIn: true,
  localServerHealthy: true,
  heartbeatRunning: true,
  heartbeatLastOkAtMs: null,
  tunnelPhase: 'connected',
  tunnelRetryInSec: null,
  deviceCount: 1,
  discoveryStatus: 'ok',
  noTunerSinceMs: null,
  blockedSinceMs: null,
  deviceName: 'HOME-2T',
  tuners: { total: 2, inUse: 0 },
  epgLastSyncAtMs: null,
  freeGb: 950.2,
  recordedBytesPerHour: null,
  volumeAbsentReason: null,
};
