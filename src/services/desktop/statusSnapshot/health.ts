/** Summarises the agent's state for the user: the health rows, one overall mark and one headline sentence. */
import { config } from '../../../config.js';
import { ASSUMED_BYTES_PER_HOUR, BYTES_PER_GB, formatSpace } from '../../core/units.js';
import { thisComputerLower } from '../../notifications/raisers.js';
import type { DiscoveryStatus } from '../../tuners/discovery.js';
import { describeDuration, getBuildIdentity } from '../../uptime/buildIdentity.js';

/** `unknown` means that nothing has been measured yet. It counts as healthy. */
export type HealthLevel = 'ok' | 'warn' | 'bad' | 'unknown';

/** The pages find rows by these texts. */
export type HealthLabel =
  'Needs restart' | 'Agent' | 'Account' | typeof CONNECTION_LABEL | 'Tuners' | 'Guide data' | 'Free space';

export interface HealthItem {
  label: HealthLabel;
  level: HealthLevel;
  detail: string;
  /** What the user can do. Missing when there is nothing to do. */
  action?: string;
}

export type OverallMark = 'ok' | 'recording' | 'warn' | 'bad' | 'signedOut';

export interface HealthInput {
  signedIn: boolean;
  /** True while the stored sign-in cannot be read. */
  isKeyringLocked: boolean;
  /** Null while the watchdog has not probed the local server. */
  localServerHealthy: boolean | null;
  heartbeatRunning: boolean;
  heartbeatLastOkAtMs: number | null;
  /** True when several heartbeats in a row got no answer. */
  isOffline: boolean;
  /** When the agent started, or the computer last woke. */
  awakeSinceMs: number;
  tunnelPhase: string;
  /** The time until the next attempt, in seconds; null while none is planned. */
  tunnelRetryInSec: number | null;
  /** True after several failed attempts to connect the tunnel in a row. */
  tunnelKeepsFailing: boolean;
  deviceCount: number;
  discoveryStatus: DiscoveryStatus;
  noTunerSinceMs: number | null;
  blockedSinceMs: number | null;
  /** The name of the primary device. */
  deviceName: string | null;
  /** The time since which the primary device has not answered; null while it answers or sends a channel. */
  deviceSilentSinceMs: number | null;
  /** True when the primary device lists no channels. */
  lacksChannels: boolean;
  tuners: { total: number; inUse: number };
  epgLastSyncAtMs: number | null;
  /** The free space of the recordings drive; null when it was not measured. */
  freeGb: number | null;
  /** The size of a recorded hour; null when no recording could be measured. */
  recordedBytesPerHour: number | null;
  /** Set only while the recordings drive is not mounted. */
  volumeAbsentReason: string | null;
}

/** The planned recordings. The headline names them when there is no problem and no recording. */
export interface IdlePlan {
  next: { title: string; effStartMs: number } | null;
  scheduledCount: number;
  /** False until the backend has sent the list of recordings. An empty plan means nothing before that. */
  isScheduleKnown: boolean;
  /** Names the other agent that records for the household, if there is one. */
  standby?: string | null;
}

/** Says whether there will be another recording. `willRecord` is false while that is not known. */
export interface Outlook {
  willRecord: boolean;
  text: string;
}

export const CONNECTION_LABEL = 'KORVA connection';
const HEARTBEAT_STALE_MS = 5 * 60_000;
const EPG_STALE_MS = 30 * 3_600_000;
/** A search for tuners can fail for a moment, for example while the network comes up. */
const TUNER_UNCERTAINTY_GRACE_MS = 150_000;
const DAY_MS = 86_400_000;
const DRIVE_NOT_MOUNTED = 'Recording drive not mounted';
const TUNER_SILENT = 'Your HDHomeRun does not answer';
const TUNER_WITHOUT_CHANNELS = 'Your HDHomeRun lists no channels yet';
const SCHEDULE_UNKNOWN = 'The recording schedule is not known yet';
const NO_REMOTE_VIEWING = 'No remote viewing';
const REMOTE_VIEWING_NEEDS_SIGN_IN = 'Sign in to enable remote viewing';
const KEYRING_LOCKED = 'Keyring locked';
const WAIT = 'Nothing to do — this usually clears on its own within a minute.';

export function buildHealth(input: HealthInput, now = Date.now()): HealthItem[] {
  const rows = [
    restartRow(),
    input.localServerHealthy === false && agentRow(),
    accountRow(input),
    connectionRow(input, now),
    tunersRow(input, now),
    guideRow(input.epgLastSyncAtMs, now),
    spaceRow(input),
  ];
  return rows.filter((row) => row !== null && row !== false);
}

export function overallMark(
  signedIn: boolean,
  health: readonly HealthItem[],
  unreadAlerts: number,
  recordingCount: number,
): OverallMark {
  if (!signedIn) return 'signedOut';
  if (health.some(({ level }) => level === 'bad')) return 'bad';
  if (unreadAlerts > 0 || health.some(({ level }) => level === 'warn')) return 'warn';
  return recordingCount > 0 ? 'recording' : 'ok';
}

/** Returns the sentence that says how the agent is, and in a calm hour what it records next. */
export function buildHeadline(
  overall: OverallMark,
  recordingNow: readonly unknown[],
  health: readonly HealthItem[],
  unreadAlerts: number,
  idle?: IdlePlan,
): string {
  if (overall === 'signedOut') return 'Sign in to start recording';
  const current = currentSentence(recordingNow.length, health);
  if (current !== null) return [current, unseenClause(unreadAlerts)].filter(Boolean).join(' · ');
  if (unreadAlerts === 1) return 'Something failed and you have not seen it';
  if (unreadAlerts > 1) return `${unreadAlerts} things failed and you have not seen them`;
  if (idle?.next) return `Ready — “${idle.next.title}” records ${formatWhen(idle.next.effStartMs)}`;
  if (idle?.scheduledCount === 0)
    return idle.isScheduleKnown ? 'Ready — nothing is scheduled to record yet' : SCHEDULE_UNKNOWN;
  return 'Everything is working';
}

/** Returns the line below the headline; null when the headline already says what is recorded next, and by whom. */
export function buildOutlook(
  overall: OverallMark,
  recordingNow: readonly unknown[],
  health: readonly HealthItem[],
  { next, scheduledCount, isScheduleKnown, standby }: IdlePlan,
  now = Date.now(),
): Outlook | null {
  if (overall === 'signedOut' || (overall === 'ok' && !standby)) return null;
  if (standby) return { willRecord: true, text: standby }; // also if this computer could not record, as away from home
  const problemOf = (label: HealthLabel) =>
    health.find((item) => item.label === label && (item.level === 'bad' || item.level === 'warn'));
  const space = problemOf('Free space');
  if (space) {
    const remedy = space.detail === DRIVE_NOT_MOUNTED ? 'the drive is reconnected' : 'space is freed';
    const what = next ? `“${next.title}” will not record` : 'No recording can start';
    return { willRecord: false, text: `${what} until ${remedy}` };
  }
  const tuners = problemOf('Tuners');
  if (tuners) {
    const remedy =
      tuners.detail === TUNER_WITHOUT_CHANNELS ? 'its channels are scanned' : 'the tuner is found';
    return { willRecord: false, text: `Nothing can record from the antenna until ${remedy}` };
  }
  if (next && next.effStartMs > now)
    return { willRecord: true, text: `“${next.title}” records ${formatWhen(next.effStartMs, now)}` };
  if (next || scheduledCount > 0) return null; // a programme that waits for a tuner may not get one
  if (!isScheduleKnown) return { willRecord: false, text: SCHEDULE_UNKNOWN };
  return {
    willRecord: false,
    text: `Nothing${recordingNow.length > 0 ? ' else' : ''} is scheduled to record`,
  };
}

/** Returns a time such as "at 7:30 PM" or "tomorrow at 7:30 PM", in the computer's locale. */
export function formatWhen(ms: number, nowMs = Date.now()): string {
  const time = new Date(ms).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' });
  const days = daysUntil(ms, nowMs);
  if (days <= 0) return `at ${time}`;
  if (days === 1) return `tomorrow at ${time}`;
  const name: Intl.DateTimeFormatOptions =
    days < 7 ? { weekday: 'long' } : { month: 'short', day: 'numeric' };
  return `${new Date(ms).toLocaleDateString([], name)} at ${time}`;
}

/** Counts local midnights, so that a day of 23 or 25 hours is one day. */
function daysUntil(ms: number, nowMs: number): number {
  const midnight = (at: number) => new Date(at).setHours(0, 0, 0, 0);
  return Math.round((midnight(ms) - midnight(nowMs)) / DAY_MS);
}

/** Returns the sentence about the worst problem or the running recordings; null when there is neither. */
function currentSentence(recordingCount: number, health: readonly HealthItem[]): string | null {
  const bad = health.filter(({ level }) => level === 'bad');
  const worst = bad.find(({ label }) => label !== CONNECTION_LABEL);
  if (worst) return headlineFor(worst);
  if (bad.length > 0) {
    return recordingCount > 0
      ? 'Still recording — KORVA is unreachable'
      : 'KORVA is unreachable — scheduled recordings still start';
  }
  if (recordingCount > 0) return recordingCount === 1 ? 'Recording now' : `Recording ${recordingCount} shows`;
  const warning = health.find(({ level }) => level === 'warn');
  return warning ? headlineFor(warning) : null;
}

function unseenClause(unreadAlerts: number): string {
  if (unreadAlerts === 0) return '';
  if (unreadAlerts === 1) return '1 earlier failure you have not seen';
  return `${unreadAlerts} earlier failures you have not seen`;
}

function headlineFor({ label, level, detail }: HealthItem): string {
  switch (label) {
    case 'Agent':
      return 'The agent has stopped responding';
    case 'Account':
      return detail === KEYRING_LOCKED
        ? 'The keyring of this computer is locked'
        : 'Sign in to start recording';
    case 'Tuners':
      return [TUNER_SILENT, TUNER_WITHOUT_CHANNELS].includes(detail)
        ? detail
        : 'No tuner found on this network';
    case 'Free space':
      if (detail === DRIVE_NOT_MOUNTED) return DRIVE_NOT_MOUNTED;
      return level === 'bad' ? 'Out of space for new recordings' : 'Storage is filling up';
    case CONNECTION_LABEL:
      if (detail === NO_REMOTE_VIEWING) return 'Recording fine — no remote viewing';
      if (detail === REMOTE_VIEWING_NEEDS_SIGN_IN) return 'Recording fine — sign in to watch from away';
      return `KORVA is ${detail.toLowerCase()}`;
    default:
      return `${label}: ${detail}`;
  }
}

function restartRow(): HealthItem | null {
  const { stale, behindSec } = getBuildIdentity(config.agentVersion);
  if (!stale) return null;
  return {
    label: 'Needs restart',
    level: 'warn',
    detail: `Running code ${describeDuration(behindSec)} out of date`,
    action: 'Wait until nothing is recording, then quit KORVA and open it again.',
  };
}

function agentRow(): HealthItem {
  return {
    label: 'Agent',
    level: 'bad',
    detail: `Not responding on ${thisComputerLower()}`,
    action: 'Quit KORVA and open it again. If it keeps happening, restart the computer.',
  };
}

function accountRow({ signedIn, isKeyringLocked }: HealthInput): HealthItem | null {
  const label = 'Account';
  if (isKeyringLocked) {
    const action =
      'Unlock the keyring of this computer, so that KORVA can read its sign-in and hears of new and changed recordings.';
    return { label, level: 'warn', detail: KEYRING_LOCKED, action };
  }
  if (signedIn) return null;
  const action = 'Open the dashboard and sign in. Nothing will record until you do.';
  return { label, level: 'bad', detail: 'Sign in required', action };
}

/** A failing heartbeat means offline, even while the tunnel still counts as connected. */
function connectionRow(input: HealthInput, now: number): HealthItem {
  const { heartbeatRunning, heartbeatLastOkAtMs: lastOkAt, tunnelPhase, tunnelRetryInSec } = input;
  const row = (level: HealthLevel, detail: string, action?: string): HealthItem => ({
    label: CONNECTION_LABEL,
    level,
    detail,
    ...(action && { action }),
  });
  // The account's row says what to do. The advice below would contradict it.
  if (input.isKeyringLocked) return row('unknown', 'Not connected');
  if (!input.signedIn) return row('unknown', REMOTE_VIEWING_NEEDS_SIGN_IN);
  if (!heartbeatRunning) return row('unknown', 'Not started');
  if (lastOkAt === null && !input.isOffline) return row('warn', 'Connecting…', WAIT);
  if (lastOkAt === null || now - lastOkAt > HEARTBEAT_STALE_MS) {
    // No reply was due before the agent started, nor while the computer slept.
    const offlineMs = now - Math.max(lastOkAt ?? 0, input.awakeSinceMs);
    if (offlineMs <= HEARTBEAT_STALE_MS) return row('warn', 'Connecting…', WAIT);
    return row(
      'bad',
      `Offline for ${formatAge(offlineMs)}`,
      'Recording still works. Check this computer’s internet connection — until it is back, you cannot watch or change anything from away.',
    );
  }
  // A firewall or proxy can keep the tunnel away for good, while heartbeats arrive.
  const advice = input.tunnelKeepsFailing ? 'Recording and watching at home are unaffected.' : WAIT;
  switch (tunnelPhase) {
    case 'connected':
      return row('ok', 'Connected');
    case 'connecting':
      return row('warn', 'Connecting…', advice);
    case 'reconnecting':
      return row('warn', tunnelRetryInSec ? `Reconnecting in ${tunnelRetryInSec}s` : 'Reconnecting…', advice);
    case 'signedOut':
      return row(
        'warn',
        REMOTE_VIEWING_NEEDS_SIGN_IN,
        'Open the dashboard and sign in. Recordings already scheduled keep running.',
      );
    default:
      return row(
        'warn',
        NO_REMOTE_VIEWING,
        'Recording and watching at home are unaffected. If you need to watch from away, quit and reopen KORVA.',
      );
  }
}

function tunersRow(input: HealthInput, now: number): HealthItem {
  const { deviceCount, discoveryStatus: status, deviceSilentSinceMs: silentSince, tuners } = input;
  const label = 'Tuners';
  if (input.lacksChannels && !silentSince) {
    return {
      label,
      level: 'warn',
      detail: TUNER_WITHOUT_CHANNELS,
      action:
        'Scan for channels in the HDHomeRun app, or on the page that the HDHomeRun shows in a browser. KORVA asks it again every minute, so the channels appear on their own.',
    };
  }
  if (deviceCount > 0 && !silentSince) {
    const name = input.deviceName ?? `${deviceCount} device(s)`;
    const use = tuners.inUse === 0 ? `${tuners.total} free` : `${tuners.inUse} of ${tuners.total} in use`;
    return { label, level: 'ok', detail: `${use} · ${name}` };
  }
  const isRecent = (since: number | null) => since !== null && now - since < TUNER_UNCERTAINTY_GRACE_MS;
  if (status === 'pending') return { label, level: 'unknown', detail: 'Looking for your tuner…' };
  if (status === 'blocked') {
    if (isRecent(input.blockedSinceMs))
      return { label, level: 'unknown', detail: 'Still looking for your tuner…' };
    return {
      label,
      level: 'bad',
      detail: 'Can’t check for a tuner — no access to the local network',
      action:
        'This computer could not reach the local network, so KORVA cannot tell whether your tuner is there. On macOS open System Settings → Privacy & Security → Local Network and turn KORVA on. KORVA keeps re-checking, so it will pick the tuner up on its own once access is allowed.',
    };
  }
  if (isRecent(silentSince ?? (status === 'none' ? input.noTunerSinceMs : null)))
    return { label, level: 'unknown', detail: 'Still looking for your tuner — nothing has answered yet' };
  return {
    label,
    level: 'bad',
    detail: silentSince ? TUNER_SILENT : 'No HDHomeRun found on this network',
    action:
      'Check the tuner is powered on and its network cable is plugged in. It has to be on the same network as this computer — a guest or extender network will not find it. KORVA keeps re-checking, so once the tuner is reachable it will be picked up on its own.',
  };
}

function guideRow(lastSyncAt: number | null, now: number): HealthItem {
  const label = 'Guide data';
  if (lastSyncAt === null) return { label, level: 'unknown', detail: 'Not synced yet' };
  const age = formatAge(now - lastSyncAt);
  if (now - lastSyncAt <= EPG_STALE_MS) return { label, level: 'ok', detail: `Synced ${age} ago` };
  return {
    label,
    level: 'warn',
    detail: `Last synced ${age} ago`,
    action:
      'Listings may be out of date, so a scheduled recording could catch the wrong programme. Check this computer’s internet connection; the guide refreshes itself once a day.',
  };
}

function spaceRow({ volumeAbsentReason, freeGb, recordedBytesPerHour }: HealthInput): HealthItem | null {
  const label = 'Free space';
  if (volumeAbsentReason !== null) {
    return {
      label,
      level: 'bad',
      detail: DRIVE_NOT_MOUNTED,
      action: `${volumeAbsentReason}. Nothing can record until the drive is reconnected — or choose another folder from the Storage card. KORVA will not record onto the startup disk in its place.`,
    };
  }
  if (freeGb === null) return null;
  const detail = formatSpace(freeGb * BYTES_PER_GB, recordedBytesPerHour ?? ASSUMED_BYTES_PER_HOUR);
  const purge =
    'Because space is short, recordings you delete are removed within a few minutes instead of being held for a day.';
  if (freeGb < config.minDiskRuntimeGb) {
    const action = `Recording will stop when the disk fills. ${purge} Choosing a folder on a bigger drive makes room straight away.`;
    return { label, level: 'bad', detail, action };
  }
  if (freeGb < config.minDiskPreflightGb) {
    const action = `New recordings will not start until space is freed. ${purge}`;
    return { label, level: 'warn', detail, action };
  }
  return { label, level: 'ok', detail };
}

/** Returns a duration such as "5 min", "2 hr" or "3 days". */
function formatAge(ms: number): string {
  const minutes = Math.round(ms / 60_000);
  if (minutes < 60) return `${Math.max(1, minutes)} min`;
  const hours = Math.round(minutes / 60);
  return hours < 48 ? `${hours} hr` : `${Math.round(hours / 24)} days`;
}
