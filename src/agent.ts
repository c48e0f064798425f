/** Starts every service of the agent in order, and stops them. */
import { config } from './config.js';
import type { QuitTask } from './quit.js';
import { installQuit } from './quit.js';
import { getLogFilePath, startFileLogging } from './services/core/log.js';
import { decideRecordingsDirAtBoot } from './services/core/recordingsFolder.js';
import {
  noteResume,
  noteSuspend,
  startSleepJournal,
  stopSleepJournal,
} from './services/core/sleepJournal.js';
import { getBuildIdentity, warnIfStale } from './services/update/buildIdentity.js';
import {
  describeAppEntry,
  describeAutostart,
  ensureLinuxAppEntry,
  ensureLinuxAutostart,
} from './services/update/linuxAutostart.js';
import { describeWakeCapability } from './services/update/wakeCapability.js';
import { shell } from './shell/index.js';

interface Step {
  /** Why it stands at this place. */
  why: string;
  /** A step whose promise is returned is awaited; nothing here waits for a person. */
  run(): void | Promise<void>;
}

const READY: Step[] = [
  { why: 'every later line should reach the file', run: logToFile },
  { why: 'an idle computer must not fall asleep while the agent starts', run: keepComputerRunning },
  { why: 'a time of absence must be known before anything judges a missed recording', run: watchSleep },
  { why: 'the log says whether this computer can wake for a recording', run: logWakeCapability },
  { why: 'the log says which code is running', run: logBuildIdentity },
  { why: 'everything that records or streams needs its folder', run: settleRecordingsFolder },
];

/** Run together, each under its own cap, while the quit is held. */
const QUIT_FIRST: QuitTask[] = [];

/** Run one after the other, without waiting. */
const QUIT_THEN: (() => void)[] = [() => letComputerSleep(), stopSleepJournal];

let letComputerSleep = () => {};

export async function startAgent(mediaEnvNote: string | null): Promise<void> {
  const { lifecycle } = shell();
  if (process.platform === 'linux') registerWithDesktop(mediaEnvNote);
  installQuit(QUIT_FIRST, QUIT_THEN);
  lifecycle.onSecondLaunch(() => console.log('[main] Second launch — this agent is already running'));

  const { missing } = await lifecycle.whenReady();
  if (missing.length > 0)
    console.warn(`[main] This session has no ${missing.join(', no ')} — running without`);
  for (const { run } of READY) {
    try {
      await run();
    } catch (error) {
      console.error(`[main] ${run.name} failed`, error);
    }
  }
  console.log('[main] Trevik Agent running.');
}

function registerWithDesktop(mediaEnvNote: string | null): void {
  const icon = new URL('../assets/icon.png', import.meta.url).pathname;
  console.log(describeAutostart(ensureLinuxAutostart()));
  console.log(describeAppEntry(ensureLinuxAppEntry(icon)));
  if (mediaEnvNote !== null) console.log(mediaEnvNote);
}

function logToFile(): void {
  startFileLogging(shell().lifecycle.logDir);
  const path = getLogFilePath();
  console.log(
    path === null
      ? '[main] Log file unavailable — diagnostics are memory-only this run'
      : `[main] Log file: ${path} (2 MB x 2, rotated)`,
  );
}

function keepComputerRunning(): void {
  letComputerSleep = shell().power.keepRunning('KORVA records and streams television');
}

function watchSleep(): void {
  startSleepJournal();
  shell().power.on('suspend', noteSuspend);
  shell().power.on('resume', noteResume);
}

function logWakeCapability(): void {
  const { headline, userAction } = describeWakeCapability();
  console.log(`[wake] ${headline}${userAction ? ` — ${userAction}` : ''}`);
}

function logBuildIdentity(): void {
  const build = getBuildIdentity(config.agentVersion);
  console.log(
    `[build] v${build.version} commit=${build.commit ?? 'unstamped'} built=${build.builtAt ?? 'unknown'} pid=${process.pid}`,
  );
  warnIfStale(build);
}

function settleRecordingsFolder(): void {
  decideRecordingsDirAtBoot(() => {});
}
