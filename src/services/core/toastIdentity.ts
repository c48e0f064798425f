/** Registers the name and icon of the agent's notifications on Windows. */
import { spawnSync } from 'node:child_process';
import { statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

export const AUMID = 'com.trevik.agent';
export const DISPLAY_NAME = 'KORVA';

export interface ToastIdentityResult {
  applied: boolean;
  reason?: 'not-windows' | 'no-icon' | 'reg-failed' | 'verify-failed';
  detail?: string;
  displayName?: string;
  iconPath?: string;
}

/**
 * The key lies in the current user's hive, so writing it needs no administrator rights.
 */
const KEY = `HKCU\\Software\\Classes\\AppUserModelId\\${AUMID}`;
const REG_TIMEOUT_MS = 10_000;

/**
 * Stays null until `registerToastIdentity` runs; each later run replaces it.
 */
let last: ToastIdentityResult | null = null;

/** Must run before the first notification, because Windows caches the name and icon on first use. */
export function registerToastIdentity(platform: NodeJS.Platform = process.platform): ToastIdentityResult {
  last = platform === 'win32' ? register() : { applied: false, reason: 'not-windows' };
  return last;
}

/** Returns the agent's name in the notification settings of Windows. */
export function windowsNotificationName(): string {
  // A registration without an icon counts as applied too, so it also yields the display name.
  return last?.applied ? DISPLAY_NAME : AUMID;
}

function register(): ToastIdentityResult {
  const iconPath = findIcon();
  // Null from the first write means success and lets `??` go on to the icon; an error message
  // skips it. Without an icon, `failed` is null.
  const failed = writeValue('DisplayName', DISPLAY_NAME) ?? (iconPath && writeValue('IconUri', iconPath));
  if (failed) return { applied: false, reason: 'reg-failed', detail: failed };
  // `reason` is set here although `applied` is true, so callers must not take a reason alone as
  // failure.
  if (iconPath === null) {
    console.warn('[toastIdentity] icon not found — registered DisplayName only');
    return { applied: true, reason: 'no-icon', displayName: DISPLAY_NAME };
  }
  const query = reg('query', KEY);
  if (query.status !== 0 || !query.stdout?.includes(DISPLAY_NAME)) {
    const detail = `reg query did not confirm the values (status=${query.status})`;
    return { applied: false, reason: 'verify-failed', detail };
  }
  console.log(`[toastIdentity] registered "${DISPLAY_NAME}" + icon for ${AUMID}`);
  return { applied: true, displayName: DISPLAY_NAME, iconPath };
}

/** Returns null on success, or an error message. */
function writeValue(name: string, value: string): string | null {
  // `/f` overwrites an existing value without asking, so registering again at each start works.
  const result = reg('add', KEY, '/v', name, '/t', 'REG_SZ', '/d', value, '/f');
  // The status is null when `reg` cannot start or is killed at the timeout, which therefore counts
  // as failure.
  if (result.status === 0) return null;
  return `reg add ${name} failed (status=${result.status}): ${(result.stderr ?? '').trim()}`;
}

function reg(...args: string[]) {
  // Blocks the event loop, for up to 10 seconds per call. Arguments go without a shell, so spaces
  // in the icon path need no quoting.
  return spawnSync('reg', args, { encoding: 'utf8', timeout: REG_TIMEOUT_MS, windowsHide: true });
}

function findIcon(): string | null {
  // Three levels up: from `/app/src/services/core` this gives `/app`.
  const application = resolve(dirname(fileURLToPath(import.meta.url)), '../../..');
  // Electron sets `resourcesPath`; under plain Node.js the working directory is searched instead.
  const resources = 'resourcesPath' in process ? String(process.resourcesPath) : '.';
  const icon = [resources, application]
    .map((folder) => resolve(join(folder, 'assets', 'icon.png')))
    .find((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
  return icon ?? null;
}
