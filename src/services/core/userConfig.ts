/** The user's settings in `~/.trevik/config.json`. They are read once, kept in memory and written after every change. */
import { randomBytes, randomInt, randomUUID } from 'node:crypto';
import { chmodSync, existsSync, readFileSync, renameSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { appHome, config } from '../../config.js';
import { writeJsonAtomic } from '../../util/atomicFile.js';
import { asRecord, isRecord, numberOrNull, textOrNull } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';

export type DirectMode = 'auto' | 'manual' | 'off';

export interface UserConfig {
  recordingsDir: string;
  keepLocalRecordings: boolean;
  localStreamToken?: string;
  localStreamTokenAccount?: string;
  agentId?: string;
  /** The inode of the folder for which the agent id was generated. A copy on another computer has a different one. */
  agentIdFolder?: string;
  notifications?: Record<string, boolean>;
  hardwareEncoding?: boolean;
  surroundSound?: boolean;
  p2pEnabled?: boolean;
  autoInstallUpdates?: boolean;
  directMode?: DirectMode;
  directPort?: number;
  directPortScheme?: 2 | 'user';
  confirmedDevices?: string[];
  timeshiftMinutes?: number;
}

const MIN_TOKEN_LENGTH = 32;

export const DIRECT_PORT_MIN = 20_000;
export const DIRECT_PORT_MAX = 49_151;
export const LEGACY_DIRECT_PORT_MIN = 40_000;
export const DIRECT_PORT_USER_MIN = 10_000;
/** Ports that other programs in a household commonly use. */
export const DIRECT_PORT_DENY: readonly number[] = [
  22, 445, 548, 1900, 3283, 3389, 5000, 5353, 5432, 5900, 6379, 7000, 8089, 27_017, 32_400, 25_565, 27_018,
  27_019, 26_379, 27_036, 27_037, 32_410, 32_412, 32_413, 32_414, 32_469,
];

let cached: UserConfig | null = null;
/** Runs while the file cannot be written, for example because the drive is full. */
const writeAgain = createRepeatedTask(write, { everyMs: 60_000, failure: '[userConfig] could not retry' });

export function getConfigFilePath(): string {
  return join(appHome(), '.trevik', 'config.json');
}

export function configFileExists(): boolean {
  return existsSync(getConfigFilePath());
}

/** Returns the recordings folder that is used until the user chooses another one. */
export function getDefaultRecordingsDir(): string {
  return config.forcedRecordingsDir ?? homeRecordingsDir();
}

export function homeRecordingsDir(): string {
  return join(appHome(), 'Trevik', 'Recordings');
}

/** Returns the settings. The first call reads the file, and generates the token and the agent id if they are missing. */
export function loadUserConfig(): UserConfig {
  if (cached !== null) return cached;
  tightenPermissions();
  const stored = readConfigFile();
  const settings: UserConfig = stored ?? { recordingsDir: homeRecordingsDir(), keepLocalRecordings: true };
  cached = settings;
  if (stored === null) {
    write();
    console.log(`[userConfig] Created defaults at ${getConfigFilePath()}`);
  }
  if (settings.localStreamToken === undefined) {
    settings.localStreamToken = newStreamToken();
    write();
    console.log('[userConfig] Generated LAN stream token');
  }
  if (settings.agentId === undefined) {
    settings.agentId = randomUUID();
    write();
    console.log(`[userConfig] Generated agent identity ${settings.agentId}`);
  }
  if (settings.agentIdFolder === undefined) {
    settings.agentIdFolder = folderInode();
    write();
  }
  return settings;
}

export const getUserConfig = loadUserConfig;

/** Changes some settings and writes the file. The change applies at once, also while the file cannot be written. */
export function changeUserConfig(change: Partial<UserConfig>): UserConfig {
  const settings = Object.assign(loadUserConfig(), change);
  write();
  return settings;
}

export function getAgentId(): string {
  return loadUserConfig().agentId ?? '';
}

/**
 * Generates a new agent id if the settings were copied from another computer. Returns whether they were. Call this only when the
 * agent of the other computer still runs: if this computer has replaced it, the deleted recordings of the old id are still to be
 * removed here.
 */
export function replaceCopiedAgentId(): boolean {
  const agentIdFolder = folderInode();
  if (agentIdFolder === undefined || loadUserConfig().agentIdFolder === agentIdFolder) return false;
  const { agentId } = changeUserConfig({ agentId: randomUUID(), agentIdFolder });
  console.log(`[userConfig] Another computer uses the same agent identity — generated ${agentId}`);
  return true;
}

/** Returns the token with which players at home identify themselves. It must not be logged. */
export function getLocalStreamToken(): string {
  return loadUserConfig().localStreamToken ?? '';
}

export function rotateLocalStreamToken(why: string): void {
  changeUserConfig({ localStreamToken: newStreamToken() });
  console.log(`[userConfig] Rotated the LAN stream token (${why})`);
}

export function rotateLocalStreamTokenForSignOut(): void {
  delete loadUserConfig().localStreamTokenAccount;
  rotateLocalStreamToken('signed out');
}

/**
 * Assigns the LAN token to the signed-in account. Returns true when another account has signed in and got a new
 * token.
 */
export function noteLocalStreamTokenAccount(account: string | null): boolean {
  const before = loadUserConfig().localStreamTokenAccount;
  if (!account || account === before) return false;
  changeUserConfig({ localStreamTokenAccount: account });
  if (before === undefined) return false;
  rotateLocalStreamToken('a different account signed in');
  return true;
}

export const getHardwareEncoding = (): boolean => loadUserConfig().hardwareEncoding !== false;
export const setHardwareEncoding = (on: boolean): UserConfig => changeUserConfig({ hardwareEncoding: on });
export const getSurroundSound = (): boolean => loadUserConfig().surroundSound === true;
export const setSurroundSound = (on: boolean): UserConfig => changeUserConfig({ surroundSound: on });
export const getAutoInstallUpdates = (): boolean => loadUserConfig().autoInstallUpdates !== false;
export const setAutoInstallUpdates = (on: boolean): UserConfig =>
  changeUserConfig({ autoInstallUpdates: on });
export const getP2pEnabled = (): boolean => loadUserConfig().p2pEnabled !== false;
export const setP2pEnabled = (on: boolean): UserConfig => changeUserConfig({ p2pEnabled: on });
export const getDirectMode = (): DirectMode => loadUserConfig().directMode ?? 'auto';
export const setDirectMode = (mode: DirectMode): UserConfig => changeUserConfig({ directMode: mode });
export const setKeepLocalRecordings = (on: boolean): UserConfig =>
  changeUserConfig({ keepLocalRecordings: on });

export function getKeepLocalRecordings(): boolean {
  const forced = config.keepLocalRecordings;
  if (forced === 'true' || forced === 'false') return forced === 'true';
  return loadUserConfig().keepLocalRecordings;
}

export function getNotificationEnabled(category: string, fallback: boolean): boolean {
  return loadUserConfig().notifications?.[category] ?? fallback;
}

export function setNotificationEnabled(category: string, enabled: boolean): UserConfig {
  return changeUserConfig({ notifications: { ...loadUserConfig().notifications, [category]: enabled } });
}

/** Returns the tuner devices that the user has confirmed as their own, in the order of confirmation. */
export function getConfirmedDevices(): string[] {
  return loadUserConfig().confirmedDevices ?? [];
}

export function addConfirmedDevice(deviceId: string): UserConfig {
  return changeUserConfig({ confirmedDevices: [...new Set([...getConfirmedDevices(), deviceId])] });
}

export function isValidDirectPort(port: unknown): port is number {
  return (
    typeof port === 'number' &&
    Number.isInteger(port) &&
    port >= DIRECT_PORT_USER_MIN &&
    port <= 65_535 &&
    !DIRECT_PORT_DENY.includes(port)
  );
}

export function randomDirectPort(): number {
  for (;;) {
    const port = randomInt(DIRECT_PORT_MIN, DIRECT_PORT_MAX + 1);
    if (!DIRECT_PORT_DENY.includes(port)) return port;
  }
}

export function directPortNeedsDraw(settings: UserConfig): boolean {
  if (!isValidDirectPort(settings.directPort)) return true;
  if (settings.directPortScheme !== undefined) return false;
  return settings.directMode !== 'manual';
}

/** Returns the port of direct access. It is chosen at random on first use, unless the user has set one. */
export function getDirectPort(): number {
  const settings = loadUserConfig();
  const before = settings.directPort;
  if (before !== undefined && !directPortNeedsDraw(settings)) {
    if (settings.directPortScheme === undefined) changeUserConfig({ directPortScheme: 'user' });
    return before;
  }
  const port = randomDirectPort();
  changeUserConfig({ directPort: port, directPortScheme: 2 });
  if (isValidDirectPort(before))
    console.log(`[userConfig] Direct port moved ${before} → ${port} (1.1.37 range)`);
  else console.log(`[userConfig] Chose direct port ${port}`);
  return port;
}

export function setDirectPort(port: number): UserConfig {
  if (!isValidDirectPort(port)) throw new Error(`invalid direct port ${port}`);
  return changeUserConfig({ directPort: port, directPortScheme: 'user' });
}

function newStreamToken(): string {
  return randomBytes(32).toString('hex');
}

function folderInode(): string | undefined {
  try {
    return statSync(dirname(getConfigFilePath()), { bigint: true }).ino.toString();
  } catch {
    return undefined; // the file could not be written either
  }
}

function write(): void {
  try {
    writeJsonAtomic(getConfigFilePath(), cached, { secret: true, durable: true });
    writeAgain.stop();
  } catch (error) {
    if (writeAgain.start()) console.error('[userConfig] Failed to write config.json', error);
  }
}

function tightenPermissions(): void {
  if (process.platform === 'win32') return;
  const file = getConfigFilePath();
  try {
    if (existsSync(dirname(file))) chmodSync(dirname(file), 0o700);
    if (existsSync(file)) chmodSync(file, 0o600);
  } catch {
    console.warn('[userConfig] Could not tighten ~/.trevik permissions');
  }
}

/** Returns null when there is no usable file. A damaged file is renamed first, because it may contain the agent's id. */
function readConfigFile(): UserConfig | null {
  const path = getConfigFilePath();
  if (!existsSync(path)) return null;
  try {
    const parsed: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (!isRecord(parsed)) throw new Error('not a JSON object');
    return parseUserConfig(parsed);
  } catch (error) {
    console.error('[userConfig] Failed to read config.json — using defaults', error);
    try {
      renameSync(path, `${path}.bad`);
      console.warn(`[userConfig] The unreadable settings were kept as ${path}.bad`);
    } catch (renameError) {
      console.error('[userConfig] The unreadable settings could not be kept', renameError);
    }
    return null;
  }
}

function parseUserConfig(raw: Record<string, unknown>): UserConfig {
  const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined);
  const token = textOrNull(raw.localStreamToken);
  const switches = Object.entries(asRecord(raw.notifications)).filter(
    (entry): entry is [string, boolean] => typeof entry[1] === 'boolean',
  );
  const mode = raw.directMode;
  const scheme = raw.directPortScheme;
  return {
    recordingsDir: textOrNull(raw.recordingsDir) ?? homeRecordingsDir(),
    keepLocalRecordings: flag(raw.keepLocalRecordings) ?? true,
    localStreamToken: token !== null && token.length >= MIN_TOKEN_LENGTH ? token : undefined,
    localStreamTokenAccount: textOrNull(raw.localStreamTokenAccount) ?? undefined,
    agentId: textOrNull(raw.agentId) ?? undefined,
    agentIdFolder: textOrNull(raw.agentIdFolder) ?? undefined,
    notifications: switches.length > 0 ? Object.fromEntries(switches) : undefined,
    hardwareEncoding: flag(raw.hardwareEncoding),
    surroundSound: flag(raw.surroundSound),
    p2pEnabled: flag(raw.p2pEnabled),
    autoInstallUpdates: flag(raw.autoInstallUpdates),
    directMode: mode === 'auto' || mode === 'manual' || mode === 'off' ? mode : undefined,
    directPort: isValidDirectPort(raw.directPort) ? raw.directPort : undefined,
    directPortScheme: scheme === 2 || scheme === 'user' ? scheme : undefined,
    confirmedDevices: Array.isArray(raw.confirmedDevices)
      ? raw.confirmedDevices.filter((id): id is string => typeof id === 'string')
      : undefined,
    timeshiftMinutes: numberOrNull(raw.timeshiftMinutes) ?? undefined,
  };
}
