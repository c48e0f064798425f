/**
 * Direct access: players away from home come straight to this recorder, with tickets that the backend has issued. The
 * router's port is open only while the backend vouches for this recorder and the user wants it.
 */
import { onAccountChange } from '../../session/auth.js';
import type { DirectMode } from '../core/userConfig.js';
import { getDirectMode, isValidDirectPort, setDirectMode, setDirectPort } from '../core/userConfig.js';
import { asRecord } from '../util/records.js';
import { setDirectCredentials } from '../viewers/callerGate.js';
import type { Dns01Hook } from './acmeClient.js';
import {
  applyArming,
  arming,
  forgetGrant,
  getDirectCredentials,
  keepKeyCopy,
} from './directAccess/arming.js';
import { changed } from './directAccess/changes.js';
import { listening } from './directAccess/listener.js';
import { closeAll, enqueue, reconcile, removeLeftovers, settled } from './directAccess/reconcile.js';
import { stopRenewals } from './directAccess/renewal.js';

export { getDirectCredentials } from './directAccess/arming.js';
export { setDirectChangeListener } from './directAccess/changes.js';
export type { DirectHeartbeatBlock, DirectTrayState } from './directAccess/facts.js';
export { getDirectHeartbeatBlock, getDirectTrayState } from './directAccess/facts.js';
export type { DirectOpenResult } from './directAccess/onDemand.js';
export { openDirectOnDemand } from './directAccess/onDemand.js';
export { setDirectDns01Hook } from './directAccess/renewal.js';

interface TxtRecord {
  name: string;
  value: string;
}

const ACME_CHALLENGE_ROUTE = '/api/agent/direct/acme-challenge';

setDirectCredentials(getDirectCredentials);
onAccountChange(() => void forgetDirectKey());

/** Opens nothing yet: the first heartbeat decides. */
export async function startDirectAccess(): Promise<void> {
  arming.stopped = false;
  void enqueue(removeLeftovers); // first, or it could remove a forward that has just been made
  await enqueue(reconcile);
}

/** Refuses every ticket from now on. Settles when the router's port is closed. */
export async function stopDirectAccess(): Promise<void> {
  arming.stopped = true;
  stopRenewals();
  await enqueue(closeAll);
}

/**
 * Takes the `direct` member of a heartbeat's reply. Where it is missing nothing changes and nothing is confirmed. Rights
 * change at once; the promise settles when the listener and the router have followed.
 */
export function applyDirectFromHeartbeat(raw: unknown): Promise<void> {
  if (raw === undefined) return settled();
  const hasChanged = applyArming(asRecord(raw));
  const lacksListener = arming.deviceKey !== null && getDirectMode() !== 'off' && listening.listener === null;
  return hasChanged || lacksListener ? enqueue(reconcile) : settled();
}

/** At a sign-out: the next account must not inherit the key. */
export async function forgetDirectKey(): Promise<void> {
  forgetGrant();
  changed();
  await Promise.all([keepKeyCopy(null), enqueue(reconcile)]);
}

/** Settles when the mode is in force. */
export function setDirectModeFromTray(mode: DirectMode): Promise<void> {
  setDirectMode(mode);
  console.log(`[direct] mode → ${mode}`);
  return enqueue(reconcile);
}

/** Rejects for a port that cannot be used; else settles when the listener has moved to it. */
export async function setDirectPortFromTray(port: number): Promise<void> {
  if (!isValidDirectPort(port)) throw new Error(`Port ${port} cannot be used`);
  setDirectPort(port);
  console.log(`[direct] port → ${port}`);
  await enqueue(reconcile);
}

/** Has the backend publish the TXT records that prove this recorder's name. */
export function backendDns01Hook(
  post: (route: string, record: TxtRecord) => Promise<unknown>,
  del: (route: string, record: TxtRecord) => Promise<unknown>,
): Dns01Hook {
  return {
    setTxt: async (name, value) => void (await post(ACME_CHALLENGE_ROUTE, { name, value })),
    clearTxt: async (name, value) => void (await del(ACME_CHALLENGE_ROUTE, { name, value })),
  };
}
