/** Collects the agent's state for the windows and the diagnostics. Asking for a snapshot changes nothing. */
import { config } from '../../config.js';
import { isKeyringLocked } from '../../session/auth.js';
import { readRecordingsSpace } from '../core/diskCheck.js';
import type { VolumeSpace } from '../core/driveState.js';
import { LOCAL_PORT } from '../core/localPort.js';
import { getLogFilePath, getLogTail } from '../core/log.js';
import { getRecordingsDirSource, resolveRecordingsDir } from '../core/paths.js';
import { getRecordingsDir } from '../core/recordingsDir.js';
import { countRecordingFiles } from '../core/recordingsOnDisk.js';
import { awakeMs } from '../core/sleepJournal.js';
import { measuredBytesPerHourForDir } from '../core/storageSummary.js';
import { formatGb } from '../core/units.js';
import { getConfirmedDevices } from '../core/userConfig.js';
import { getGuidePushState } from '../guide/hdhrGuidePush.js';
import { getRecentRecordings, SCAN_MAX_ENTRIES } from '../library/recentRecordings.js';
import { backendBackoff } from '../link/backoff.js';
import { getHeartbeatState, getLocalIp } from '../link/heartbeat.js';
import { getTunnelState, isLeftToRecorder } from '../link/tunnel.js';
import {
  encoderLabel,
  encoderProbed,
  encoderSummary,
  encoderVerdict,
  selectedEncoder,
} from '../media/ffmpegCaps.js';
import { resolveFfmpegBin } from '../media/platform.js';
import { getInbox, getMissedRecordingsAckMs, unreadAlertCount } from '../notifications/inbox.js';
import { getNotifierState } from '../notifications/notifierState.js';
import { missReason, thisComputer } from '../notifications/raisers.js';
import { standbyLabel } from '../recording/deviceClaim.js';
import { nextStep } from '../recording/nextStep.js';
import { allProgrammes, isLeftToOtherAgent } from '../recording/programmes.js';
import { getActiveRecordings } from '../recording/recorder.js';
import type { MissedSchedule, UpcomingSchedule } from '../recording/scheduler.js';
import {
  effectiveWindow,
  getLastPollAt,
  getMissedSchedules,
  getScheduledCount,
  getUpcomingSchedules,
} from '../recording/scheduler.js';
import { currentTunerHoldSources, holdOfTuner } from '../server/tunerHolds.js';
import { backgroundTunerCount } from '../tuners/backgroundTuners.js';
import type { DeviceStatusFacts } from '../tuners/deviceClient.js';
import {
  fetchDeviceStatusFacts,
  getCachedDevices,
  getPrimaryDevice,
  getPrimarySilentSince,
  tunerSignalsOf,
} from '../tuners/deviceClient.js';
import { getDiscoveryState, lacksChannels } from '../tuners/discovery.js';
import { getMaxConcurrentStreams, tunersInUse } from '../tuners/tunerUse.js';
import { currentUpdateAdvice } from '../update/currentUpdateAdvice.js';
import { canDownloadInApp, getDownloadStatus } from '../update/updateDownload.js';
import { getUpdateState } from '../update/updater.js';
import { wakeSettingsLine } from '../uptime/wakeCapability.js';
import { getWatchdogState } from '../uptime/watchdog.js';
import { isLocalPortTaken } from '../viewers/localRequest.js';
import { buildLibraryShape } from './libraryShape.js';
import type { HealthInput } from './statusSnapshot/health.js';
import { buildHeadline, buildHealth, buildOutlook, overallMark } from './statusSnapshot/health.js';
import { createDriveReader } from './statusSnapshot/recordingsDrive.js';
import type {
  AlertSummary,
  DetailsSnapshot,
  DeviceConfirm,
  DiskSummary,
  GlanceSnapshot,
} from './statusSnapshot/snapshots.js';

export type { DetailsSnapshot, GlanceSnapshot } from './statusSnapshot/snapshots.js';

/**
 * This limits only the rows of the glance; the count beside them still covers all visible misses.
 */
const MISSED_SHOWN = 3;
const ALERTS_SHOWN = 5;
const RECENT_SHOWN = 5;
const LOG_LINES = 60;

/**
 * The readers are created once for the module, so both snapshots use the same ones. A result can
 * be null while the drive could not be read, and the code below has to handle that.
 */
const readSpace = createDriveReader(readRecordingsSpace);
/**
 * The folder is looked up inside the callback, at each measurement, so a change of the recordings
 * folder is followed without a restart.
 */
const measureRate = createDriveReader(async () => measuredBytesPerHourForDir(await getRecordingsDir()));
const countRecordings = createDriveReader(async () => countRecordingFiles(await getRecordingsDir()));
/**
 * The list is read up to the scan limit because the library summary needs all of it; the recent
 * rows are cut from the same result.
 */
const listRecordings = createDriveReader(() => getRecentRecordings(SCAN_MAX_ENTRIES));

/** Never waits for the network, because the glance opens with it. */
export async function getGlanceSnapshot({ signedIn }: { signedIn: boolean }): Promise<GlanceSnapshot> {
  return glanceOf(signedIn);
}

/** Also asks the tuner devices over the network. */
export async function getDetailsSnapshot({ signedIn }: { signedIn: boolean }): Promise<DetailsSnapshot> {
  // The four parts run side by side, so the wait is that of the slowest one. Failing tuner devices
  // yield an empty list, and the rest of the details still appears; a rejection of another part
  // would reject the whole snapshot.
  const [glance, devices, recordings, recordingCount] = await Promise.all([
    glanceOf(signedIn),
    fetchDeviceStatusFacts().catch(() => []),
    listRecordings(),
    countRecordings(),
  ]);
  // The state from here on is read after the wait, so it is not older than the devices' answers.
  const primary = getPrimaryDevice();
  const tunnel = getTunnelState();
  const heartbeat = getHeartbeatState();
  const localIp = getLocalIp();
  // Read once because two fields depend on it and must not contradict each other. A taken port
  // gives `takenPort` and no `lanAddress`; a free one gives no `takenPort`, and an address if the
  // local IP is known.
  const isPortTaken = isLocalPortTaken();
  const { latest, lastCheckAt, lastError } = getUpdateState();
  // Taken from the glance instead of measured again, so that the library's free space agrees with
  // the storage figures and the health row. The library gets no text for it when the drive is
  // absent or unmeasured.
  const { freeGb, volumePresent } = glance.disk;
  // The glance is spread first because later keys replace earlier ones. Spread last, it would put
  // its short `missed` list back in place of the full one.
  return {
    ...glance,
    missed: missedSummary(Infinity), // the glance refers to this list for the rest of its own
    device: primary && {
      id: primary.DeviceID,
      name: primary.FriendlyName ?? '',
      ip: primary.ip,
      tunerCount: primary.TunerCount ?? 0,
      deviceCount: getCachedDevices().length,
    },
    ...tunerFacts(devices),
    storage: {
      ...glance.disk,
      source: getRecordingsDirSource(),
      recordingCount,
    },
    encoder: {
      ffmpegPath: resolveFfmpegBin(),
      verdict: encoderVerdict(),
      name: selectedEncoder(),
      label: encoderLabel(),
      summary: encoderSummary(),
      probed: encoderProbed(),
    },
    connection: {
      tunnel: tunnel.phase,
      tunnelRetryInSec: tunnel.retryInSec,
      backendUrl: config.backendUrl,
      heartbeatLastOkAtMs: heartbeat.lastOkAt,
      heartbeatLastFailReason: heartbeat.lastFailReason,
      lanAddress: localIp === undefined || isPortTaken ? null : `${localIp}:${LOCAL_PORT}`,
      takenPort: isPortTaken ? LOCAL_PORT : null,
      localServerHealthy: localServerHealthy(),
    },
    epg: getGuidePushState(),
    update: currentUpdateAdvice(),
    updateDownload: getDownloadStatus(),
    updateDownloadable: canDownloadInApp(latest),
    updateCheck: { lastCheckAtMs: lastCheckAt, lastError },
    recent: recordings?.slice(0, RECENT_SHOWN) ?? null,
    // The recorder remembers deleted recordings for a while.
    library:
      recordings &&
      buildLibraryShape(
        recordings.filter(({ isOnDisk }) => isOnDisk),
        { freeText: volumePresent && freeGb !== null ? formatGb(freeGb) : null },
      ),
    logTail: getLogTail(LOG_LINES),
    hasLogFile: getLogFilePath() !== null,
    schedulerLastPollAtMs: getLastPollAt(),
    wake: wakeSettingsLine(),
    notifications: getNotifierState(),
  };
}

/** Returns the missed recordings that ended after the user acknowledged the list. */
export function visibleMisses<Missed extends Pick<MissedSchedule, 'effEndMs'>>(
  missed: readonly Missed[],
  acknowledgedMs: number,
): Missed[] {
  // The end of the programme decides, not its start, so one that was still on the air at the
  // acknowledgement remains visible. The comparison is strict: with an acknowledgement at 1000, an
  // end at 1000 is hidden and one at 1001 is shown.
  return missed.filter(({ effEndMs }) => effEndMs > acknowledgedMs);
}

async function glanceOf(signedIn: boolean): Promise<GlanceSnapshot> {
  const [space, rate] = await Promise.all([readSpace(), measureRate()]);
  const disk = diskSummary(space);
  // A rate is not passed on while the drive is absent; null is what the health input uses for "not
  // measured".
  const recordedBytesPerHour = disk.volumePresent ? rate : null;
  // Read once and used for both the health row and the glance, so that the two show the same
  // numbers.
  const tuners = { total: getMaxConcurrentStreams(), inUse: tunersInUse() };
  const health = buildHealth(healthInput(signedIn, disk, tuners, recordedBytesPerHour));
  // `startedAt` is a Date and is converted, while `deadlineAt` is already in milliseconds.
  const recordingNow = getActiveRecordings().map(({ title, channelNumber, startedAt, deadlineAt }) => ({
    title,
    channelNumber,
    startedAtMs: startedAt.getTime(),
    endsAtMs: deadlineAt,
  }));
  const alerts = alertSummary();
  const keyringLocked = isKeyringLocked();
  // A locked keyring counts as signed in for the mark only. Otherwise `overallMark` would return
  // "signedOut" and the headline would ask for a sign-in, although the user has to unlock the
  // keyring. With it, the Account row's warning gives "warn", or "bad" if another row is worse.
  const overall = overallMark(signedIn || keyringLocked, health, alerts.unread, recordingNow.length);
  // A due programme is named only when nothing is upcoming. The same plan goes into the headline,
  // the outlook and the snapshot itself, so they cannot disagree about what comes next.
  const plan = {
    next: getUpcomingSchedules(1)[0] ?? dueSchedule(),
    scheduledCount: getScheduledCount(),
    isScheduleKnown: getLastPollAt() !== null,
  };
  // The mark must be ready before the headline and the outlook, which both choose their text by
  // it. The standby label is added for the outlook alone and is not a field of the snapshot.
  return {
    overall,
    headline: buildHeadline(overall, recordingNow, health, alerts.unread, plan),
    outlook: buildOutlook(overall, recordingNow, health, { ...plan, standby: standbyLabel() }),
    version: config.agentVersion,
    signedIn,
    isKeyringLocked: keyringLocked,
    computerLabel: thisComputer(),
    recordingNow,
    ...plan,
    tuners,
    discoveryStatus: getDiscoveryState().status,
    deviceConfirm: deviceConfirm(),
    health,
    disk,
    missed: missedSummary(MISSED_SHOWN),
    alerts,
    epgLastSyncAtMs: getGuidePushState().lastSuccessAt,
    generatedAtMs: Date.now(),
  };
}

/**
 * Returns a programme that this agent should be recording but is not, for example because all tuners are busy; null when there is
 * none.
 */
function dueSchedule(): UpcomingSchedule | null {
  // The programmes are compared by identity below, so the recorder must hold the same objects that
  // `allProgrammes` returns. Copies would make a running recording look as if it had not started.
  const running = getActiveRecordings().map(({ programme }) => programme);
  // The first match in the order of `allProgrammes` is taken; nothing here sorts by time.
  const due = allProgrammes().find((programme) => {
    const facts = { nowMs: Date.now(), isActive: running.includes(programme), isArmed: false };
    // A programme left to another agent is skipped, because the glance would otherwise announce a
    // recording that this computer is not going to make.
    return nextStep(programme, facts) === 'record' && !isLeftToOtherAgent(programme.schedule);
  });
  if (due === undefined) return null;
  const { id, title, episodeTitle, channelNumber } = due.schedule;
  // The start of this window may already have passed. `buildOutlook` therefore promises a
  // recording only when the start is still ahead, and says nothing about one that is waiting.
  return { id, title, episodeTitle, channelNumber, ...effectiveWindow(due.schedule) };
}

/**
 * The disk, tuner and rate values are passed in, not read again, so the health rows rest on the
 * figures that the glance shows. While a tuner is in use, the silence of the primary device is
 * reported as null, so the Tuners row does not call a working device unreachable.
 */
function healthInput(
  signedIn: boolean,
  disk: DiskSummary,
  tuners: GlanceSnapshot['tuners'],
  recordedBytesPerHour: number | null,
): HealthInput {
  // Only the phase "reconnecting" is replaced below. Phases such as "signedOut" pass through even
  // when the tunnel is left to another agent, because they call for different advice.
  const tunnel = getTunnelState();
  const heartbeat = getHeartbeatState();
  const discovery = getDiscoveryState();
  // `awakeSinceMs` is a point in time derived from a duration: at 1,000,000 with 60,000 ms awake
  // it is 940,000. `connectionRow` counts offline time from there if the last heartbeat is older,
  // so sleep is left out. `volumeAbsentReason` needs its fallback text, because null there means
  // that the drive is mounted.
  return {
    signedIn,
    isKeyringLocked: isKeyringLocked(),
    localServerHealthy: localServerHealthy(),
    heartbeatRunning: heartbeat.running,
    heartbeatLastOkAtMs: heartbeat.lastOkAt,
    isOffline: heartbeat.isOffline,
    awakeSinceMs: Date.now() - awakeMs(),
    // An agent that leaves the tunnel to another one stays connected through its heartbeats.
    tunnelPhase: tunnel.phase === 'reconnecting' && isLeftToRecorder() ? 'connected' : tunnel.phase,
    tunnelRetryInSec: tunnel.retryInSec,
    tunnelKeepsFailing: backendBackoff.keepsFailing(),
    deviceCount: getCachedDevices().length,
    discoveryStatus: discovery.status,
    noTunerSinceMs: discovery.noTunerSinceMs,
    blockedSinceMs: discovery.blockedSinceMs,
    deviceName: getPrimaryDevice()?.FriendlyName ?? null,
    deviceSilentSinceMs: tuners.inUse > 0 ? null : getPrimarySilentSince(),
    lacksChannels: lacksChannels(),
    tuners,
    epgLastSyncAtMs: getGuidePushState().lastSuccessAt,
    freeGb: disk.freeGb,
    recordedBytesPerHour,
    volumeAbsentReason: disk.volumePresent ? null : (disk.volumeReason ?? 'drive not mounted'),
  };
}

/** Returns null while the watchdog does not check the local server. */
function localServerHealthy(): boolean | null {
  const watchdog = getWatchdogState();
  // `buildHealth` adds the Agent row only for false, so null raises no alarm.
  return watchdog.running ? watchdog.localServerHealthy : null;
}

/** A drive that could not be read yet counts as present, because it may only be slow. */
function diskSummary(space: VolumeSpace | null): DiskSummary {
  // Sizes are used only from a drive that is present and verified. An unverified reading of 120 GB
  // gives `freeGb` null, and the Free space row is then left out instead of judging by a doubtful
  // number. The path and the reason still come from the unfiltered reading.
  const measured = space?.volumePresent && !space.unverified ? space : null;
  return {
    freeGb: measured?.availGb ?? null,
    totalGb: measured?.totalGb ?? null,
    dir: space?.path ?? resolveRecordingsDir(),
    volumePresent: space?.volumePresent ?? true,
    volumeReason: space?.reason ?? null,
  };
}

function deviceConfirm(): DeviceConfirm {
  const confirmed = getConfirmedDevices();
  // `||` also skips an empty model or friendly name, which `??` would keep. For the tuner count
  // `??` is enough, since 0 is a valid value.
  const devices = getCachedDevices().map((device) => ({
    id: device.DeviceID,
    name: device.ModelNumber || device.FriendlyName || 'HDHomeRun',
    tuners: device.TunerCount ?? 0,
    ip: device.ip,
    confirmed: confirmed.includes(device.DeviceID),
  }));
  // With no devices, `some` returns false, so an empty list does not ask the user to confirm
  // anything.
  return { devices, anyUnconfirmed: devices.some((device) => !device.confirmed) };
}

/**
 * The count is taken before the cut: of 7 misses with `shown` 3, the result is count 7 and 3
 * items. Passing Infinity keeps them all, because `slice` then runs to the end.
 */
function missedSummary(shown: number): GlanceSnapshot['missed'] {
  const misses = visibleMisses(getMissedSchedules(), getMissedRecordingsAckMs());
  const items = misses.slice(0, shown).map(({ title, channelNumber, startMs, reasonCode }) => ({
    title,
    channelNumber,
    atMs: startMs,
    reason: missReason(reasonCode, channelNumber),
  }));
  return { count: misses.length, items };
}

function alertSummary(): AlertSummary {
  const inbox = getInbox();
  // These are the first five unread entries in the order of the inbox.
  const items = inbox.filter(({ readAtMs }) => readAtMs === null).slice(0, ALERTS_SHOWN);
  // The whole inbox is searched here, including read entries and those past the limit. If five
  // other unread alerts come before an unread miss, `missedShown` is false and `missedUnread` is
  // true. `missedUnread` and `missedAcknowledged` can both be true, as each needs just one
  // matching entry.
  const missed = inbox.filter(({ category }) => category === 'missed');
  return {
    unread: unreadAlertCount(),
    items,
    missedShown: items.some(({ category }) => category === 'missed'),
    missedUnread: missed.some(({ readAtMs }) => readAtMs === null),
    missedAcknowledged: missed.some(({ readAtMs }) => readAtMs !== null),
  };
}

function tunerFacts(
  devices: readonly DeviceStatusFacts[],
): Pick<DetailsSnapshot, 'tunerSignals' | 'tunerHolds'> {
  // Read once before the loop, so that all tuners are judged by the same sources.
  const sources = currentTunerHoldSources();
  // `holdOfTuner` gets the tuners of all devices, not just those of the device in question.
  const allTuners = devices.flatMap(({ tuners }) => tuners);
  const tunerSignals = tunerSignalsOf(devices);
  // Each signal gives exactly one hold in the same order, and both carry the device id and tuner
  // index that link them.
  const tunerHolds = tunerSignals.map(({ hdhomerunId, tunerIndex, targetIp }) => {
    const device = devices.find((one) => one.hdhomerunId === hdhomerunId);
    const tuner = device?.tuners.find(({ index }) => index === tunerIndex);
    // Null here means that the device or tuner is not in the list, or that no holder was found.
    // Both cases become "unknown" with the target address from the signal.
    const known = device && tuner ? holdOfTuner(tuner, device.ip, allTuners, sources) : null;
    const hold = known ?? ({ kind: 'unknown', targetIp } as const);
    // The background count is a total and does not say which tuner is meant. While it is above 0,
    // each unknown hold is taken for the agent's own work and sent as null; at 0 it stays
    // "unknown". Holds that were identified are not affected.
    const isOwnWork = hold.kind === 'unknown' && backgroundTunerCount() > 0;
    return { hdhomerunId, tunerIndex, hold: isOwnWork ? null : hold };
  });
  return { tunerSignals, tunerHolds };
}
