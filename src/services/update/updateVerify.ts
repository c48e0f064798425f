/** Checks whether a disk image for macOS contains the app that the release promises. */
import { existsSync } from 'node:fs';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { asRecord, textOrNull } from '../../util/records.js';
import { APP_ARCHIVE } from '../media/platform.js';
import type { ToolAnswer } from '../uptime/runTool.js';
import { runTool } from '../uptime/runTool.js';
import type { Finding } from './appArtifactChecks.js';
import {
  allPassed,
  checkCodesign,
  checkCommit,
  checkGatekeeper,
  checkVersion,
  describeFailures,
  failed,
  OWN_REQUIREMENT,
  passed,
  readFromAppArchive,
} from './appArtifactChecks.js';

export interface VerifyResult {
  ok: boolean;
  /** In the order in which the checks were made. */
  findings: Finding[];
  /** Null when everything passed. */
  reason: string | null;
}

/** Thrown when an image cannot be mounted, or does not contain exactly one app. */
export class ImageError extends Error {
  readonly check: 'mount' | 'contents';

  constructor(check: 'mount' | 'contents', message: string) {
    super(message);
    this.check = check;
  }
}

export async function verifyDmg(
  dmgPath: string,
  expect: { version: string; commit: string | null },
): Promise<VerifyResult> {
  const assessment = ['-a', '-t', 'open', '--context', 'context:primary-signature', '-vv', dmgPath];
  const image = checkGatekeeper('dmg-gatekeeper', await runTool('spctl', assessment));
  if (!image.ok) return resultOf([image]);
  try {
    return await withMountedApp(dmgPath, 'korva-update-', async (app) => {
      const { findings } = await checkSignature(app);
      findings.push(await checkTicket(app));
      findings.push(
        checkGatekeeper('app-gatekeeper', await runTool('spctl', ['-a', '-vvv', '-t', 'install', app])),
      );
      findings.push(await checkBundleVersion(app, expect.version));
      findings.push(checkCommit(await stampedCommit(app), expect.commit));
      return resultOf([image, ...findings]);
    });
  } catch (error) {
    if (error instanceof ImageError) return resultOf([image, failed(error.check, error.message)]);
    throw error;
  }
}

export function resultOf(findings: Finding[]): VerifyResult {
  const ok = allPassed(findings);
  return { ok, findings, reason: ok ? null : describeFailures(findings) };
}

/** Mounts the image and calls `use` with the path of its app. Rejects with an `ImageError` when there is none. */
export async function withMountedApp<T>(
  dmgPath: string,
  folderPrefix: string,
  use: (app: string) => Promise<T>,
): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), folderPrefix));
  try {
    const attach = ['attach', '-nobrowse', '-readonly', '-mountrandom', folder, dmgPath];
    const { status, text } = await runTool('hdiutil', attach);
    const mountPoint = status === 0 ? parseMountPoint(text) : null;
    if (mountPoint === null) throw new ImageError('mount', 'could not mount the disk image');
    try {
      const entries = await readdir(mountPoint, { withFileTypes: true });
      // A link could lead to an app that is replaced after it has been verified.
      const name = findAppBundle(entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name));
      if (name === null) throw new ImageError('contents', 'the image does not hold exactly one .app');
      return await use(join(mountPoint, name));
    } finally {
      // If the user has opened the image, `hdiutil` returns that volume, which may be in use.
      const isOurs = mountPoint.includes(`/${basename(folder)}/`);
      if (isOurs) await runTool('hdiutil', ['detach', mountPoint, '-force']);
    }
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {}); // the system clears its temporary folder
  }
}

/** Returns the path in the last column of the last volume. Other lines end with the volume's type or its device. */
export function parseMountPoint(hdiutilOutput: string): string | null {
  const lastFields = hdiutilOutput.split('\n').map((line) => line.trimEnd().split('\t').at(-1)?.trim() ?? '');
  return lastFields.findLast((field) => field.startsWith('/') && !field.startsWith('/dev/')) ?? null;
}

/** Returns the only app among the names, or null. */
export function findAppBundle(entries: string[]): string | null {
  const apps = entries.filter((name) => name.endsWith('.app'));
  return apps.length === 1 ? (apps[0] ?? null) : null;
}

export async function checkSignature(app: string): Promise<{ seal: ToolAnswer; findings: Finding[] }> {
  const seal = await runTool('codesign', ['--verify', '--deep', '--strict', `-R=${OWN_REQUIREMENT}`, app]);
  const report = await runTool('codesign', ['-dvvv', '--requirements', '-', app]);
  return { seal, findings: checkCodesign(report.text, seal) };
}

export async function checkBundleVersion(app: string, expected: string): Promise<Finding> {
  const plist = join(app, 'Contents', 'Info.plist');
  const print = ['-c', 'Print :CFBundleShortVersionString', plist];
  const { status, text } = await runTool('/usr/libexec/PlistBuddy', print);
  return checkVersion(status === 0 ? text.trim() : null, expected);
}

async function checkTicket(app: string): Promise<Finding> {
  // Without Apple's developer tools, `xcrun` would open a window that offers to install them.
  const hasStapler =
    (await runTool('xcode-select', ['-p'])).status === 0 &&
    (await runTool('xcrun', ['--find', 'stapler'])).status === 0;
  if (!hasStapler) {
    return existsSync(join(app, 'Contents', 'CodeResources'))
      ? passed('stapled', 'ticket present, not validated')
      : failed('stapled', 'the bundle carries no ticket');
  }
  const { status } = await runTool('xcrun', ['stapler', 'validate', app]);
  return status === 0
    ? passed('stapled', 'stapler validate passed')
    : failed('stapled', 'stapler validate rejected the bundle');
}

/** Returns the commit from which the app was built, or null when that cannot be read. */
async function stampedCommit(app: string): Promise<string | null> {
  try {
    const archive = join(app, 'Contents', 'Resources', APP_ARCHIVE);
    return textOrNull(asRecord(JSON.parse(await readFromAppArchive(archive, 'dist/build-info.json'))).commit);
  } catch {
    return null;
  }
}
