/**
 * Carries out the dashboard's commands for a few settings of the recorder. Every change can be undone from the same
 * dashboard. Therefore no command signs out, quits or installs anything.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { JsonRecord } from '../../util/records.js';
import { isRecord } from '../../util/records.js';
import type { DirectMode } from '../core/userConfig.js';
import { isValidDirectPort } from '../core/userConfig.js';
import type { SignalScanStatus } from '../guide/signalScan.js';
import { cancelSignalScan, getSignalScanStatus, startSignalScan } from '../guide/signalScan.js';

/** The state of the recorder that every answer carries, so that the dashboard shows what is, not what it asked for. */
export interface RecorderControlState {
  protocol: number;
  version: string;
  platform: NodeJS.Platform;
  /** The same words as in the tray's menu, for example "Online". */
  status: string;
  direct: { mode: DirectMode; port: number; words: string; notes: readonly string[] };
  p2p: string;
  /** The numbers count viewers, who may have several connections each. */
  p2pSwitch: {
    on: boolean;
    available: boolean;
    peersNow: number;
    connectedSinceStart: number;
    failedSinceStart: number;
  };
  update: {
    available: boolean;
    latestVersion: string | null;
    headline: string | null;
    busyReason: string | null;
    lastCheckAt: number | null;
  };
  /** `choice` is false where the setting changes nothing. */
  hardwareEncoding: { choice: boolean; enabled: boolean };
  surroundSound: { enabled: boolean };
  recordingsDir: string;
}

/** The actions of the tray menu that the dashboard may use. The first four can take several seconds. */
export interface RecorderControlHost {
  getState(): RecorderControlState;
  setDirectMode(mode: DirectMode): Promise<void>;
  setDirectPort(port: number): Promise<void>;
  checkForUpdate(): Promise<void>;
  rescanTuners(): Promise<void>;
  setHardwareEncoding(enabled: boolean): void;
  setSurroundSound(enabled: boolean): void;
  setP2pEnabled(enabled: boolean): void;
  /** Called after every change. */
  changed(): void;
}

export type RecorderControlError =
  | 'not_ready'
  | 'bad_command'
  | 'invalid_port'
  /** The setting has no effect on this computer. */
  | 'not_a_choice'
  | 'scan_refused'
  | 'failed';

export interface RecorderCommandResult extends Outcome {
  type: 'recorder:command_result';
  requestId: string;
}

interface Outcome {
  ok: boolean;
  error: RecorderControlError | null;
  /** Why a signal scan was refused. */
  reason?: string;
  /** Null when it could not be read. */
  state: RecorderControlState | null;
  scan?: SignalScanStatus;
}

export type ParsedRecorderCommand =
  | { kind: PlainCommand }
  | { kind: 'set_direct_mode'; mode: DirectMode }
  | { kind: 'set_direct_port'; port: number }
  | { kind: SwitchCommand; enabled: boolean };

type PlainCommand = Exclude<
  (typeof RECORDER_COMMANDS)[number],
  'set_direct_mode' | 'set_direct_port' | SwitchCommand
>;
type SwitchCommand = 'set_hardware_encoding' | 'set_surround_sound' | 'set_p2p';

export const RECORDER_CONTROL_PROTOCOL = 1;
export const RECORDER_COMMANDS = [
  'status',
  'set_direct_mode',
  'set_direct_port',
  'check_updates',
  'rescan_tuners',
  'set_hardware_encoding',
  'set_surround_sound',
  'set_p2p',
  'signal_scan_start',
  'signal_scan_status',
  'signal_scan_cancel',
] as const;
/** The backend waits 10 s for an answer. */
export const APPLY_WAIT_MS = 7000;
const MAX_REQUEST_ID_CHARS = 64;

let host: RecorderControlHost | null = null;

export function setRecorderControlHost(installed: RecorderControlHost): void {
  host = installed;
}

/** Returns the answer for the backend; null for a message without a usable request id. Never rejects. */
export async function answerRecorderCommand(
  message: JsonRecord,
  waitMs = APPLY_WAIT_MS,
): Promise<RecorderCommandResult | null> {
  const { requestId } = message;
  if (typeof requestId !== 'string' || requestId === '' || requestId.length > MAX_REQUEST_ID_CHARS)
    return null;
  const answer = (outcome: Outcome): RecorderCommandResult => ({
    type: 'recorder:command_result',
    requestId,
    ...outcome,
  });
  if (host === null) return answer({ ok: false, error: 'not_ready', state: null });
  const command = parseRecorderCommand(message);
  if (typeof command === 'string') return answer({ ok: false, error: command, state: readState(host) });
  return answer(await applyRecorderCommand(command, host, waitMs));
}

/** Returns the checked command, or why it is refused. */
export function parseRecorderCommand(
  message: unknown,
): ParsedRecorderCommand | 'bad_command' | 'invalid_port' {
  if (!isRecord(message)) return 'bad_command';
  const { mode, port, enabled } = message;
  const kind = RECORDER_COMMANDS.find((known) => known === message.command);
  switch (kind) {
    case undefined:
      return 'bad_command';
    case 'set_direct_mode':
      return mode === 'auto' || mode === 'manual' || mode === 'off' ? { kind, mode } : 'bad_command';
    case 'set_direct_port':
      return isValidDirectPort(port) ? { kind, port } : 'invalid_port';
    case 'set_hardware_encoding':
    case 'set_surround_sound':
    case 'set_p2p':
      return typeof enabled === 'boolean' ? { kind, enabled } : 'bad_command';
    default:
      return { kind };
  }
}

/** Never rejects. A change that takes longer than `waitMs` goes on after the answer. */
export async function applyRecorderCommand(
  command: ParsedRecorderCommand,
  on: RecorderControlHost,
  waitMs = APPLY_WAIT_MS,
): Promise<Outcome> {
  const state = readState(on);
  const refuse = (error: RecorderControlError): Outcome => ({ ok: false, error, state });
  try {
    switch (command.kind) {
      case 'status':
        return { ok: true, error: null, state };
      case 'signal_scan_start': {
        const start = await startSignalScan();
        if (start.ok) return { ok: true, error: null, state, scan: start.status };
        const { reason } = start;
        return { ok: false, error: 'scan_refused', reason, state, scan: getSignalScanStatus() };
      }
      case 'signal_scan_cancel':
        cancelSignalScan('cancelled from the dashboard');
        return { ok: true, error: null, state, scan: getSignalScanStatus() };
      case 'signal_scan_status':
        return { ok: true, error: null, state, scan: getSignalScanStatus() };
      case 'set_direct_mode':
        await atMost(waitMs, on.setDirectMode(command.mode));
        break;
      case 'set_direct_port':
        await atMost(waitMs, on.setDirectPort(command.port));
        break;
      case 'check_updates':
        await atMost(waitMs, on.checkForUpdate());
        break;
      case 'rescan_tuners':
        await atMost(waitMs, on.rescanTuners());
        break;
      case 'set_hardware_encoding':
        if (!state?.hardwareEncoding.choice) return refuse('not_a_choice');
        on.setHardwareEncoding(command.enabled);
        break;
      case 'set_surround_sound':
        on.setSurroundSound(command.enabled);
        break;
      case 'set_p2p':
        if (!state?.p2pSwitch.available) return refuse('not_a_choice');
        on.setP2pEnabled(command.enabled);
        break;
    }
  } catch (error) {
    console.error(`[recorderControls] ${command.kind} failed`, error);
    return { ok: false, error: 'failed', state: stateAfterChange(on) };
  }
  return { ok: true, error: null, state: stateAfterChange(on) };
}

/** Removes the bullet from the status in the tray's menu. */
export function plainStatus(label: string): string {
  return label.replace(/^[●•]\s*/, '');
}

async function atMost(limitMs: number, work: Promise<void>): Promise<void> {
  await Promise.race([work, delay(limitMs, undefined, { ref: false })]);
}

function stateAfterChange(from: RecorderControlHost): RecorderControlState | null {
  try {
    from.changed();
  } catch (error) {
    console.warn('[recorderControls] the tray could not be repainted', error);
  }
  return readState(from);
}

function readState(from: RecorderControlHost): RecorderControlState | null {
  try {
    return from.getState();
  } catch (error) {
    console.warn('[recorderControls] the state could not be read', error);
    return null;
  }
}
