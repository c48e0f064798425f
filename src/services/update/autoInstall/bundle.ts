/** Replaces the agent's app on macOS with the one from a verified disk image, and starts it. */
import { spawn } from 'node:child_process';
import { accessSync, constants, existsSync, renameSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { platformEnv } from '../../../config.js';
import { errorText } from '../../../util/records.js';
import { LABEL } from '../../uptime/launchdAgent.js';
import { runTool } from '../../uptime/runTool.js';
import { checkGatekeeper, checkSeal } from '../appArtifactChecks.js';
import { resetUpdateDownload } from '../updateDownload.js';
import type { VerifyResult } from '../updateVerify.js';
import { checkBundleVersion, checkSignature, ImageError, resultOf, withMountedApp } from '../updateVerify.js';

export interface InstallResult extends VerifyResult {
  /** True when nothing is wrong, but the household became busy in the meantime. */
  isPostponed?: boolean;
}

/** A new version that crashes within this time leaves the previous one for the user to move back. */
const PREVIOUS_BUNDLE_GRACE_MS = 600_000;

/** The new app is copied to this path first. It is in the folder of the installed one, so that a rename is enough. */
export function stagedBundlePath(bundle: string): string {
  return join(dirname(bundle), `.${basename(bundle)}.incoming`);
}

export function previousBundlePath(bundle: string): string {
  return join(dirname(bundle), `.${basename(bundle)}.previous`);
}

/** Returns true when this account may write both the app and its folder. */
export function canReplaceBundle(bundle: string | null): bundle is string {
  if (bundle === null) return false;
  try {
    for (const path of [bundle, dirname(bundle)]) accessSync(path, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * Installs the app, but restarts nothing. `busyReason` is called right before the installed app is replaced: if it
 * returns a reason to wait, nothing is installed. Until then, and after every failure, the installed app stays.
 */
export async function installFromDmg(
  dmgPath: string,
  bundle: string,
  expectedVersion: string,
  busyReason: () => string | null,
): Promise<InstallResult> {
  const staged = stagedBundlePath(bundle);
  try {
    await removeBundle(staged); // an earlier process may have ended while it copied
    await withMountedApp(dmgPath, 'korva-install-', (app) => copyApp(app, staged));
    const result = await verifyCopy(staged, expectedVersion);
    if (!result.ok) return result;
    await removeBundle(previousBundlePath(bundle));
    const busy = busyReason();
    if (busy !== null) return { ...result, ok: false, reason: busy, isPostponed: true };
    swap(staged, bundle); // immediately after the check, with nothing awaited in between
    return result;
  } catch (error) {
    // The system may have deleted the image from its temporary folder. Then it has to be downloaded again.
    if (error instanceof ImageError && error.check === 'mount') resetUpdateDownload();
    return { ok: false, findings: [], reason: errorText(error) };
  } finally {
    await removeBundle(staged).catch(() => {}); // the next attempt starts with it
  }
}

export async function removeBundle(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true });
}

/** Deletes the previous app when the new one has been running for a while. */
export function schedulePreviousBundleCleanup(bundle: string | null): NodeJS.Timeout | null {
  const previous = bundle === null ? null : previousBundlePath(bundle);
  if (previous === null || !existsSync(previous)) return null;
  return setTimeout(() => {
    removeBundle(previous).then(
      () => console.log(`[autoInstall] removed the previous app at ${previous}`),
      (error: unknown) => console.warn('[autoInstall] could not remove the previous app', error),
    );
  }, PREVIOUS_BUNDLE_GRACE_MS).unref();
}

/** Starts the installed app after this process has ended, unless launchd does that. */
export function relaunchUnsupervised(bundle: string): void {
  if (platformEnv.TREVIK_LAUNCHD === '1') return;
  const uid = process.getuid?.();
  const kickstart = uid === undefined ? 'false' : `launchctl kickstart gui/${uid}/${LABEL}`;
  const script = `sleep 4; ${kickstart} || open "$1"`;
  spawn('/bin/sh', ['-c', script, 'sh', bundle], { detached: true, stdio: 'ignore' })
    .on('error', (error) => console.error('[autoInstall] could not start the new app', error))
    .unref();
}

async function copyApp(app: string, staged: string): Promise<void> {
  const { status, text } = await runTool('ditto', [app, staged]);
  if (status !== 0) throw new Error(`could not copy the app: ${text.trim()}`);
}

/** Verifies the copy, because the image has been in a temporary folder since it was verified. */
async function verifyCopy(staged: string, expectedVersion: string): Promise<VerifyResult> {
  const { seal, findings } = await checkSignature(staged);
  const assessment = await runTool('spctl', ['-a', '-vvv', '-t', 'exec', staged]);
  return resultOf([
    checkSeal(seal),
    ...findings,
    checkGatekeeper('copy-gatekeeper', assessment),
    await checkBundleVersion(staged, expectedVersion),
  ]);
}

function swap(staged: string, bundle: string): void {
  const previous = previousBundlePath(bundle);
  renameSync(bundle, previous);
  try {
    renameSync(staged, bundle);
  } catch (error) {
    renameSync(previous, bundle);
    throw new Error(`could not move the new app into place: ${errorText(error)}`);
  }
}
