/** Downloads the installer of an offered release for macOS and verifies it. Installs nothing. */
import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { shell } from '../../shell/index.js';
import { errorText } from '../../util/records.js';
import { formatFileSize } from '../core/units.js';
import type { Finding } from './appArtifactChecks.js';
import { parseAdvertisedCommit } from './appArtifactChecks.js';
import { downloadFile } from './downloadFile.js';
import type { ReleaseOffer } from './updateAdvice.js';
import { verifyDmg } from './updateVerify.js';

export interface DownloadStatus {
  phase: 'idle' | 'downloading' | 'verifying' | 'ready' | 'failed';
  version: string | null;
  receivedBytes: number;
  /** Null when the server does not state the size. */
  totalBytes: number | null;
  percent: number | null;
  progressText: string | null;
  /** The verified disk image in the phase "ready". */
  installerPath: string | null;
  error: string | null;
  findings: Finding[];
}

type Installer = ReleaseOffer & { downloadUrl: string };
type Report = (change: Partial<DownloadStatus>) => void;

const IDLE: Readonly<DownloadStatus> = {
  phase: 'idle',
  version: null,
  receivedBytes: 0,
  totalBytes: null,
  percent: null,
  progressText: null,
  installerPath: null,
  error: null,
  findings: [],
};

let status: DownloadStatus = IDLE;
/** Verifies the downloaded image once more. */
let verifyAgain = async () => {};

/** Returns true when the release has an installer whose signature can be checked. Only those for macOS have one. */
export function canDownloadInApp(
  release: ReleaseOffer | null,
  platform: NodeJS.Platform = process.platform,
): release is Installer {
  return platform === 'darwin' && Boolean(release?.downloadUrl);
}

/** Resolves when the attempt is over. Never rejects: `getDownloadStatus` tells how it ended. */
export async function startUpdateDownload(release: ReleaseOffer | null): Promise<void> {
  if (status.phase === 'downloading' || status.phase === 'verifying') return;
  if (!canDownloadInApp(release)) {
    status = { ...IDLE, phase: 'failed', error: 'This build cannot be downloaded in the app.' };
    return;
  }
  let attempt: DownloadStatus = { ...IDLE, phase: 'downloading', version: release.version };
  const report: Report = (change) => {
    attempt = { ...attempt, ...change };
    status = attempt;
  };
  report({});
  let folder: string;
  try {
    folder = await mkdtemp(join(tmpdir(), 'korva-download-'));
  } catch (error) {
    report({ phase: 'failed', error: `Could not prepare a download folder: ${errorText(error)}` });
    return;
  }
  const file = join(folder, installerFileName(release.downloadUrl, release.version));
  try {
    await downloadFile(release.downloadUrl, file, (receivedBytes, totalBytes) => {
      if (status.phase === 'downloading') report(progress(receivedBytes, totalBytes));
    });
  } catch (error) {
    await deleteFolderOf(file);
    report({ phase: 'failed', error: `Download failed: ${errorText(error)}` });
    return;
  }
  verifyAgain = () => verify(file, release, report);
  await verifyAgain();
}

/**
 * Opens the downloaded image, from which the user installs the app. Verifies it again before that: it may have been in
 * the temporary folder for days, and macOS itself does not check files that the agent has downloaded.
 */
export async function openInstaller(): Promise<void> {
  if (status.phase !== 'ready') return;
  const { version, installerPath: image } = status;
  if (image !== null && !existsSync(image)) {
    // Not a failed verification, which would look like an attack: the system empties its temporary folder.
    status = { ...IDLE, phase: 'failed', version, error: 'The download is no longer on this computer.' };
    return;
  }
  await verifyAgain();
  const { phase, installerPath } = getDownloadStatus();
  if (phase === 'ready' && installerPath !== null) await shell().opener.openPath(installerPath);
}

export function getDownloadStatus(): DownloadStatus {
  return { ...status, findings: [...status.findings] };
}

/** Forgets the last attempt. Does not stop a running one, and deletes no file. */
export function resetUpdateDownload(): void {
  status = IDLE;
}

/** Returns a name that ends in ".dmg", because macOS recognises a disk image by its name. */
export function installerFileName(url: string, version: string): string {
  const name = URL.canParse(url) ? (new URL(url).pathname.split('/').at(-1) ?? '') : '';
  if (/^[\w.-]+\.dmg$/i.test(name)) return name;
  return /^\d+\.\d+\.\d+$/.test(version) ? `KORVA-${version}-arm64.dmg` : 'KORVA.dmg';
}

/** Ends in the phase "ready", or deletes the image and ends in the phase "failed". */
async function verify(file: string, { version, notes }: Installer, report: Report): Promise<void> {
  const fail = async (error: string, findings: Finding[] = []) => {
    await deleteFolderOf(file);
    report({ phase: 'failed', installerPath: null, error, findings });
  };
  report({ phase: 'verifying' });
  try {
    const { ok, reason, findings } = await verifyDmg(file, { version, commit: parseAdvertisedCommit(notes) });
    if (ok) report({ phase: 'ready', installerPath: file, findings });
    else
      await fail(`This download did not pass verification and was deleted. ${reason ?? ''}`.trim(), findings);
  } catch (error) {
    await fail(`Could not verify the download: ${errorText(error)}`);
  }
}

async function deleteFolderOf(file: string): Promise<void> {
  await rm(dirname(file), { recursive: true, force: true }).catch(() => {});
}

function progress(receivedBytes: number, totalBytes: number | null): Partial<DownloadStatus> {
  const received = formatFileSize(receivedBytes, { zero: '0 B' });
  if (!totalBytes) return { receivedBytes, totalBytes, percent: null, progressText: received };
  return {
    receivedBytes,
    totalBytes,
    percent: Math.min(100, Math.round((receivedBytes / totalBytes) * 100)),
    progressText: `${received} of ${formatFileSize(totalBytes)}`,
  };
}
