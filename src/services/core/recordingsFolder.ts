/** Decides which recordings folder to use at start-up, without asking the user, and lets the user change it later. */
import { setTimeout as sleep } from 'node:timers/promises';
import { config } from '../../config.js';
import { shell } from '../../shell/index.js';
import { hasSufficientDiskSpace } from './diskCheck.js';
import { checkVolumePresence } from './driveState.js';
import { DRIVE_ANSWER_LIMIT_MS } from './drives.js';
import type { RecordingsDirSource } from './paths.js';
import { getRecordingsDirSource, resolveRecordingsDir } from './paths.js';
import type { FolderVerdict } from './recordingsDir.js';
import { createOnDrive, setRecordingsDir, validateRecordingsDir } from './recordingsDir.js';
import {
  configFileExists,
  getDefaultRecordingsDir,
  homeRecordingsDir,
  loadUserConfig,
} from './userConfig.js';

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
  validate(dir: string): Promise<FolderVerdict>;
  /** May reject. The folder is checked afterwards in any case. */
  create(dir: string): Promise<void>;
  store(dir: string): Promise<void>;
}

/** How long the warning about a problem is delayed, because the notifier starts later. */
const NOTICE_DELAY_MS = 5000;
const DRIVE_CHECK_MS = 500;
const UNAVAILABLE = { type: 'error', title: 'KORVA', message: 'Recording folder unavailable' } as const;

/** True while the user is choosing a folder. A second question could undo the answer to the first one. */
let isAsking = false;

export async function decideRecordingsDir(facts: FolderFacts): Promise<FolderDecision> {
  const { dir, defaultDir } = facts;
  const createAndValidate = async (folder: string): Promise<boolean> => {
    await facts.create(folder).catch(() => {}); // `validate` returns the reason
    return (await facts.validate(folder)).ok;
  };
  const verdict = await facts.validate(dir);
  if (verdict.ok) return { dir, outcome: 'configured', warning: null, recordable: true };
  if (await createAndValidate(dir)) return { dir, outcome: 'created', warning: null, recordable: true };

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
  if (defaultDir !== dir && (await createAndValidate(defaultDir))) {
    await facts.store(defaultDir);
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
  const decision = await decideRecordingsDir({
    dir: resolveRecordingsDir(),
    source,
    defaultDir: getDefaultRecordingsDir(),
    validate: validateRecordingsDir,
    create: createOnDrive,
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

/**
 * Lets the user choose another folder, and stores it once it can be used. Until then, recordings go to the previous one.
 * Returns false when the folder stays the same.
 */
export async function promptChangeRecordingsDir(repaint: () => void): Promise<boolean> {
  if (isAsking) return false;
  isAsking = true;
  try {
    const chosen = await pickUsableFolder();
    if (chosen === null) return false;
    await setRecordingsDir(chosen);
    repaint();
    return await reportNewFolder();
  } finally {
    isAsking = false;
  }
}

/** Asks again until the folder can be used. Returns null when the user keeps the previous one. */
async function pickUsableFolder(): Promise<string | null> {
  const previous = resolveRecordingsDir();
  let chosen = await pickFolder(previous);
  while (chosen !== null && chosen !== previous) {
    const verdict = await validateRecordingsDir(chosen);
    if (verdict.ok) return chosen;
    console.error(`[paths] Recordings directory invalid: ${verdict.reason}`);
    const answer = await shell().dialogs.showMessage({
      ...UNAVAILABLE,
      detail: `${verdict.reason}\n\nIf your recordings live on an external drive, connect it and choose the folder again.`,
      buttons: ['Choose New Folder…', 'Keep Previous'],
      defaultId: 0,
      cancelId: 1,
    });
    if (answer !== 0) return null;
    chosen = (await pickFolder(homeRecordingsDir())) ?? chosen;
  }
  return null;
}

/** Names the folder that is used from now on. Returns false when that is not usable. */
async function reportNewFolder(): Promise<boolean> {
  const dir = resolveRecordingsDir();
  const source = getRecordingsDirSource();
  const verdict = await validateRecordingsDir(dir); // the environment can name another folder than the user
  if (!verdict.ok) {
    console.error(`[paths] Recordings directory invalid: ${verdict.reason}`);
    await shell().dialogs.showMessage({
      ...UNAVAILABLE,
      detail: `TREVIK_RECORDINGS_DIR points to an unusable location:\n${verdict.reason}\n\nIt overrides the folder you just picked. Unset the variable or point it at a writable folder, then relaunch KORVA.`,
      buttons: ['OK'],
    });
    return false;
  }
  console.log(`[paths] Recordings directory: ${dir} (${source})`);
  await shell().dialogs.showMessage({
    type: 'info',
    title: 'KORVA',
    message: 'Recording folder updated',
    detail: `New recordings will be saved to:\n${dir}\n\nExisting recordings remain in the previous folder.`,
    buttons: ['OK'],
  });
  return true;
}

/**
 * At login, the desktop mounts drives some seconds after it has started the agent. If the agent did not wait, it would
 * change to the default folder at every login.
 */
async function waitForDrive(dir: string): Promise<void> {
  const end = performance.now() + DRIVE_ANSWER_LIMIT_MS;
  while (!(await checkVolumePresence(dir)).present && performance.now() < end) await sleep(DRIVE_CHECK_MS);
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
