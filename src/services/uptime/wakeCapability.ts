/** Finds out whether a timer could wake this computer for a recording, and describes the result to the user. */
import { execFileSync } from 'node:child_process';
import { errorText } from '../../util/records.js';

/**
 * Check `available` first: it decides whether `mechanism` and `sleepStates` exist, or `reason` and
 * `userAction`.
 */
export type WakeCapability =
  | {
      available: true;
      platform: string;
      mechanism: 'task-scheduler-waketorun';
      sleepStates: string[];
      detail: string;
    }
  | { available: false; platform: string; reason: WakeRefusal; detail: string; userAction: string };

/**
 * `probe-failed` means that the answer is unknown, while the other reasons are definite refusals.
 */
export type WakeRefusal =
  | 'probe-failed'
  | 'no-wakeable-sleep-state'
  | 'wake-timers-disabled'
  | 'wake-timers-important-only'
  | 'needs-root'
  | 'unsupported-platform';

export interface WakeDescription {
  headline: string;
  detail: string;
  userAction?: string;
  warning: boolean;
}

/**
 * `fix` is missing when nothing is wrong, and also when the platform has no known settings page.
 */
export interface WakeSettingsLine extends WakeDescription {
  fix?: { label: string; explain: string[] };
}

/**
 * `args` belongs to the `exec` kind; a `uri` target is complete by itself.
 */
export interface PowerSettingsTarget {
  kind: 'exec' | 'uri';
  target: string;
  args?: string[];
  explain: string[];
}

/** Runs a program and returns its output. Throws when it cannot start, fails or takes too long. */
type Run = (command: string, args: string[]) => string;

/** The id of the power setting "Allow wake timers" on Windows. */
const RTCWAKE_GUID = 'bd3b718a-0680-4d9d-8ab2-e1d2b4ac806d';
/**
 * Matches whole lines only, so that the explanations which `powercfg` prints between the names are
 * not taken for states.
 */
const SLEEP_STATE_NAMES =
  /^(standby \(s[0-3]( low power idle)?\)|hibernate|hybrid sleep|fast startup|away mode)$/i;
/**
 * These are tested against lines that `SLEEP_STATE_NAMES` has already accepted, so a new wakeable
 * state must match both. States such as `Standby (S1)` or `Hybrid Sleep` are listed but do not
 * count as wakeable.
 */
const WAKEABLE_STATE_PATTERNS = [/standby \(s3\)/i, /standby \(s0 low power idle\)/i, /^hibernate$/i];
const COMMAND_TIMEOUT_MS = 10_000;

/**
 * Kept until the process ends, so a power setting that the user changes shows up only after a
 * restart.
 */
let verdict: WakeCapability | null = null;

/** Returns the result, which is detected only once. */
export function detectWakeCapability(): WakeCapability {
  if (verdict !== null) return verdict;
  verdict = assessWakeCapability(process.platform, runProgram);
  console.log(
    verdict.available
      ? `[wake] CAN wake this computer for recordings (${verdict.mechanism}) — ${verdict.detail}`
      : `[wake] CANNOT wake this computer for recordings (${verdict.reason}) — ${verdict.detail}`,
  );
  return verdict;
}

/**
 * The default argument runs the detection on the first call, which can start programs and block.
 * Passing a capability avoids that.
 */
export function describeWakeCapability(capability = detectWakeCapability()): WakeDescription {
  const { detail } = capability;
  if (capability.available) {
    return { headline: 'KORVA can wake this computer for recordings', detail, warning: false };
  }
  return {
    headline: 'This computer cannot be woken — keep it awake or recordings will be missed',
    detail,
    userAction: capability.userAction,
    warning: true,
  };
}

/** Returns the line for the details window. It has a button only when there is a problem. */
export function wakeSettingsLine(capability = detectWakeCapability()): WakeSettingsLine {
  const line = describeWakeCapability(capability);
  // Uses the platform of the capability, not of this process, so that the advice fits the result
  // passed in. On Linux this is null, and the warning then appears without a button.
  const target = line.warning ? powerSettingsTarget(capability.platform) : null;
  return target === null ? line : { ...line, fix: { label: 'Open power settings', explain: target.explain } };
}

export function powerSettingsTarget(platform: string = process.platform): PowerSettingsTarget | null {
  if (platform === 'win32') {
    return {
      kind: 'exec',
      target: 'control',
      args: ['powercfg.cpl,,3'], // only the classic dialog shows the setting for wake timers
      explain: [
        'This opens Windows’ advanced power settings.',
        'Expand “Sleep” → “Allow wake timers” and set it to Enable.',
      ],
    };
  }
  if (platform === 'darwin') {
    return {
      kind: 'uri',
      target: 'x-apple.systempreferences:com.apple.preference.energysaver',
      explain: [
        'This opens macOS Energy Saver settings.',
        'Turn on “Prevent automatic sleeping” (or set Sleep to Never) so scheduled recordings are not missed.',
      ],
    };
  }
  return null;
}

/**
 * Only the Windows branch calls `run`; the other answers follow from the platform alone. Passing
 * in `run` lets a caller supply prepared output instead of starting `powercfg`.
 */
export function assessWakeCapability(platform: string, run: Run): WakeCapability {
  if (platform === 'win32') return judgeWindows(run);
  if (platform === 'darwin') {
    return {
      available: false,
      platform,
      reason: 'needs-root',
      detail: 'macOS only lets an administrator schedule a wake, so KORVA cannot wake this Mac on its own.',
      userAction:
        'Keep this Mac awake (System Settings → Lock Screen, and do not choose Sleep), or schedule a daily wake yourself with: sudo pmset repeat wake MTWRFSU 18:00:00',
    };
  }
  return {
    available: false,
    platform,
    reason: 'unsupported-platform',
    detail: `KORVA does not know how to wake a ${platform} computer for a recording.`,
    userAction: 'Keep the computer awake, or scheduled recordings may be missed.',
  };
}

/** Returns the states that `powercfg /a` lists as available. Other lines between them are skipped. */
export function parseAvailableSleepStates(output: string): string[] {
  const states: string[] = [];
  let available = false;
  for (const line of output.split(/\r?\n/).map((text) => text.trim())) {
    // The two headings switch the collecting on and off. With `Standby (S3)` under the first and
    // `Hibernate` under the second, the result is only `Standby (S3)`. Names before any heading
    // are ignored.
    if (/^the following sleep states are available/i.test(line)) available = true;
    else if (/^the following sleep states are not available/i.test(line)) available = false;
    else if (available && SLEEP_STATE_NAMES.test(line)) states.push(line);
  }
  return states;
}

/** Returns the setting for mains power: 0 is off, 1 is on, and 2 allows important timers only. */
export function parseWakeTimerSetting(output: string): number | null {
  // `Number` reads both notations, so `0x00000002` and `2` give 2. Without a matching line the
  // result is null, which must stay distinct from 0, the setting for off.
  const match = /Current AC Power Setting Index:\s*(0x[0-9a-f]+|\d+)/i.exec(output);
  return match ? Number(match[1]) : null;
}

/**
 * Checks the sleep states first, and asks for the timer setting only if one of them is wakeable.
 * Both must allow a wake, and each failed step returns at once with its own reason.
 */
function judgeWindows(run: Run): WakeCapability {
  const refuse = (reason: WakeRefusal, detail: string, userAction: string): WakeCapability => ({
    available: false,
    platform: 'win32',
    reason,
    detail,
    userAction,
  });
  // A failed query also counts as not available, so the user gets a warning rather than a promise
  // that nothing supports.
  const unread = (detail: string) =>
    refuse(
      'probe-failed',
      detail,
      'KORVA will keep recording normally; it just cannot promise to wake the computer.',
    );

  let states: string[];
  try {
    states = parseAvailableSleepStates(run('powercfg', ['/a']));
  } catch (error) {
    return unread(`Could not read this computer's sleep states (powercfg /a failed: ${errorText(error)}).`);
  }
  // Keeps the original names for the message: `Standby (S1)` and `Hibernate` leave `Hibernate`.
  const wakeable = states.filter((state) => WAKEABLE_STATE_PATTERNS.some((pattern) => pattern.test(state)));
  if (wakeable.length === 0) {
    // Lists all the reported states, not the filtered ones, which are empty here.
    return refuse(
      'no-wakeable-sleep-state',
      `This computer reports no sleep state a timer can wake it from (available: ${states.join(', ') || 'none'}).`,
      'Keep the computer awake, or recordings scheduled while it sleeps will be missed.',
    );
  }

  let setting: number | null;
  try {
    setting = parseWakeTimerSetting(run('powercfg', ['/q', 'SCHEME_CURRENT', 'SUB_SLEEP', RTCWAKE_GUID]));
  } catch (error) {
    return unread(`Could not read the "Allow wake timers" power setting (${errorText(error)}).`);
  }
  // Here the command succeeded, but its output had no index that could be parsed.
  if (setting === null) {
    return unread('The "Allow wake timers" setting could not be read from this power plan.');
  }
  if (setting === 0) {
    return refuse(
      'wake-timers-disabled',
      'This computer’s power plan has "Allow wake timers" turned off.',
      'Turn it on: Control Panel → Power Options → Change plan settings → Change advanced power settings → Sleep → Allow wake timers → Enable.',
    );
  }
  if (setting === 2) {
    return refuse(
      'wake-timers-important-only',
      'This computer’s power plan allows "Important Wake Timers Only". Windows counts only its own timers as important, so KORVA’s wake would be ignored.',
      'Set Power Options → Sleep → Allow wake timers to Enable, or keep the computer awake.',
    );
  }
  // Reached with every setting other than null, 0 and 2, which includes 1 for on.
  return {
    available: true,
    platform: 'win32',
    mechanism: 'task-scheduler-waketorun',
    sleepStates: wakeable,
    detail: `Wake timers are enabled and this computer can be woken from ${wakeable.join(', ')}.`,
  };
}

/**
 * Blocks the whole process while the command runs, up to 10 seconds for each of the two Windows
 * queries. A timeout or a nonzero exit status throws, which `judgeWindows` turns into
 * `probe-failed`. The error output is piped, so it does not appear in the agent's own.
 */
function runProgram(command: string, args: string[]): string {
  return execFileSync(command, args, {
    encoding: 'utf8',
    timeout: COMMAND_TIMEOUT_MS,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
}
