/** The states in which the agent's windows are tested and photographed: for each, what their pages are told. */
import { config } from '../../src/config.js';
import { directStatusWords } from '../../src/services/away/directAccess/words.js';
import { formatGb } from '../../src/services/core/units.js';
import { glanceControlsInput } from '../../src/services/desktop/glanceActions.js';
import type { ControlSection, GlanceControlsInput } from '../../src/services/desktop/glanceControls.js';
import { buildGlanceControls } from '../../src/services/desktop/glanceControls.js';
import type { LibraryShape } from '../../src/services/desktop/libraryShape.js';
import { buildLibraryShape } from '../../src/services/desktop/libraryShape.js';
import {
  buildHeadline,
  buildHealth,
  buildOutlook,
  overallMark,
} from '../../src/services/desktop/statusSnapshot/health.js';
import type { DetailsSnapshot } from '../../src/services/desktop/statusSnapshot/snapshots.js';
import { getDetailsSnapshot } from '../../src/services/desktop/statusSnapshot.js';
import type { InboxEntry } from '../../src/services/notifications/notifyStore.js';
import { missReason, problemReason } from '../../src/services/notifications/raisers.js';
import type { TunerSignal } from '../../src/services/tuners/deviceClient.js';
import type { UpdateState } from '../../src/services/update/updateAdvice.js';
import { adviseUpdate } from '../../src/services/update/updateAdvice.js';
import { getUpdateState } from '../../src/services/update/updater.js';

export interface PageState {
  /** It contains everything that the glance reads, too. */
  snapshot: DetailsSnapshot;
  /**
   * The sections that `buildGlanceControls` makes from the input, ready to be shown.
   */
  controls: ControlSection[];
}

/**
 * `first` is a new agent without a tuner. In `noSpace`, one programme is being recorded and no other can be. `full` has
 * every kind of content at once. In `locked`, the user has left the keyring locked.
 */
export type PageStates = Record<'first' | 'usual' | 'noSpace' | 'full' | 'signedOut' | 'locked', PageState>;

const MIN_MS = 60_000;
const HOUR_MS = 60 * MIN_MS;
const DAY_MS = 24 * HOUR_MS;
/**
 * The main tuner box. Its fields are spread into `device` and `deviceConfirm`, and its id links
 * the signals with the holds.
 */
const BOX = { id: '10AB20CD', name: 'HOME-2T', ip: '192.168.1.20' };
/**
 * A second box, which appears in the `full` state with one tuner that another machine holds.
 */
const OTHER_BOX = '99CD10AB';
const LONG_PATH = '/media/ada/The big drive in the living room';
const LONG_TITLE = 'The Evening News with the Weather, the Traffic and Everything Else That Happened Today';
/** A programme's title is text from outside. The pages must show it as it is. */
export const MARKUP_TITLE = '<img src=x onerror="document.title=1">';
/**
 * The number of poster pictures. Poster numbers wrap around at it, so they run from 0 to 5.
 */
const POSTERS = 6;

/** Builds the states with the agent's own functions. The shell must have been set. */
export async function buildPageStates(): Promise<PageStates> {
  // One moment for all the states. Times are offsets from it, so that ages and remaining times
  // agree with each other.
  const now = Date.now();
  // The agent's real snapshot is the base. Fields that are not replaced below keep what the agent
  // reports at this moment.
  const snapshot = await getDetailsSnapshot({ signedIn: true });
  // The copy is shallow: the lines below write the words into the same `direct` object that
  // `glanceControlsInput` returned.
  const controls = { ...glanceControlsInput(), recordingsDir: '/home/ada/Trevik/Recordings' };
  const { mode, port } = controls.direct;
  controls.direct.words = directStatusWords('on', port, { mode, onDemand: true });
  controls.p2p = 'Peer-to-peer: ready';

  // The states build on each other: this one on the agent's snapshot, `usual` on this one, and the
  // other four on `usual`. A field that is changed here reaches them all unless a later step
  // replaces it.
  const first: DetailsSnapshot = {
    ...snapshot,
    connection: {
      ...snapshot.connection,
      tunnel: 'connected',
      heartbeatLastOkAtMs: now - 20_000,
      lanAddress: '192.168.1.5:8089',
      takenPort: null,
      localServerHealthy: true,
    },
    discoveryStatus: 'none',
    epg: { ...snapshot.epg, running: true, nextRunAt: now + 5 * MIN_MS },
    encoder: { ...snapshot.encoder, verdict: 'accelerated', summary: 'Quick Sync — hardware accelerated' },
    storage: {
      ...snapshot.storage,
      dir: controls.recordingsDir,
      freeGb: 950.2,
      totalGb: 2000,
      recordingCount: 0,
    },
    recent: [],
    library: buildLibraryShape([]),
    updateCheck: { lastCheckAtMs: now - 2 * MIN_MS, lastError: null },
    isScheduleKnown: true,
    schedulerLastPollAtMs: now - 10_000,
    hasLogFile: true,
  };
  const usual = usualEvening(first, now);
  const full = fullEvening(usual, now);
  // Keeps the tuners, the library and the next programme of the usual evening. Just the sign-in,
  // the connection and the last poll, now an hour old, differ.
  const signedOut = {
    ...usual,
    signedIn: false,
    schedulerLastPollAtMs: now - HOUR_MS,
    connection: { ...usual.connection, tunnel: 'signedOut' },
  };
  // Finishes a state. The health and the headline are worked out here, from the final values, so a
  // state must be changed before it is passed in. The controls are shared unless a state brings
  // its own.
  const stateOf = (state: DetailsSnapshot, input: GlanceControlsInput = controls): PageState => ({
    snapshot: withHeadline(state),
    controls: buildGlanceControls(input),
  });
  // `locked` is the signed-out state with the keyring flag on top, so `signedIn` stays false in
  // it. `full` is the one state with controls of its own.
  return {
    first: stateOf(first),
    usual: stateOf(usual),
    noSpace: stateOf(eveningWithoutSpace(usual, now)),
    full: stateOf(full, { ...controls, ...fullControls(full) }),
    signedOut: stateOf(signedOut),
    locked: stateOf({ ...signedOut, isKeyringLocked: true }),
  };
}

/**
 * An evening on which nothing is being recorded: two idle tuners, four planned recordings and a
 * filled library.
 */
function usualEvening(first: DetailsSnapshot, now: number): DetailsSnapshot {
  // The film starts in 95 minutes and lasts an hour. The effective times equal the planned ones.
  const start = now + 95 * MIN_MS;
  const times = { startMs: start, effStartMs: start, endMs: start + HOUR_MS, effEndMs: start + HOUR_MS };
  // Must be the same number as `freeGb` in the storage of `first`, because the library receives
  // the free space separately. The recording count below is taken from this library, so those two
  // cannot differ.
  const library = libraryOf(now, 950.2);
  return {
    ...first,
    next: { id: 'film', title: 'Late Film', episodeTitle: undefined, channelNumber: '5.1', ...times },
    scheduledCount: 4,
    tuners: { total: 2, inUse: 0 },
    discoveryStatus: 'ok',
    device: { ...BOX, tunerCount: 2, deviceCount: 1 },
    epg: { ...first.epg, lastSuccessAt: now - 3 * HOUR_MS, lastChannels: 45, nextRunAt: now + 17 * HOUR_MS },
    storage: { ...first.storage, recordingCount: library.totalRecordings },
    library,
    notifications: { ...first.notifications, permissionExplained: true, lastTestAt: now - 9 * DAY_MS },
  };
}

/**
 * A programme of one hour that began 20 minutes ago and has 40 minutes left. The holds of tuner 0
 * use the same 20 minutes. Change them together.
 */
function newsNow(now: number): DetailsSnapshot['recordingNow'][number] {
  const times = { startedAtMs: now - 20 * MIN_MS, endsAtMs: now + 40 * MIN_MS };
  return { title: LONG_TITLE, channelNumber: '7.1', ...times };
}

/**
 * One of the two tubers is in use, so there is one recording, one signal and one hold, all for
 * tuner 0. The 1.9 GB of free space stands in the storage and in the library, which must agree.
 */
function eveningWithoutSpace(usual: DetailsSnapshot, now: number): DetailsSnapshot {
  return {
    ...usual,
    recordingNow: [newsNow(now)],
    tuners: { total: 2, inUse: 1 },
    tunerSignals: [signalOf(BOX.id, 0, 92, now)],
    tunerHolds: [holdOf(0, LONG_TITLE, now - 20 * MIN_MS)],
    storage: { ...usual.storage, freeGb: 1.9 },
    library: libraryOf(now, 1.9),
  };
}

/**
 * Starts from the usual evening and fills the parts that are empty there. The lists must fit each
 * other: each of the two recordings has a signal and a hold on the main box, with the same title
 * and start.
 */
function fullEvening(usual: DetailsSnapshot, now: number): DetailsSnapshot {
  const inbox = inboxOf(now);
  // Seven of the eight entries. They keep the inbox's order, newest first, which the `slice` below
  // relies on: it takes entries 0 to 4, so the missed recordings at 5 and 6 fall outside. That is
  // why `missedShown` is false while `missedUnread` is true.
  const unread = inbox.filter(({ readAtMs }) => readAtMs === null);
  // The four entries lie two, three, four and five days back.
  const missed = [LONG_TITLE, 'Nature Hour', 'Quiz', 'Harbour Stories'].map((title, n) => ({
    title,
    channelNumber: '5.1',
    atMs: now - (n + 2) * DAY_MS,
    reason: missReason('MACHINE_ASLEEP', '5.1'),
  }));
  // Channel 6.1 is what `signalOf` gives for tuner 1, and `holdOf` for that tuner starts at the
  // same five minutes.
  const oddNow = { title: MARKUP_TITLE, channelNumber: '6.1', startedAtMs: now - 5 * MIN_MS };
  const recordingNow = [newsNow(now), { ...oddNow, endsAtMs: now + HOUR_MS }];
  // The last good heartbeat, 12 minutes ago, is also used below as the time of the scheduler's
  // last poll.
  const connection = { tunnel: 'reconnecting', tunnelRetryInSec: 8, heartbeatLastOkAtMs: now - 12 * MIN_MS };
  return {
    ...usual,
    recordingNow,
    tuners: { total: 2, inUse: 2 },
    tunerSignals: [
      signalOf(BOX.id, 0, 92, now),
      signalOf(BOX.id, 1, 47, now),
      signalOf(OTHER_BOX, 0, null, now),
    ],
    tunerHolds: [
      holdOf(0, LONG_TITLE, now - 20 * MIN_MS),
      holdOf(1, MARKUP_TITLE, now - 5 * MIN_MS),
      { hdhomerunId: OTHER_BOX, tunerIndex: 0, hold: { kind: 'external', targetIp: '192.168.1.9' } },
    ],
    deviceConfirm: { anyUnconfirmed: true, devices: [{ ...BOX, tuners: 2, confirmed: false }] },
    missed: { count: missed.length, items: missed },
    alerts: {
      unread: unread.length,
      items: unread.slice(0, 5),
      missedShown: false,
      missedUnread: true,
      missedAcknowledged: false,
    },
    notifications: {
      ...usual.notifications,
      suppressedByRateLimit: 1,
      holding: ['Connection lost'],
      inbox,
      unreadCount: unread.length,
    },
    connection: { ...usual.connection, ...connection },
    schedulerLastPollAtMs: connection.heartbeatLastOkAtMs,
    storage: { ...usual.storage, dir: `${LONG_PATH}/Television/Recordings` },
    epg: { ...usual.epg, lastSuccessAt: now - 2 * DAY_MS, lastSkipReason: 'The backend did not answer' },
    update: adviseUpdate({ state: updateOffer(), activeRecordings: recordingNow, viewerCount: 0 }),
    updateDownloadable: true,
    updateDownload: {
      ...usual.updateDownload,
      version: '9.9.9',
      phase: 'downloading',
      percent: 40,
      progressText: '40 of 100 MB',
    },
  };
}

/**
 * Keeps the agent's own update state and replaces just the latest version. The version must match
 * the one in `updateDownload`, which shows the same update being downloaded. The notes have two
 * lines, to be shown as such.
 */
function updateOffer(): UpdateState {
  const notes = 'Recordings start faster.\nFixes the guide of channels with two numbers.';
  const pageUrl = `https://${config.posterImageHost}/releases`;
  return { ...getUpdateState(), latest: { version: '9.9.9', pageUrl, notes } };
}

/**
 * Takes the finished `full` snapshot, so that the controls name the same recordings folder and the
 * same update as the rest of the page. The caller spreads the result over the shared controls, so
 * fields that are left out here keep their usual values.
 */
function fullControls({ storage, update }: DetailsSnapshot): Partial<GlanceControlsInput> {
  // One folder that works and one that is switched off with a problem, so both kinds of row
  // appear.
  const films = { id: 'films', path: `${LONG_PATH}/Films and series`, enabled: true, problem: null };
  const old = { id: 'old', path: '/media/ada/old', enabled: false, problem: 'The drive is not connected' };
  return {
    recordingsDir: storage.dir,
    update: { ...update, available: true },
    tve: { signInOpen: false, checking: false, working: 12, total: 31 },
    library: { folders: [films, old], scan: { busy: false, line: '312 titles found', ignored: 3 } },
  };
}

/** Adds the health rows, the overall mark and the sentences on top that follow from the rest. */
function withHeadline(state: DetailsSnapshot): DetailsSnapshot {
  const { signedIn, isKeyringLocked, connection, device, recordingNow, alerts } = state;
  // Values that the snapshot does not hold are fixed here at their untroubled setting, such as
  // `isOffline: false`. To show one of those problems, a state would need a way to pass it in. A
  // null device becomes a count of 0 and a null name.
  const health = buildHealth({
    signedIn,
    isKeyringLocked,
    localServerHealthy: connection.localServerHealthy,
    heartbeatRunning: true,
    heartbeatLastOkAtMs: connection.heartbeatLastOkAtMs,
    isOffline: false,
    awakeSinceMs: 0,
    tunnelPhase: connection.tunnel,
    tunnelRetryInSec: connection.tunnelRetryInSec,
    tunnelKeepsFailing: false,
    deviceCount: device === null ? 0 : 1,
    discoveryStatus: state.discoveryStatus,
    noTunerSinceMs: null,
    blockedSinceMs: null,
    deviceName: device?.name ?? null,
    deviceSilentSinceMs: null,
    lacksChannels: false,
    tuners: state.tuners,
    epgLastSyncAtMs: state.epg.lastSuccessAt,
    freeGb: state.storage.freeGb,
    recordedBytesPerHour: null,
    volumeAbsentReason: null,
  });
  // The mark needs the health rows, and the headline and the outlook need the mark, so this order
  // matters. A locked keyring counts as signed in for the mark, although `signedIn` is false then.
  const overall = overallMark(signedIn || isKeyringLocked, health, alerts.unread, recordingNow.length);
  return {
    ...state,
    health,
    overall,
    headline: buildHeadline(overall, recordingNow, health, alerts.unread, state),
    outlook: buildOutlook(overall, recordingNow, health, state),
  };
}

/** Seven unread alerts and a read one. The oldest unread ones are about missed recordings. */
function inboxOf(now: number): InboxEntry[] {
  // The position decides what an entry becomes: 5 and 6 are missed recordings, 2 was held back by
  // the rate limit, and 7 has been read. Inserting a title shifts these roles.
  const titles = [
    LONG_TITLE,
    MARKUP_TITLE,
    'Quiz',
    'Garden Hour',
    'The Harbour',
    LONG_TITLE,
    'Nature Hour',
    'Late Film',
  ];
  // Entries are nine hours apart: the first is 9 hours old, the last 8 × 9 = 72 hours. The single
  // `rateLimited` entry matches `suppressedByRateLimit: 1` in the full evening.
  return titles.map((title, n) => {
    const isMissed = n === 5 || n === 6;
    return {
      id: `alert${n}`,
      category: isMissed ? 'missed' : 'recordingProblem',
      title: isMissed ? `KORVA missed “${title}”` : `Recording failed: “${title}”`,
      body: isMissed
        ? `${missReason('MACHINE_ASLEEP', '5.1')} Nothing was recorded.`
        : `${problemReason('NO_SIGNAL')} Nothing was saved.`,
      delivery: n === 2 ? 'rateLimited' : 'shown',
      atMs: now - (n + 1) * 9 * HOUR_MS,
      readAtMs: n < 7 ? null : now,
    };
  });
}

/** A folder of each kind: a pile, four posters, none, and a single recording. */
function libraryOf(now: number, freeGb: number): LibraryShape {
  // The remainder keeps the number within the existing pictures: 5 stays 5, 6 becomes 0 and 12
  // becomes 0 again.
  const poster = (n: number) => `https://${config.posterImageHost}/posters/${n % POSTERS}.png`;
  // Makes `count` recordings of one title, a day apart, the newest at `now`. Each is 7.2 GB and 75
  // minutes long. `posterUrl` is asked with the position, so a title can have one poster, several
  // or none.
  const recordings = (title: string, count: number, posterUrl: (n: number) => string | undefined) =>
    Array.from({ length: count }, (_, n) => ({
      title,
      atMs: now - n * DAY_MS,
      sizeBytes: 7.2e9,
      durationSec: 4500,
      failed: false,
      posterUrl: posterUrl(n),
    }));
  // Together 20 + 12 + 8 + 1 = 41 recordings. The posters of "Nature Hour" begin at 1 and run
  // through all six pictures twice.
  return buildLibraryShape(
    [
      ...recordings(LONG_TITLE, 20, () => poster(0)),
      ...recordings('Nature Hour', 12, (n) => poster(n + 1)),
      ...recordings('Quiz', 8, () => undefined),
      ...recordings('The Harbour', 1, () => poster(5)),
    ],
    { freeText: formatGb(freeGb) },
  );
}

/**
 * Tuner 0 is on channel 7.1 and tuner 1 on 6.1, which are the channels of the two recordings.
 * `quality` serves as strength and as signal quality, and null leaves both without a value. The
 * symbol quality stays at 100 either way.
 */
function signalOf(hdhomerunId: string, tunerIndex: number, quality: number | null, now: number): TunerSignal {
  return {
    hdhomerunId,
    tunerIndex,
    channelVct: `${7 - tunerIndex}.1`,
    channelName: 'HILL',
    isRecording: false,
    signalStrengthPct: quality,
    signalQualityPct: quality,
    symbolQualityPct: 100,
    frequencyHz: 533e6,
    targetIp: null,
    networkRateBps: null,
    sampledAt: new Date(now).toISOString(),
  };
}

/**
 * Describes a tuner of the main box that a recording holds. The hold by another machine on the
 * second box has a different shape and is therefore written out in `fullEvening`. `sinceMs`
 * becomes ISO text, unlike the millisecond times of the recordings.
 */
function holdOf(tunerIndex: number, title: string, sinceMs: number): DetailsSnapshot['tunerHolds'][number] {
  const heldSinceTs = new Date(sinceMs).toISOString();
  return {
    hdhomerunId: BOX.id,
    tunerIndex,
    hold: { kind: 'recording', recordingId: `recording${tunerIndex}`, title, heldSinceTs },
  };
}
