/** Lists everything that the agent's pages can ask of the agent: the members of `window.trevik`. */
import { shell } from '../../shell/index.js';
import type { BridgeMember } from '../../shell/types.js';
import type { TestNotificationResult } from '../notifications/notifier.js';
import type { NotifierState } from '../notifications/notifierState.js';
import type { ControlSection, GlanceAction } from './glanceControls.js';
import type { DetailsSnapshot, GlanceSnapshot } from './statusSnapshot.js';

/**
 * `window.trevik` as the pages see it. A function with a promise gets an answer. The agent does not rely on the types
 * of the arguments: it checks what a page sends.
 */
export interface TrevikBridge {
  readonly platform: NodeJS.Platform;

  getGlance(): Promise<GlanceSnapshot>;
  getDetails(): Promise<DetailsSnapshot>;
  copyDiagnostics(): Promise<void>;
  /** The answer is false when there is no log file. */
  revealLogFile(): Promise<boolean>;
  openPowerSettings(): Promise<PowerSettingsAnswer>;
  getGlanceControls(): Promise<ControlSection[]>;
  runGlanceAction(action: GlanceAction, arg?: string | boolean): Promise<{ ok: boolean }>;
  getDirectPort(): Promise<number>;
  /** `error` is a sentence for the user. */
  setDirectPort(port: number): Promise<{ ok: boolean; error?: string }>;
  /** `tunerIndex` is counted from 0. With `recordingId`, only that recording is stopped. */
  stopTuner(
    hdhomerunId: string,
    tunerIndex: number,
    recordingId?: string,
  ): Promise<{ ok: boolean; message: string }>;
  testNotification(): Promise<TestNotificationResult>;
  setNotificationCategory(category: string, enabled: boolean): Promise<NotifierState>;
  /** Without a list, all alerts are meant. */
  markAlertsRead(ids?: string[]): Promise<NotifierState>;
  dismissAlerts(ids?: string[]): Promise<NotifierState>;
  acknowledgeMissed(): Promise<void>;

  /** In pixels. */
  setGlanceHeight(height: number): void;
  closeGlance(): void;
  openDetails(): void;
  openDashboard(): void;
  openReleasePage(): void;
  startUpdateDownload(): void;
  resetUpdateDownload(): void;
  openInstaller(): void;
  signIn(): void;
  openRecordingsFolder(): void;
  changeRecordingsFolder(): void;
  revealRecording(filePath: string): void;
  dismissNotificationExplainer(): void;

  /** The callback runs every time the glance is shown. */
  onGlanceShown(callback: () => void): void;
}

export type PowerSettingsAnswer =
  | { opened: true; explain: string[] }
  | { opened: false; reason: 'unsupported-platform' }
  | { opened: false; reason: 'launch-failed'; detail: string };

export type BridgeFunction = Exclude<keyof TrevikBridge, 'platform'>;

const CHANNELS: Record<BridgeFunction, [BridgeMember['kind'], channel: string]> = {
  getGlance: ['invoke', 'status:glance'],
  getDetails: ['invoke', 'status:details'],
  copyDiagnostics: ['invoke', 'ui:copy-diagnostics'],
  revealLogFile: ['invoke', 'ui:reveal-log-file'],
  openPowerSettings: ['invoke', 'wake:open-power-settings'],
  getGlanceControls: ['invoke', 'glance:controls'],
  runGlanceAction: ['invoke', 'glance:action'],
  getDirectPort: ['invoke', 'direct:get-port'],
  setDirectPort: ['invoke', 'direct:set-port'],
  stopTuner: ['invoke', 'tuner:stop'],
  testNotification: ['invoke', 'notify:test'],
  setNotificationCategory: ['invoke', 'notify:set-category'],
  markAlertsRead: ['invoke', 'notify:mark-read'],
  dismissAlerts: ['invoke', 'notify:dismiss'],
  acknowledgeMissed: ['invoke', 'notify:acknowledge-missed'],
  setGlanceHeight: ['send', 'glance:height'],
  closeGlance: ['send', 'glance:close'],
  openDetails: ['send', 'ui:open-details'],
  openDashboard: ['send', 'ui:open-dashboard'],
  openReleasePage: ['send', 'ui:open-release-page'],
  startUpdateDownload: ['send', 'ui:start-update-download'],
  resetUpdateDownload: ['send', 'ui:reset-update-download'],
  openInstaller: ['send', 'ui:open-installer'],
  signIn: ['send', 'ui:sign-in'],
  openRecordingsFolder: ['send', 'ui:open-recordings-folder'],
  changeRecordingsFolder: ['send', 'ui:change-recordings-folder'],
  revealRecording: ['send', 'ui:reveal-recording'],
  dismissNotificationExplainer: ['send', 'notify:dismiss-explainer'],
  onGlanceShown: ['listen', 'glance:shown'],
};

/** The functions that answer the pages, one for each member that a page can call. */
export type BridgeHandlers = {
  [Name in Exclude<BridgeFunction, 'onGlanceShown'>]: (
    ...args: unknown[]
  ) => ReturnType<TrevikBridge[Name]> | Awaited<ReturnType<TrevikBridge[Name]>>;
};

/** Gives the pages that load from now on their `window.trevik`. */
export function installBridge(handlers: BridgeHandlers): void {
  const { windows } = shell();
  const members = Object.entries(CHANNELS).map(([name, [kind, channel]]) => ({ name, kind, channel }));
  windows.setBridge(members);
  for (const [name, handler] of Object.entries(handlers)) {
    const [kind, channel] = CHANNELS[name as BridgeFunction];
    if (kind === 'invoke') windows.handle(channel, handler);
    else windows.listen(channel, handler);
  }
}
