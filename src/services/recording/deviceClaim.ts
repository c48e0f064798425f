/**
 * Knows which tuner devices this agent may record from when several agents of a household see the same ones.
 * The backend decides. A device is allowed until the backend denies it, so an unreachable backend prevents no
 * recording.
 */
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { settledWithin } from '../../util/settledWithin.js';
import { createStateFile } from '../../util/stateFile.js';
import { getAgentId } from '../core/userConfig.js';
import { getPrimaryDevice } from '../tuners/deviceClient.js';

/** The backend's lease on one tuner device. */
interface DeviceClaim {
  hdhomerunId: string;
  granted: boolean;
  /** "acquired", "tookOver" or "denied". Only `granted` is used for decisions. */
  outcome: string;
  ownerAgentId: string | null;
  ownerAgentLabel: string | null;
  ownerSince: string | null;
}

/**
 * The backend is asked every minute. If it was not asked for longer, the agent has just started, the computer was asleep or the
 * user was signed out.
 */
const VALID_MS = 65_000;
/** How much of a programme a silent backend may cost. */
const PATIENCE_MS = 3000;

let claims: DeviceClaim[] = [];
let standby = false;
/**
 * The standby line after the last reply about a device. It holds after a restart until the first heartbeat has ended, and while this
 * agent finds no device, such as on a laptop away from home: the backend then says nothing about the devices at home.
 */
const lastStandbyLabel = createStateFile<string | null>({
  path: () => join(appHome(), '.trevik', 'standby.json'),
  parse: (content) => textOrNull(asRecord(content).label),
  toText: (label) => JSON.stringify({ label }),
  onWriteError: (error) => console.warn('[deviceClaim] could not store who records', error),
});
/** When the last finished heartbeat was sent, even if the backend did not answer it. */
let askedAtMs = 0;
/** When the last heartbeat was sent that was answered with a device for this agent. */
let grantedAtMs = 0;
let askBackend = async (): Promise<void> => {};
let answer: Promise<void> | null = null;

/** Sets the function that asks the backend for the claims. It resolves when they have been applied. */
export function setClaimReader(ask: typeof askBackend): void {
  askBackend = ask;
}

/**
 * Stores the claims from a heartbeat reply and returns true when they changed. A reply without claims changes nothing. `sentAtMs`
 * is when the heartbeat was sent, perhaps before a sleep.
 */
export function applyClaimResponse(
  deviceClaims: unknown,
  standbyFlag: unknown,
  sentAtMs = Date.now(),
): boolean {
  askedAtMs = sentAtMs;
  if (!Array.isArray(deviceClaims)) return false;
  const before = summary();
  const byDevice = new Map<string, DeviceClaim>();
  for (const claim of deviceClaims.map(parseClaim))
    if (claim.hdhomerunId !== '') byDevice.set(claim.hdhomerunId, claim);
  claims = [...byDevice.values()];
  if (ownedDeviceIds().length > 0) grantedAtMs = sentAtMs;
  standby = standbyFlag === true || (claims.length > 0 && !claims.some((claim) => claim.granted));
  if (claims.length > 0 && standbyLabel() !== lastStandbyLabel.load()) lastStandbyLabel.save(standbyLabel());
  if (summary() === before) return false;
  for (const claim of claims) logClaim(claim);
  return true;
}

/** Called when the backend has not answered a heartbeat. Recordings then do not wait for it, and the claims stay as they are. */
export function keepClaims(sentAtMs: number): void {
  askedAtMs = sentAtMs;
}

/**
 * Asks the backend for the claims unless it has just been asked. Another agent may have taken the device over while this one
 * was off or asleep. Call this before recording from the device.
 */
export async function refreshClaims(deviceId: string | undefined): Promise<void> {
  const isJudged =
    claims.some(({ hdhomerunId }) => hdhomerunId === deviceId) ||
    (claims.length === 0 && lastStandbyLabel.load() === null);
  if (isJudged && Math.abs(Date.now() - askedAtMs) < VALID_MS) return;
  answer ??= askBackend().finally(() => {
    answer = null;
  });
  await settledWithin(answer, PATIENCE_MS);
}

export function mayRecordFrom(
  deviceId: string | null | undefined,
): { allowed: true } | { allowed: false; reason: string } {
  const claim = claims.find((claim) => claim.hdhomerunId === deviceId);
  if (claim === undefined || claim.granted) return { allowed: true };
  return {
    allowed: false,
    reason: `another agent (${ownerOf(claim) ?? 'unknown'}) is the recorder for ${claim.hdhomerunId}`,
  };
}

/** Returns the status line for an agent on standby, else null. */
export function standbyLabel(): string | null {
  if (!standby) {
    const isUnjudged = claims.length === 0 && (askedAtMs === 0 || getPrimaryDevice() === null);
    return isUnjudged ? lastStandbyLabel.load() : null;
  }
  const denied = claims.find((claim) => !claim.granted);
  return `Standby — ${(denied && ownerOf(denied)) ?? 'another agent'} is the recorder`;
}

/** Returns when the backend was last asked and let this agent record from a device; 0 if it never did. */
export function lastGrantedMs(): number {
  return grantedAtMs;
}

/** Returns the devices from which this agent records. */
export function ownedDeviceIds(): string[] {
  return claims.filter((claim) => claim.granted).map((claim) => claim.hdhomerunId);
}

/** Lets another agent of the household record from this agent's devices. Before its next recording, this one asks again. */
export async function releaseDevices(): Promise<void> {
  askedAtMs = 0;
  // The request must not contain any other field of a heartbeat; the backend would renew the claims.
  const release = { agentId: getAgentId(), releasing: true, deviceIds: ownedDeviceIds() };
  await getApiClient().post('/system/heartbeat', release);
}

function parseClaim(content: unknown): DeviceClaim {
  const row = asRecord(content);
  return {
    hdhomerunId: textOrNull(row.hdhomerunId) ?? '',
    granted: row.granted === true,
    outcome: textOrNull(row.outcome) ?? 'denied',
    ownerAgentId: textOrNull(row.ownerAgentId),
    ownerAgentLabel: textOrNull(row.ownerAgentLabel),
    ownerSince: textOrNull(row.ownerSince),
  };
}

function ownerOf(claim: DeviceClaim): string | null {
  return claim.ownerAgentLabel ?? claim.ownerAgentId;
}

/** Returns a text that changes exactly when a device, a grant, an owner or the standby state changes. */
function summary(): string {
  const decisions = claims.map((claim) => [claim.hdhomerunId, claim.granted || claim.ownerAgentId]);
  return JSON.stringify([standby, decisions.map((decision) => JSON.stringify(decision)).sort()]);
}

function logClaim(claim: DeviceClaim): void {
  const id = claim.hdhomerunId;
  if (!claim.granted) {
    const owner = ownerOf(claim) ?? 'another agent';
    console.log(`[deviceClaim] STANDBY for ${id} — owned by ${owner} since ${claim.ownerSince ?? 'unknown'}`);
  } else if (claim.outcome === 'tookOver') {
    console.log(`[deviceClaim] took over ${id} — previous owner's lease had lapsed`);
  } else if (claim.outcome === 'acquired') {
    console.log(`[deviceClaim] now the recorder for ${id}`);
  }
}
