/** The two records that the windows draw. They are read-only, and built anew for every request. */
import type { LogEntry } from '../../core/log.js';
import type { RecordingsDirSource } from '../../core/paths.js';
import type { GuidePushState } from '../../guide/hdhrGuidePush.js';
import type { ListedRecording } from '../../library/recentRecordings.js';
import type { EncoderVerdict } from '../../media/ffmpegCaps.js';
import type { NotifierState } from '../../notifications/notifierState.js';
import type { InboxEntry } from '../../notifications/notifyStore.js';
import type { UpcomingSchedule } from '../../recording/scheduler.js';
import type { TunerHold } from '../../server/tunerHolds.js';
import type { TunerSignal } from '../../tuners/deviceClient.js';
import type { DiscoveryStatus } from '../../tuners/discovery.js';
import type { UpdateAdvice } from '../../update/updateAdvice.js';
import type { DownloadStatus } from '../../update/updateDownload.js';
import type { WakeSettingsLine } from '../../uptime/wakeCapability.js';
import type { LibraryShape } from '../libraryShape.js';
import type { HealthItem, Outlook, OverallMark } from './health.js';

/** The agent's state in short, for the glance. Times are in ms since 1970, sizes in GB of 10⁹ bytes. */
export interface GlanceSnapshot {
  overall: OverallMark;
  headline: string;
  /** Null when the headline says what is recorded next. */
  outlook: Outlook | null;
  version: string;
  signedIn: boolean;
  /** True while the stored sign-in cannot be read. */
  isKeyringLocked: boolean;
  /** "This Mac" or "This PC". */
  computerLabel: string;
  recordingNow: { title: string; channelNumber: string; startedAtMs: number; endsAtMs: number }[];
  /** The next recording. When none is planned, this can be a programme that is due but still waits, such as for a tuner. */
  next: UpcomingSchedule | null;
  /** How many recordings have a timer. */
  scheduledCount: number;
  /** False until the backend has sent the list of recordings. */
  isScheduleKnown: boolean;
  tuners: { total: number; inUse: number };
  discoveryStatus: DiscoveryStatus;
  deviceConfirm: DeviceConfirm;
  health: HealthItem[];
  disk: DiskSummary;
  /**
   * The missed recordings that the user has not acknowledged. `items` are the latest three in the glance, and all in the
   * details.
   */
  missed: { count: number; items: MissedItem[] };
  alerts: AlertSummary;
  epgLastSyncAtMs: number | null;
  generatedAtMs: number;
}

/** The tuner devices, each with whether the user has said "this is mine". */
export interface DeviceConfirm {
  devices: { id: string; name: string; tuners: number; ip: string; confirmed: boolean }[];
  anyUnconfirmed: boolean;
}

/** The drive of the recordings. The sizes are null when they could not be measured. */
export interface DiskSummary {
  freeGb: number | null;
  totalGb: number | null;
  dir: string;
  volumePresent: boolean;
  volumeReason: string | null;
}

export interface MissedItem {
  title: string;
  channelNumber: string;
  /** The start of the programme. */
  atMs: number;
  reason: string;
}

export interface AlertSummary {
  unread: number;
  /** The latest five unread alerts. */
  items: InboxEntry[];
  /** True when `items` contains a missed recording. */
  missedShown: boolean;
  /** True when the inbox contains an unread, or a read, alert about a missed recording. */
  missedUnread: boolean;
  missedAcknowledged: boolean;
}

/** The whole state of the agent, for the details window and the copied diagnostics. */
export interface DetailsSnapshot extends GlanceSnapshot {
  /** The primary device. */
  device: { id: string; name: string; ip: string; tunerCount: number; deviceCount: number } | null;
  /** One for each busy tuner. */
  tunerSignals: TunerSignal[];
  /** Who uses each of these tuners, in the same order. Null stands for the agent's background work, such as a scan. */
  tunerHolds: { hdhomerunId: string; tunerIndex: number; hold: TunerHold | null }[];
  /** The number of recordings is null while it is not known yet. */
  storage: DiskSummary & { source: RecordingsDirSource; recordingCount: number | null };
  encoder: {
    ffmpegPath: string;
    verdict: EncoderVerdict;
    name: string;
    label: string;
    summary: string;
    probed: boolean;
  };
  connection: {
    /** The tunnel's phase, and the time until its next attempt. */
    tunnel: string;
    tunnelRetryInSec: number | null;
    backendUrl: string;
    heartbeatLastOkAtMs: number | null;
    heartbeatLastFailReason: string | null;
    /** For example "192.168.1.20:8089". */
    lanAddress: string | null;
    /**
     * The port of the local server while another program has it, such as the agent of another user. No player then reaches
     * this agent.
     */
    takenPort: number | null;
    /** Null while the local server has not been probed. */
    localServerHealthy: boolean | null;
  };
  epg: GuidePushState;
  update: UpdateAdvice;
  updateDownload: DownloadStatus;
  /** True when the agent can download and verify the offered release itself. */
  updateDownloadable: boolean;
  updateCheck: { lastCheckAtMs: number | null; lastError: string | null };
  /** The latest five recordings; null while they are not known yet. */
  recent: ListedRecording[] | null;
  library: LibraryShape | null;
  /** Oldest first. */
  logTail: LogEntry[];
  hasLogFile: boolean;
  schedulerLastPollAtMs: number | null;
  wake: WakeSettingsLine;
  notifications: NotifierState;
}
