/**
 * Direct access: players away from home connect directly to this agent, with tickets from the backend. The listener runs
 * and the router's port is open only while the backend and the user allow it.
 */
import { config } from '../../config.js';
import { onAccountChange } from '../../session/auth.js';
import { asRecord } from '../../util/records.js';
import type { DirectMode } from '../core/userConfig.js';
import { getDirectMode, isValidDirectPort, setDirectMode, setDirectPort } from '../core/userConfig.js';
import { setDirectCredentials } from '../viewers/callerGate.js';
import type { Dns01Hook } from './acmeClient.js';
import { applyArming, arming, getDirectCredentials, keepKeyCopy } from './directAccess/arming.js';
import { stopRenewals } from './directAccess/certRenewal.js';
import { changed } from './directAccess/changes.js';
import { listening } from './directAccess/listener.js';
import {
  closeAll,
  enqueue,
  hasMoved,
  reconcile,
  removeLeftovers,
  renewPorts,
  settled,
} from './directAccess/reconcile.js';

export { getDirectCredentials } from './directAccess/arming.js';
export { setDirectDns01Hook } from './directAccess/certRenewal.js';
export { setDirectChangeListener } from './directAccess/changes.js';
export type { DirectHeartbeatBlock, DirectTrayState } from './directAccess/facts.js';
export { getDirectHeartbeatBlock, getDirectTrayState } from './directAccess/facts.js';
export type { DirectOpenResult } from './directAccess/onDemand.js';
export { openDirectOnDemand } from './directAccess/onDemand.js';

interface TxtRecord {
  name: string;
  value: string;
}

const ACME_CHALLENGE_ROUTE = '/api/agent/direct/acme-challenge';
/** A longer time between two replies means that at least one heartbeat got none. */
const LOST_BEAT_MS = 1.5 * config.heartbeatIntervalMs;

setDirectCredentials(getDirectCredentials);
onAccountChange(() => void forgetDirectKey());

/** Prepares direct access. The first heartbeat that allows it opens the port. */
export async function startDirectAccess(): Promise<void> {
  arming.stopped = false;
  void enqueue(removeLeftovers); // must run before a new port is opened
  await enqueue(reconcile);
}

/** Stops accepting tickets at once. Resolves when the router's port is closed. */
export async function stopDirectAccess(): Promise<void> {
  arming.stopped = true;
  stopRenewals();
  await enqueue(closeAll);
}

/**
 * Applies the `direct` member of a heartbeat reply. If it is missing, nothing changes. Tickets are accepted or refused at
 * once. The promise resolves when the listener and the router are up to date.
 */
export function applyDirectFromHeartbeat(raw: unknown): Promise<void> {
  if (raw === undefined) return settled();
  const { backendStatus, backendStatus6, confirmedAt } = arming;
  const hasChanged = applyArming(asRecord(raw));
  if (hasChanged) changed(); // peer-to-peer access does not wait for the router
  const lacksListener = arming.deviceKey !== null && getDirectMode() !== 'off' && listening.listener === null;
  if (hasChanged || lacksListener || hasMoved()) void enqueue(reconcile);
  const isCutOff =
    (backendStatus === 'on' && arming.backendStatus !== 'on') ||
    (backendStatus6 === 'on' && arming.backendStatus6 !== 'on');
  const wasOffline = confirmedAt !== null && Date.now() - confirmedAt > LOST_BEAT_MS;
  if (isCutOff || wasOffline) void enqueue(renewPorts); // the router may have restarted
  return settled();
}

/** Called when the tunnel is connected again: the router may have restarted, and then no longer knows the open ports. */
export function renewDirectPorts(): Promise<void> {
  return enqueue(renewPorts);
}

/** Deletes the key for tickets. Call it when the user signs out or another account signs in. */
export async function forgetDirectKey(): Promise<void> {
  applyArming({}); // like a reply that no longer allows direct access
  changed();
  await Promise.all([keepKeyCopy(null), enqueue(reconcile)]);
}

/** Resolves when the listener and the router are up to date. */
export function setDirectModeFromTray(mode: DirectMode): Promise<void> {
  setDirectMode(mode);
  console.log(`[direct] mode → ${mode}`);
  return enqueue(reconcile);
}

/** Resolves when the listener and the router are up to date. Rejects when the port cannot be used. */
export async function setDirectPortFromTray(port: number): Promise<void> {
  if (!isValidDirectPort(port)) throw new Error(`Port ${port} cannot be used`);
  setDirectPort(port);
  console.log(`[direct] port → ${port}`);
  await enqueue(reconcile);
}

/** Returns a hook that asks the backend to publish the DNS records for the certificate authority. */
export function backendDns01Hook(
  post: (route: string, record: TxtRecord) => Promise<unknown>,
  del: (route: string, record: TxtRecord) => Promise<unknown>,
): Dns01Hook {
  return {
    setTxt: async (name, value) => void (await post(ACME_CHALLENGE_ROUTE, { name, value })),
    clearTxt: async (name, value) => void (await del(ACME_CHALLENGE_ROUTE, { name, value })),
  };
}
