/** Notifies the user of events and conditions. There is one function for each, which contains the text. */
import { isKeyringLocked } from '../../session/auth.js';
import { formatFileSize } from '../core/units.js';
import { getPrimaryDevice } from '../tuners/deviceCache.js';
import type { NotificationPayload } from './banner.js';
import type { CategoryId } from './categories.js';
import type { Summarizer } from './notifier.js';
import { fireOnce, queueOnce, setCondition, withdraw } from './notifier.js';
import { notifyState } from './notifyStore.js';
import { minutes, namedList, quoted } from './wording.js';

/**
 * Gives the name for the start of a sentence, as in the MACHINE_ASLEEP text. Every platform other
 * than darwin, Linux included, gets "This PC".
 */
export function thisComputer(): string {
  return process.platform === 'darwin' ? 'This Mac' : 'This PC';
}

/**
 * The form for the middle of a sentence. Keep its platform test equal to that of `thisComputer`,
 * or one message could name the computer in two ways.
 */
export function thisComputerLower(): string {
  return process.platform === 'darwin' ? 'this Mac' : 'this PC';
}

/** Returns the sentence that says why a scheduled recording was missed. */
export function missReason(
  code: string | null | undefined,
  channelNumber: string | null | undefined,
): string {
  // Each case returns a whole sentence with its full stop, because `notifyMissed` puts another
  // sentence directly behind it. Null, undefined and codes that are not listed end in the default.
  switch (code) {
    case 'DEVICE_UNREACHABLE':
      return 'KORVA couldn’t reach your HDHomeRun.';
    case 'CHANNEL_UNAVAILABLE':
      // `||` instead of `??` makes an empty channel number show the dash too, not only null and
      // undefined.
      return `Channel ${channelNumber || '—'} wasn’t in your HDHomeRun’s channel list.`;
    case 'TVE_SIGN_IN_REQUIRED':
      return `Channel ${channelNumber || '—'} needed your TV provider sign-in again.`;
    case 'TVE_UNAVAILABLE':
      return `Channel ${channelNumber || '—'} from your TV provider wasn’t playing.`;
    case 'DRM_UNSUPPORTED':
      return `Channel ${channelNumber || '—'} is encrypted, so KORVA can’t record it.`;
    case 'NO_STREAM_URL':
    case 'STREAM_URL_NOT_WEB':
      return `Channel ${channelNumber || '—'} had no web address to record from.`;
    case 'NO_TUNER_AVAILABLE':
      return 'Every tuner was already busy.';
    case 'INSUFFICIENT_DISK_SPACE':
    case 'INSUFFICIENT_DISK_SPACE_RUNTIME':
      return 'The recordings drive was out of space.';
    case 'RECORDINGS_VOLUME_ABSENT':
      return 'The recordings drive wasn’t connected.';
    case 'FFMPEG_FAILED':
    case 'SPAWN_FAILED':
      // `problemReason` has its own texts for these two codes, because there they describe one
      // recording and here all attempts at a scheduled one.
      return 'Every attempt to record it stopped before anything was saved.';
    case 'SIGNED_OUT':
      return `KORVA was signed out on ${thisComputerLower()} when the recording was due.`;
    case 'MACHINE_ASLEEP':
      return `${thisComputer()} was asleep when the recording was due, and KORVA can’t wake it.`;
    case 'AGENT_NOT_RUNNING':
      return `KORVA wasn’t running on ${thisComputerLower()} when the recording was due.`;
    default:
      return 'KORVA doesn’t know why this recording was missed.';
  }
}

/** Returns the sentence that says why a recording failed or was cut short. */
export function problemReason(code: string | undefined): string {
  // Gives whole sentences too, since `notifyRecordingFailed` and `notifyRecordingCutShort` put
  // more text after them. There is no channel number here, so the texts say only "the channel".
  // The codes overlap with those of `missReason` but the two lists are not the same, so a new code
  // may need a case in both.
  switch (code) {
    case 'NO_SIGNAL':
      return 'The channel came through with no picture — usually a weak antenna signal.';
    case 'STREAM_ENDED_EARLY':
      return 'The channel stopped broadcasting partway through.';
    case 'FFMPEG_EXIT':
      return 'The recording stopped unexpectedly.';
    case 'FFMPEG_FAILED':
      return 'It stopped before anything watchable was saved.';
    case 'SPAWN_FAILED':
      return 'KORVA couldn’t start recording at all.';
    case 'NO_OUTPUT_FILE':
      return 'Nothing was written to the recordings drive.';
    case 'DISK_FULL_RUNTIME':
    case 'INSUFFICIENT_DISK_SPACE':
      return 'The recordings drive ran out of space.';
    case 'RECORDINGS_VOLUME_ABSENT':
      return 'The recordings drive wasn’t connected.';
    case 'STOPPED_EARLY':
      return 'It was stopped before the scheduled end.';
    case 'NO_TUNER_AVAILABLE':
      return 'Every tuner was already busy.';
    case 'TVE_SIGN_IN_REQUIRED':
      return 'The channel needed your TV provider sign-in again.';
    case 'AGENT_SHUTDOWN':
      return 'KORVA was closed while it was recording.';
    default:
      return 'Something interrupted it.';
  }
}

/** An alert about a recording that is lost, or of which a part is lost. */
export interface LossAlert {
  /**
   * Selects the row of `LOSS_ALERTS`, and with it the category, the event key and the start of the
   * title.
   */
  kind: 'missed' | 'failed' | 'cutShort' | 'noTuner';
  /** The recording's id for `failed` and `cutShort`, and the schedule's id for the others. */
  id: string;
}

/**
 * The one place that ties a kind of loss to its key and title, so that raising, looking up and
 * withdrawing agree. The Record type makes the compiler demand a row for each kind. `key` becomes
 * part of the event keys in the state file, for example `cutshort:42`, so after a change
 * `isLossTold` no longer finds the alerts stored before. `failed` and `cutShort` share a category
 * but not a key, which keeps their events apart.
 */
const LOSS_ALERTS: Readonly<
  Record<LossAlert['kind'], { category: CategoryId; key: string; titleStart: string }>
> = {
  missed: { category: 'missed', key: 'missed', titleStart: 'KORVA missed' },
  failed: { category: 'recordingProblem', key: 'failed', titleStart: 'Recording failed:' },
  cutShort: { category: 'recordingProblem', key: 'cutshort', titleStart: 'Recording cut short:' },
  noTuner: { category: 'tunerConflict', key: 'tuner', titleStart: 'Couldn’t record' },
};

/** Returns true when the user has been told and the alert was not withdrawn. */
export function isLossTold({ kind, id }: LossAlert): boolean {
  // Events older than 30 days are dropped when the state is loaded, so the answer for an old loss
  // can turn from true to false.
  return notifyState().events[`${LOSS_ALERTS[kind].key}:${id}`] !== undefined;
}

/** Called when an alert about a loss is no longer true. */
export function withdrawLoss({ kind, id }: LossAlert, title: string): void {
  // Builds the key and the title in the same way as `queueLoss`. Change the format in both, and
  // pass the programme title without quotes or a prefix, since both are added here.
  const { category, key, titleStart } = LOSS_ALERTS[kind];
  withdraw(category, `${key}:${id}`, `${titleStart} ${quoted(title)}`);
}

/**
 * The common path of the four loss alerts. Callers give the rest of the payload without a title,
 * because the title comes from the table.
 */
function queueLoss(
  { kind, id }: LossAlert,
  title: string,
  content: Omit<NotificationPayload, 'title'>,
  summarize: Summarizer,
): void {
  const { category, key, titleStart } = LOSS_ALERTS[kind];
  const payload = { title: `${titleStart} ${quoted(title)}`, ...content };
  // The bare title goes along beside the payload because a summarizer takes a list of titles and
  // would otherwise repeat the prefix for each show.
  queueOnce(category, `${key}:${id}`, title, payload, summarize);
}

export interface MissedNotice {
  scheduleId: string;
  title: string;
  channelNumber: string;
  /**
   * May be absent or null. The body then says that the reason is not known.
   */
  reasonCode?: string | null;
  /** When the programme started, by the guide. */
  airedAtMs?: number;
}

export function notifyMissed(missed: MissedNotice): void {
  // The start time is renamed because the payload, like an inbox entry, calls the time of the
  // event `occurredAtMs`.
  const { scheduleId: id, title, channelNumber, reasonCode, airedAtMs: occurredAtMs } = missed;
  // With CHANNEL_UNAVAILABLE and channel 7.1 the body reads: Channel 7.1 wasn’t in your
  // HDHomeRun’s channel list. Nothing was recorded.
  const body = `${missReason(reasonCode, channelNumber)} Nothing was recorded.`;
  const alert: LossAlert = { kind: 'missed', id };
  queueLoss(alert, title, { body, actions: ['again', 'details'], occurredAtMs }, summarizeMissed);
}

export function notifyRecordingFailed(failed: { recordingId: string; title: string; code?: string }): void {
  const body = `${problemReason(failed.code)} Nothing was saved.`;
  // The key holds the recording's id, not the schedule's, so `isLossTold` and `withdrawLoss` need
  // that same id for this kind.
  const alert: LossAlert = { kind: 'failed', id: failed.recordingId };
  queueLoss(alert, failed.title, { body, actions: ['again', 'details'] }, summarizeFailed);
}

export function notifyRecordingCutShort(short: {
  recordingId: string;
  title: string;
  capturedSec: number;
  expectedSec?: number;
  code?: string;
}): void {
  const { capturedSec, expectedSec } = short;
  // The expected length is named only if it is greater than what was saved. With 1200 of 3600
  // seconds the clause is added; with 3600 of 3600, or with no expected length, it stays empty and
  // the body gives just the saved time.
  const ofExpected =
    expectedSec !== undefined && expectedSec > capturedSec ? ` of ${minutes(expectedSec)}` : '';
  const body = `Saved ${minutes(capturedSec)}${ofExpected}. ${problemReason(short.code)} What was captured is watchable.`;
  const alert: LossAlert = { kind: 'cutShort', id: short.recordingId };
  queueLoss(alert, short.title, { body, actions: ['details'] }, summarizeCutShort);
}

export function notifyRecordingCompleted(done: {
  recordingId: string;
  title: string;
  durationSec: number;
  sizeBytes: number;
}): void {
  const size = formatFileSize(done.sizeBytes, { zero: '0 MB' });
  const payload: NotificationPayload = {
    title: `Recorded ${quoted(done.title)}`,
    body: `${minutes(done.durationSec)} · ${size} · Ready to watch.`,
    actions: ['dashboard'],
  };
  // A completed recording is not a loss, so it skips `queueLoss` and has its own `done:` prefix.
  // `isLossTold` and `withdrawLoss` cannot address it.
  queueOnce('recordingCompleted', `done:${done.recordingId}`, done.title, payload, summarizeCompleted);
}

export function notifyTunerConflict(conflict: { scheduleId: string; title: string; detail?: string }): void {
  // The space belongs to the detail, so a missing or empty detail leaves no space at the end of
  // the body.
  const detail = conflict.detail ? ` ${conflict.detail}` : '';
  const body = `Your HDHomeRun can only record a few shows at once, and every tuner was busy.${detail}`;
  // Uses the schedule's id, as `notifyMissed` does. The prefixes `tuner` and `missed` keep the two
  // alerts about one schedule apart.
  const alert: LossAlert = { kind: 'noTuner', id: conflict.scheduleId };
  queueLoss(alert, conflict.title, { body, actions: ['again', 'details'] }, summarizeConflicts);
}

export interface ChannelNotice {
  scheduleId: string;
  channelNumber: string;
  title: string;
}

export function notifyChannelUnavailable({ scheduleId, channelNumber, title }: ChannelNotice): void {
  // The key is made from the schedule, not the channel, so two schedules on one missing channel
  // have separate notifications. No summarizer is passed, unlike for the queued alerts.
  fireOnce('deviceProblem', `channel:${scheduleId}`, {
    title: withoutChannel(channelNumber),
    body: `Your HDHomeRun doesn’t list it, so ${quoted(title)} can’t record. Run a channel scan in the HDHomeRun app.`,
    actions: ['details'],
  });
}

/** Called when the programme is being recorded after all, for example because the user has scanned the channels. */
export function withdrawChannelUnavailable(schedule: { id: string; channelNumber: string }): void {
  const { id, channelNumber } = schedule;
  // Category, key and title must stay equal to those in `notifyChannelUnavailable`, which is why
  // both get the title from `withoutChannel`.
  withdraw('deviceProblem', `channel:${id}`, withoutChannel(channelNumber));
}

function withoutChannel(channelNumber: string): string {
  return `Channel ${channelNumber} isn’t available`;
}

export function notifyRecordingsPathProblem(detail: string): void {
  // The key is fixed and leaves out the detail, so a second problem with the folder counts as the
  // same notification even if its text differs.
  fireOnce('deviceProblem', 'recordingsPath', {
    title: 'KORVA’s recording folder needs attention',
    body: detail,
    actions: ['details'],
  });
}

/**
 * `lost` is the present state, not a change. One call carries the text for the beginning and the
 * text for the end, and `setCondition` gets the state under the key `offline`.
 */
export function notifyOffline(lost: boolean): void {
  const payload: NotificationPayload = {
    title: 'KORVA lost its connection',
    body: 'New and changed recordings won’t be picked up until it’s back. Anything already recording keeps going.',
    actions: ['details'],
  };
  const allClear = { title: 'KORVA is back online', body: 'Your schedule is up to date again.' };
  setCondition('offline', 'offline', lost, payload, { allClear });
}

/**
 * Tells that the user has to sign in, or to unlock the keyring with the sign-in. `firstTime` is true when nobody has ever
 * signed in on this computer.
 */
export function notifySignInRequired(signedOut: boolean, firstTime = false): void {
  // The keyring is asked only when the user is signed out. A locked keyring therefore counts as a
  // reason for being signed out, never as a problem of its own.
  const isLocked = signedOut && isKeyringLocked();
  const lockedPayload: NotificationPayload = {
    title: 'The keyring of this computer is locked',
    body: 'KORVA can’t read its sign-in there. New and changed recordings won’t be picked up until you unlock it.',
    actions: ['signin', 'details'],
  };
  const opened = { title: 'The keyring is unlocked', body: 'KORVA can read its sign-in again.' };
  // Both conditions are set on each call, and at most one of them is true. Signed out with a
  // locked keyring gives true and false, signed out with an open keyring gives false and true, and
  // signed in gives false and false. Leaving out either call would keep an old condition alive
  // when the state moves from one to the other.
  setCondition('signInRequired', 'keyringLocked', isLocked, lockedPayload, { allClear: opened });

  // `firstTime` changes only the wording. The condition has the same key in both cases, and both
  // texts are built from the value in the current call.
  const payload: NotificationPayload = {
    title: firstTime ? 'Sign in to KORVA' : 'Sign in to KORVA again',
    body: firstTime
      ? 'KORVA isn’t signed in yet, so nothing can be recorded until you sign in.'
      : 'KORVA is signed out, so nothing can be recorded until you sign back in.',
    actions: ['signin', 'details'],
  };
  const allClear = {
    title: firstTime ? 'KORVA is signed in' : 'KORVA is signed in again',
    body: 'Scheduled recordings will run as normal.',
  };
  setCondition('signInRequired', 'signedOut', signedOut && !isLocked, payload, { allClear });
}

/**
 * The caller decides what is critical. The numbers are not compared here and serve only the text.
 */
export function notifyDiskCritical(
  critical: boolean,
  { freeGb, neededGb, forTitle }: { freeGb: number; neededGb: number; forTitle?: string | null },
): void {
  // A null, missing or empty title gives the general wording. With 3.24 GB free and 7.6 GB needed
  // the body starts: Only 3.2 GB free and the next recording needs about 8 GB.
  const next = forTitle ? `${quoted(forTitle)} needs` : 'the next recording needs';
  const payload: NotificationPayload = {
    title: 'Almost out of space for recordings',
    body: `Only ${freeGb.toFixed(1)} GB free and ${next} about ${neededGb.toFixed(0)} GB. Free up space or choose another drive.`,
    actions: ['drive', 'details'],
  };
  const allClear = {
    title: 'Recording space is OK again',
    body: 'There’s enough room for upcoming recordings.',
  };
  setCondition('diskCritical', 'diskCritical', critical, payload, { allClear });
}

/** The primary device when the household was last told that it is missing. */
let missingDeviceId: string | undefined;

export function notifyDeviceUnreachable(unreachable: boolean): void {
  const deviceId = getPrimaryDevice()?.DeviceID;
  // Set only while the device is unreachable, so that the call that ends the condition can still
  // compare the present device with the missing one.
  if (unreachable) missingDeviceId = deviceId;
  const payload: NotificationPayload = {
    title: 'KORVA can’t find your HDHomeRun tuner',
    body: 'Recordings will fail until it’s back. Check that it’s plugged in, powered on, and on the same network as this computer.',
    actions: ['details'],
  };
  // If device A was missing and B is now the primary one, the all-clear speaks of another tuner;
  // if it is A again, the tuner is back. The id is kept in memory only, so after a restart it is
  // undefined and the second text is used.
  const isReplaced = missingDeviceId !== undefined && missingDeviceId !== deviceId;
  const allClear = isReplaced
    ? {
        title: 'KORVA now uses another HDHomeRun tuner',
        body: 'The one that it used before still doesn’t answer. Recordings will run as normal.',
      }
    : {
        title: 'Your HDHomeRun tuner is back',
        body: 'KORVA can reach it again, so recordings will run as normal.',
      };
  setCondition('deviceProblem', 'deviceUnreachable', unreachable, payload, { allClear });
}

/** Notifies only once for each version, also after a restart. */
export function notifySecurityUpdate(required: boolean): void {
  const payload: NotificationPayload = {
    title: 'Security update available for KORVA',
    body: 'This version has a known security problem. Open KORVA to install the update.',
    actions: ['details'],
  };
  const allClear = { title: 'KORVA security update installed', body: 'This recorder is up to date again.' };
  // `rearm: false` is passed for this condition only; the others in this module leave the option
  // out.
  setCondition('securityUpdate', 'securityUpdate', required, payload, { allClear, rearm: false });
}

/**
 * The summarizers are constants, so they have no value until the module has run down to here. That
 * works because the functions above read them only when called. The wording is plural and needs at
 * least two titles: three give "KORVA missed 3 recordings".
 */
const summarizeMissed: Summarizer = (titles) => ({
  title: `KORVA missed ${titles.length} recordings`,
  body: `${namedList(titles)} — nothing was recorded.`,
  actions: ['dashboard', 'details'],
});

const summarizeFailed: Summarizer = (titles) => ({
  title: `${titles.length} recordings failed`,
  body: `${namedList(titles)} — nothing was saved.`,
  actions: ['dashboard', 'details'],
});

/**
 * Separate from `summarizeFailed` although both kinds share a category, because here a part of
 * each recording was saved.
 */
const summarizeCutShort: Summarizer = (titles) => ({
  title: `${titles.length} recordings were cut short`,
  body: `${namedList(titles)} — each saved less than scheduled.`,
  actions: ['details'],
});

const summarizeCompleted: Summarizer = (titles) => ({
  title: `Recorded ${titles.length} shows`,
  body: `${namedList(titles)} · Ready to watch.`,
  actions: ['dashboard'],
});

/**
 * The detail that `notifyTunerConflict` may add to a single alert does not appear here, since a
 * summarizer receives only titles.
 */
const summarizeConflicts: Summarizer = (titles) => ({
  title: `Not enough tuners for ${titles.length} recordings`,
  body: `${namedList(titles)} — your HDHomeRun can only record a few shows at once, so none of these started.`,
  actions: ['dashboard', 'details'],
});
