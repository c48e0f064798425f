/** Finds out whether this process runs the same build that is installed on disk. */
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { platformEnv } from '../../config.js';
import { shell } from '../../shell/index.js';
import { readJsonFile, writeJsonAtomic } from '../../util/atomicFile.js';
import { orNull } from '../../util/orNull.js';
import { asRecord } from '../../util/records.js';

export interface BuildInfo {
  commit: string;
  builtAt: string;
  /** Whether the build had uncommitted changes. Null when this is unknown. */
  dirty: boolean | null;
}

export interface StalenessInput {
  startedAt: number;
  /** When the running AppImage was built, which can be long before its start; undefined for other installations. */
  runningBuiltAt?: number;
  runningCommit: string | null;
  installedBuiltAt: number | null;
  installedCommit: string | null;
}

export interface Staleness {
  stale: boolean;
  behindSec: number;
  reason: string | null;
}

/** The heartbeat and `/health` send this record, with the fields in this order. */
export interface BuildIdentity {
  version: string;
  commit: string | null;
  builtAt: string | null;
  startedAt: string;
  installedCommit: string | null;
  installedBuiltAt: string | null;
  stale: boolean;
  behindSec: number;
  staleReason: string | null;
}

const startedAt = Date.now() - Math.round(process.uptime() * 1000);
// Read this at the start only: later the file may belong to a newer build.
const running = readBuildInfo();
let lastWarning: string | null = null;

/** Returns the path of the build's file, which is beside `main.js`, two folders above this module. */
export function buildInfoPath(): string {
  return join(dirname(fileURLToPath(import.meta.url)), '..', '..', 'build-info.json');
}

export function readBuildInfo(path = buildInfoPath()): BuildInfo | null {
  const { commit, builtAt, dirty } = asRecord(readJsonFile(path));
  if (typeof commit !== 'string' || typeof builtAt !== 'string') return null;
  return { commit, builtAt, dirty: typeof dirty === 'boolean' ? dirty : null };
}

/**
 * Notes the build of an AppImage that has been opened. After an update, the user opens the new AppImage while the old one is
 * running, whose own files never change.
 */
export function noteOpenedBuild(): void {
  if (platformEnv.APPIMAGE && running)
    orNull(() => writeJsonAtomic(openedBuildPath(), running, { secret: true }));
}

function openedBuildPath(): string {
  return join(shell().lifecycle.userDataDir, 'opened-build.json');
}

export function getBuildIdentity(version: string): BuildIdentity {
  const isAppImage = Boolean(platformEnv.APPIMAGE);
  const installed = readBuildInfo(isAppImage ? openedBuildPath() : buildInfoPath());
  const builtAtMs = installed === null ? Number.NaN : Date.parse(installed.builtAt);
  const verdict = assessStaleness({
    startedAt,
    runningBuiltAt: (isAppImage && Date.parse(running?.builtAt ?? '')) || undefined,
    runningCommit: running?.commit ?? null,
    installedBuiltAt: Number.isNaN(builtAtMs) ? null : builtAtMs,
    installedCommit: installed?.commit ?? null,
  });
  return {
    version,
    commit: running?.commit ?? null,
    builtAt: running?.builtAt ?? null,
    startedAt: new Date(startedAt).toISOString(),
    installedCommit: installed?.commit ?? null,
    installedBuiltAt: installed?.builtAt ?? null,
    stale: verdict.stale,
    behindSec: verdict.behindSec,
    staleReason: verdict.reason,
  };
}

export function assessStaleness(input: StalenessInput): Staleness {
  const current = { stale: false, behindSec: 0, reason: null };
  const { startedAt, runningBuiltAt = startedAt, runningCommit, installedBuiltAt, installedCommit } = input;
  if (installedBuiltAt === null) return current;
  if (runningCommit && runningCommit === installedCommit) return current;
  if (installedBuiltAt <= runningBuiltAt) return current;
  const behindSec = Math.round((installedBuiltAt - runningBuiltAt) / 1000);
  const [start, built] = [startedAt, installedBuiltAt].map((ms) => new Date(ms).toISOString());
  return {
    stale: true,
    behindSec,
    reason: `This process started ${start} but dist/ was built ${built} — it is running code that is ${describeDuration(behindSec)} out of date. Restart the agent before trusting anything it reports.`,
  };
}

/** Logs a warning once for each installed build that is newer than this process. */
export function warnIfStale(identity: BuildIdentity): void {
  const key = identity.stale ? identity.installedBuiltAt : null;
  if (key !== null && key !== lastWarning) console.warn(`[build] STALE PROCESS — ${identity.staleReason}`);
  lastWarning = key;
}

/** Returns a duration in one unit, such as "89 seconds" or "2 hours". */
export function describeDuration(seconds: number): string {
  const words = (count: number, unit: string) => `${count} ${unit}${count === 1 ? '' : 's'}`;
  const s = Math.max(0, Math.round(seconds));
  if (s < 90) return words(s, 'second');
  const m = Math.round(s / 60);
  if (m < 90) return words(m, 'minute');
  const h = Math.round(m / 60);
  if (h < 36) return words(h, 'hour');
  return words(Math.round(h / 24), 'day');
}
