/** Holds what the backend last said about direct access: whether viewers may come, and the key of their tickets. */
import { config } from '../../../config.js';
import { storeDirectKey } from '../../../session/auth.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { registerSecret } from '../../util/redact.js';
import { createTaskQueue } from '../../util/taskQueue.js';
import type { DirectCredentials } from '../../viewers/callerGate.js';
import { decodeDeviceKey } from '../../viewers/directTickets.js';
import { changed } from './changes.js';

interface Grant {
  deviceKey: Buffer;
  deviceId: string;
  /** Names this recorder's certificate. */
  directId: string | null;
  acmeEnabled: boolean;
  /** The router's port is to be open only while somebody watches. */
  onDemandAllowed: boolean;
  v6Allowed: boolean;
}

interface Arming extends Omit<Grant, 'deviceKey' | 'deviceId'> {
  deviceKey: Buffer | null;
  deviceId: string | null;
  /** When a heartbeat last brought the grant. */
  confirmedAt: number | null;
  /** When a viewer last came with a valid ticket, or the backend announced one; 0 for never. */
  lastDemandAt: number;
  acmeDirectory: string;
  /** The backend's verdicts on how this recorder can be reached. */
  backendStatus: string | null;
  backendStatus6: string | null;
  /** The agent is quitting. */
  stopped: boolean;
}

/** How long one confirmation lasts. */
export const STALE_MS = 15 * 60_000;
/** How long after the last demand the router's port stays open when it is open on demand. */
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

/** The keychain has no order of its own: a late write would bring a deleted key back. */
const enqueue = createTaskQueue();

/** Every right to come in follows from this, so that a lapse closes all ways at the same moment. */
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

/** What tickets are checked against; both null while direct access is not armed, whatever mode the user has chosen. */
export function getDirectCredentials(): DirectCredentials {
  return armed()
    ? { deviceKey: arming.deviceKey, deviceId: arming.deviceId }
    : { deviceKey: null, deviceId: null };
}

/** Called for every request with a valid ticket. */
export function noteDirectActivity(): void {
  arming.lastDemandAt = Date.now();
}

/** True while somebody watches from away, or did so a moment ago. */
export function demandActive(now = Date.now()): boolean {
  return now - arming.lastDemandAt < ON_DEMAND_IDLE_MS;
}

/** Takes over what a heartbeat's reply says. Returns true when more has changed than the time of the confirmation. */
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

/** Forgets the key at once. Returns whether there was anything to forget. */
export function forgetGrant(): boolean {
  const held = arming.deviceKey !== null;
  Object.assign(arming, UNARMED);
  return held;
}

/** Without a value the copy in the keychain is deleted. Nothing reads it: after a restart the next heartbeat arms. */
export function keepKeyCopy(value: string | null): Promise<void> {
  return enqueue(() => storeDirectKey(value));
}

function takeVerdicts({ status, status6 }: JsonRecord): void {
  const { backendStatus, backendStatus6 } = arming;
  arming.backendStatus = typeof status === 'string' ? status : null;
  arming.backendStatus6 = typeof status6 === 'string' ? status6 : null;
  if (arming.backendStatus !== backendStatus || arming.backendStatus6 !== backendStatus6) changed();
}

function withdraw(): boolean {
  const held = forgetGrant();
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
