/** Decides which recordings folder to use at start-up, without asking the user, and lets the user change it later. */
import { setTimeout as sleep } from 'node:timers/promises';
import { config } from '../../config.js';
import { shell } from '../../shell/index.js';
import { hasSufficientDiskSpace } from './diskCheck.js';
import type { FolderVerdict, RecordingsDirSource } from './paths.js';
import {
  createRecordingsDir,
  getRecordingsDirSource,
  recordingsDriveAnswers,
  resolveRecordingsDir,
  setRecordingsDir,
  validateRecordingsDir,
} from './paths.js';
import {
  configFileExists,
  getDefaultRecordingsDir,
  homeRecordingsDir,
  loadUserConfig,
} from './userConfig.js';
import { checkVolumePresence, DRIVE_ANSWER_LIMIT_MS, driveAnswers } from './volumes.js';

export interface FolderDecision {
  dir: string;
  outcome: 'configured' | 'created' | 'fellBackToDefault' | 'degraded';
  warning: string | null;
  recordable: boolean;
}

export interface FolderFacts {
  dir: string;
  source: RecordingsDirSource;
  defaultDir: string;
  validate(dir: string): FolderVerdict;
  /** May throw. The folder is checked afterwards in any case. */
  create(dir: string): void;
  store(dir: string): void;
}

/** How long the warning about a problem is delayed, because the notifier starts later. */
const NOTICE_DELAY_MS = 5000;
const DRIVE_CHECK_MS = 500;

export function decideRecordingsDir(facts: FolderFacts): FolderDecision {
  const { dir, defaultDir } = facts;
  const createAndValidate = (folder: string): boolean => {
    try {
      facts.create(folder);
    } catch {
      // `validate` returns the reason
    }
    return facts.validate(folder).ok;
  };
  const verdict = facts.validate(dir);
  if (verdict.ok) return { dir, outcome: 'configured', warning: null, recordable: true };
  if (createAndValidate(dir)) return { dir, outcome: 'created', warning: null, recordable: true };

  const reason = verdict.reason || 'unknown';
  const degraded = (warning: string): FolderDecision => ({
    dir,
    outcome: 'degraded',
    warning,
    recordable: false,
  });
  if (facts.source === 'env') {
    return degraded(
      `TREVIK_RECORDINGS_DIR points at an unusable folder (${reason}). KORVA is running but cannot record until it is fixed.`,
    );
  }
  if (defaultDir !== dir && createAndValidate(defaultDir)) {
    facts.store(defaultDir);
    return {
      dir: defaultDir,
      outcome: 'fellBackToDefault',
      warning: `Your recordings folder (${dir}) is unavailable — ${reason}. KORVA is recording to ${defaultDir} for now. Reconnect the drive and pick it again from the tray menu.`,
      recordable: true,
    };
  }
  return degraded(
    `KORVA cannot write to ${dir} (${reason}) and the default location is unavailable too. Choose a folder from the tray menu to start recording.`,
  );
}

/** Decides the folder from the user's settings. Calls `notify` later if there is a problem. */
export async function decideRecordingsDirAtBoot(notify: (warning: string) => void): Promise<FolderDecision> {
  const firstRun = !configFileExists();
  loadUserConfig();
  await waitForDrive(resolveRecordingsDir());
  const source = getRecordingsDirSource();
  const decision = decideRecordingsDir({
    dir: resolveRecordingsDir(),
    source,
    defaultDir: getDefaultRecordingsDir(),
    validate: validateRecordingsDir,
    create: createRecordingsDir,
    store: setRecordingsDir,
  });
  console.log(`[paths] Recordings directory: ${decision.dir} (${source}, ${decision.outcome})`);
  const { warning } = decision;
  if (warning !== null) {
    console.warn(`[paths] ${warning}`);
    setTimeout(() => notify(warning), NOTICE_DELAY_MS).unref();
  }
  if (decision.recordable) void reportFreeSpace();
  if (firstRun) console.log(`[main] First run — recordings directory chosen automatically: ${decision.dir}`);
  return decision;
}

/** Lets the user choose another folder. Asks again until the folder can be used, or the user keeps the previous one. */
export async function promptChangeRecordingsDir(repaint: () => void): Promise<boolean> {
  const previous = resolveRecordingsDir();
  const chosen = await pickFolder(previous);
  if (chosen === null || chosen === previous) return false;
  await storeChoice(chosen);
  repaint();
  const accepted = await checkInteractively(previous);
  repaint();
  if (!accepted) return false;
  await shell().dialogs.showMessage({
    type: 'info',
    title: 'KORVA',
    message: 'Recording folder updated',
    detail: `New recordings will be saved to:\n${resolveRecordingsDir()}\n\nExisting recordings remain in the previous folder.`,
    buttons: ['OK'],
  });
  return true;
}

async function checkInteractively(previous: string): Promise<boolean> {
  for (;;) {
    const dir = resolveRecordingsDir();
    const source = getRecordingsDirSource();
    await recordingsDriveAnswers();
    const verdict = validateRecordingsDir(dir);
    if (verdict.ok) {
      console.log(`[paths] Recordings directory: ${dir} (${source})`);
      return true;
    }
    console.error(`[paths] Recordings directory invalid: ${verdict.reason}`);
    const box = { type: 'error', title: 'KORVA', message: 'Recording folder unavailable' } as const;
    if (source === 'env') {
      await shell().dialogs.showMessage({
        ...box,
        detail: `TREVIK_RECORDINGS_DIR points to an unusable location:\n${verdict.reason}\n\nIt overrides the folder you just picked. Unset the variable or point it at a writable folder, then relaunch KORVA.`,
        buttons: ['OK'],
      });
      return false;
    }
    const answer = await shell().dialogs.showMessage({
      ...box,
      detail: `${verdict.reason}\n\nIf your recordings live on an external drive, connect it and choose the folder again.`,
      buttons: ['Choose New Folder…', 'Keep Previous'],
      defaultId: 0,
      cancelId: 1,
    });
    if (answer !== 0) {
      await storeChoice(previous);
      return false;
    }
    const chosen = await pickFolder(homeRecordingsDir());
    if (chosen !== null) await storeChoice(chosen);
  }
}

async function storeChoice(dir: string): Promise<void> {
  await driveAnswers(dir); // otherwise a network drive that is switched off would block the agent
  setRecordingsDir(dir);
}

/**
 * At login, the desktop mounts drives some seconds after it has started the agent. If the agent did not wait, it would
 * change to the default folder at every login.
 */
async function waitForDrive(dir: string): Promise<void> {
  const end = performance.now() + DRIVE_ANSWER_LIMIT_MS;
  // A drive that does not answer is not waited for again. Looking at it would block the agent.
  while ((await driveAnswers(dir)) && !checkVolumePresence(dir).present && performance.now() < end)
    await sleep(DRIVE_CHECK_MS);
}

function pickFolder(startIn: string): Promise<string | null> {
  return shell().dialogs.pickFolder({ title: 'Choose Recording Folder', startIn });
}

async function reportFreeSpace(): Promise<void> {
  const floor = config.minDiskPreflightGb;
  const disk = await hasSufficientDiskSpace(floor);
  if (disk.volumeAbsent) {
    console.warn(
      `[paths] Recordings drive not mounted (${disk.reason}) — recordings will be refused, not redirected`,
    );
  } else if (!disk.ok) {
    console.warn(
      `[paths] Only ${disk.freeGb} GB free on the recordings volume (need ${floor} GB) — recordings will be blocked until space is freed`,
    );
  }
}
