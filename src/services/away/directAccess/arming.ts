/** Stores whether the backend allows direct access, and the key for checking tickets. */
import { config } from '../../../config.js';
import { storeDirectKey } from '../../../session/auth.js';
import type { JsonRecord } from '../../../util/records.js';
import { asRecord, textOrNull } from '../../../util/records.js';
import { registerSecret } from '../../../util/redact.js';
import { createTaskQueue } from '../../../util/taskQueue.js';
import type { DirectCredentials } from '../../viewers/callerGate.js';
import { decodeDeviceKey } from '../../viewers/directTickets.js';
import { changed } from './changes.js';

interface Grant {
  deviceKey: Buffer;
  deviceId: string;
  /** The agent's id in the name of its certificate. */
  directId: string | null;
  acmeEnabled: boolean;
  /** True when the router's port may be open only while a viewer needs it. */
  onDemandAllowed: boolean;
  v6Allowed: boolean;
}

interface Arming extends Omit<Grant, 'deviceKey' | 'deviceId'> {
  deviceKey: Buffer | null;
  deviceId: string | null;
  /** When a heartbeat reply last allowed direct access. */
  confirmedAt: number | null;
  /** When a viewer last used direct access, or the backend last announced a viewer. 0 means never. */
  lastDemandAt: number;
  acmeDirectory: string;
  /** The backend's results of testing the port over IPv4 and IPv6. */
  backendStatus: string | null;
  backendStatus6: string | null;
  /** True while the agent quits. */
  stopped: boolean;
}

/** How long direct access stays allowed without another heartbeat reply that allows it. */
export const STALE_MS = 15 * 60_000;
/** How long the router's port stays open after the last request, when it is opened on demand. */
export const ON_DEMAND_IDLE_MS = 5 * 60_000;

const UNARMED = {
  deviceKey: null,
  deviceId: null,
  directId: null,
  acmeEnabled: false,
  onDemandAllowed: false,
  v6Allowed: false,
  confirmedAt: null,
  lastDemandAt: 0,
} satisfies Partial<Arming>;

export const arming: Arming = {
  ...UNARMED,
  acmeDirectory: config.acmeDirectory,
  backendStatus: null,
  backendStatus6: null,
  stopped: false,
};

/** Runs keychain requests one after the other, so that a late write does not restore a deleted key. */
const enqueue = createTaskQueue();

/** Returns whether the backend allows direct access now. */
export function armed(now = Date.now()): boolean {
  const { deviceKey, deviceId, confirmedAt, stopped } = arming;
  return (
    !stopped &&
    deviceKey !== null &&
    deviceId !== null &&
    confirmedAt !== null &&
    now - confirmedAt <= STALE_MS
  );
}

/** Returns what tickets are checked against. Both values are null while the backend does not allow direct access. */
export function getDirectCredentials(): DirectCredentials {
  return armed()
    ? { deviceKey: arming.deviceKey, deviceId: arming.deviceId }
    : { deviceKey: null, deviceId: null };
}

/** Called for every request with a valid ticket, and while its response is sent. */
export function noteDirectActivity(): void {
  arming.lastDemandAt = Date.now();
}

/** Returns whether a viewer has used direct access within the last minutes. */
export function demandActive(now = Date.now()): boolean {
  return now - arming.lastDemandAt < ON_DEMAND_IDLE_MS;
}

/** Applies the `direct` block of a heartbeat reply. Returns whether anything has changed except the time. */
export function applyArming(block: JsonRecord): boolean {
  takeVerdicts(block);
  const grant = readGrant(block);
  if (grant === null) return withdraw();
  const before = { ...arming };
  const wasArmed = armed();
  Object.assign(arming, grant);
  arming.confirmedAt = Date.now();
  const { directoryUrl } = asRecord(block.acme);
  if (typeof directoryUrl === 'string' && directoryUrl.startsWith('https://'))
    arming.acmeDirectory = directoryUrl;

  const sameKey = before.deviceKey?.equals(grant.deviceKey) === true && before.deviceId === grant.deviceId;
  if (!sameKey)
    void keepKeyCopy(JSON.stringify({ k: grant.deviceKey.toString('base64url'), d: grant.deviceId }));
  return (
    !sameKey ||
    !wasArmed ||
    before.directId !== grant.directId ||
    before.acmeEnabled !== grant.acmeEnabled ||
    before.onDemandAllowed !== grant.onDemandAllowed ||
    before.v6Allowed !== grant.v6Allowed
  );
}

/** Stores the key in the keychain, or deletes it there. The agent never reads it: the next heartbeat brings it again. */
export function keepKeyCopy(value: string | null): Promise<void> {
  return enqueue(() => storeDirectKey(value));
}

function takeVerdicts({ status, status6 }: JsonRecord): void {
  const { backendStatus, backendStatus6 } = arming;
  arming.backendStatus = typeof status === 'string' ? status : null;
  arming.backendStatus6 = typeof status6 === 'string' ? status6 : null;
  if (arming.backendStatus !== backendStatus || arming.backendStatus6 !== backendStatus6) changed();
}

/** Deletes the key. Returns whether there was one. */
function withdraw(): boolean {
  const held = arming.deviceKey !== null;
  Object.assign(arming, UNARMED);
  if (held) void keepKeyCopy(null);
  return held;
}

function readGrant(block: JsonRecord): Grant | null {
  const deviceKey = decodeDeviceKey(block.deviceKey);
  const deviceId = textOrNull(block.deviceId);
  if (deviceKey === null && block.deviceKey !== undefined && block.deviceKey !== null)
    console.warn('[direct] heartbeat carried a deviceKey that is not 32 bytes of base64url — ignoring it');
  if (block.armed !== true || deviceKey === null || deviceId === null) return null;
  registerSecret(deviceKey.toString('base64url'));
  const directId =
    typeof block.directId === 'string' && /^[\da-f]{32}$/.test(block.directId) ? block.directId : null;
  return {
    deviceKey,
    deviceId,
    directId,
    acmeEnabled: asRecord(block.acme).enabled === true && directId !== null,
    onDemandAllowed: block.onDemand === true,
    v6Allowed: typeof block.status6 === 'string',
  };
}
