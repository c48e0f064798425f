/**
 * Opens and closes the listener and the router's port, as the backend and the user allow. The work is done in steps that
 * run one after the other. Every step reads the current state, so a change during one step is applied by the next.
 */
import type { ClockTimer } from '../../../util/clockTimer.js';
import { setClockTimer } from '../../../util/clockTimer.js';
import { isLocalAddress } from '../../../util/ipAddress.js';
import { getLocalAddresses } from '../../core/localAddresses.js';
import { getDirectMode, getDirectPort } from '../../core/userConfig.js';
import type { DirectListener } from '../directServer.js';
import { armed, arming, demandActive, ON_DEMAND_IDLE_MS, STALE_MS } from './arming.js';
import { startRenewals, stopRenewals } from './certRenewal.js';
import { changed } from './changes.js';
import { knownGlobalIpv6 } from './globalIpv6.js';
import { closeListener, ensureListener, listening, noteNoListener } from './listener.js';
import { learned, mapNow, mapping, resolveGateway } from './mapping.js';
import { lastAnswer, openPinhole, pinhole, prolongPinhole } from './pinhole.js';

/** After a failure, how long to wait before asking the router again. */
const ASK_AGAIN_MS = 30 * 60_000;
const IDLE_SLACK_MS = 50;
/** The minimum pause before a timed step, in case the previous one has failed. */
const MIN_WAIT_MS = 1000;

let tail: Promise<void> = Promise.resolve();
let timer: ClockTimer | null = null;

/** The steps that run at a certain time, in their order. */
const TIMED_STEPS: { dueAt(): number | null; act(): Promise<void> }[] = [
  { dueAt: confirmationEndsAt, act: closeUnconfirmed },
  { dueAt: () => listening.retryAt, act: reconcile },
  { dueAt: idleAt, act: reconcile },
  { dueAt: () => mapping.renewAt, act: renewMapping },
  { dueAt: () => mapping.failed && mapping.failed.at + ASK_AGAIN_MS, act: () => askAgain(mapping) },
  { dueAt: () => pinhole.failed && pinhole.failed.at + ASK_AGAIN_MS, act: () => askAgain(pinhole) },
  { dueAt: () => pinhole.renewAt, act: renewPinholeNow },
  { dueAt: () => mapping.closeAgainAt, act: () => mapping.drop() },
  { dueAt: () => pinhole.closeAgainAt, act: () => pinhole.drop() },
];

/** Runs a step after all earlier ones. Resolves when the step has ended, even if it failed. */
export function enqueue(step: () => Promise<void>): Promise<void> {
  tail = tail
    .then(step)
    .catch((error: unknown) => console.error('[direct] reconcile failed', error))
    .then(scheduleTimedSteps);
  return tail;
}

/** Resolves when all current steps have ended. */
export function settled(): Promise<void> {
  return tail;
}

export async function reconcile(): Promise<void> {
  const [mode, port] = [getDirectMode(), getDirectPort()];
  if (!armed() || mode === 'off') {
    await closePort();
    await closeListener();
    listening.error = null;
    listening.retryAt = null;
    stopRenewals();
    return changed();
  }
  await ensureListener(port, { onDied, publicAddress: () => learned.externalIp });
  if (listening.listener === null) {
    await closePort(); // otherwise the router forwards to another program
    return changed();
  }
  if (mode === 'manual') {
    await closePort();
    learned.error = null;
    learned.externalIp = null;
    lastAnswer.error = null;
    mapping.failed = null;
    pinhole.failed = null;
  } else if (arming.onDemandAllowed && !demandActive()) {
    if (mapping.held)
      console.log(
        `[direct] on-demand: closing the router port (no direct request for ${ON_DEMAND_IDLE_MS / 60_000} min)`,
      );
    await closePort();
  } else await openPort(port);
  if (arming.acmeEnabled) startRenewals();
  else stopRenewals();
  changed();
}

/** Closes the ports that a crashed agent has left open on the router. */
export async function removeLeftovers(): Promise<void> {
  await mapping.removeLeftover();
  await pinhole.removeLeftover();
}

export async function closeAll(): Promise<void> {
  await closePort();
  await closeListener();
}

/**
 * Asks the router for the ports again now, also after a failure. A router that has restarted does not know them any more,
 * and while it started, it could not open them.
 */
export async function renewPorts(): Promise<void> {
  mapping.failed = null;
  pinhole.failed = null;
  if (mapping.held) await renewMapping();
  // The provider may have assigned another public address. A private one still means that there is a second router.
  else if (!isLocalAddress(learned.externalIp)) learned.externalIp = null;
  if (pinhole.held) await renewPinholeNow();
  await reconcile();
}

/** Returns whether the router's port leads to an address that this computer no longer uses. */
export function hasMoved(): boolean {
  return mappingHasMoved() || pinholeHasMoved();
}

function mappingHasMoved(): boolean {
  const address = mapping.held?.lanIp ?? '';
  return address !== '' && !getLocalAddresses().includes(address);
}

function pinholeHasMoved(): boolean {
  const address = knownGlobalIpv6();
  return pinhole.held !== null && address !== null && address !== pinhole.held.address;
}

async function openPort(port: number): Promise<void> {
  // Without a network, this computer may soon get its former address again.
  if (mappingHasMoved() && (await resolveGateway())) await mapping.drop();
  if (pinholeHasMoved()) await pinhole.drop();
  if (mapping.held?.internalPort !== port && !mapping.failedSince(port, ASK_AGAIN_MS)) {
    await mapping.drop();
    await mapNow(port);
  }
  if (!arming.v6Allowed) await pinhole.drop();
  else if (pinhole.held?.port !== port && !pinhole.failedSince(port, ASK_AGAIN_MS)) await openPinhole(port);
}

async function closePort(): Promise<void> {
  await Promise.all([mapping.drop(), pinhole.drop()]);
}

function onDied(listener: DirectListener, error: Error): void {
  void enqueue(async () => {
    if (listening.listener !== listener) return; // it was replaced in the meantime
    const { port } = listener;
    await closeListener();
    noteNoListener(`port ${port} stopped (${error.message})`);
    await closePort();
    changed();
  });
}

function confirmationEndsAt(): number | null {
  return listening.listener || mapping.held ? (arming.confirmedAt ?? 0) + STALE_MS + 1 : null;
}

async function closeUnconfirmed(): Promise<void> {
  console.warn(
    `[direct] no heartbeat has confirmed the direct rung for ${STALE_MS / 60_000} min — removing the router mapping and closing the listener until one does`,
  );
  await reconcile();
}

function idleAt(): number | null {
  const isOpen = mapping.held !== null || pinhole.held !== null;
  return isOpen && arming.onDemandAllowed ? arming.lastDemandAt + ON_DEMAND_IDLE_MS + IDLE_SLACK_MS : null;
}

async function renewMapping(): Promise<void> {
  const { held } = mapping;
  if (held === null || !mayStayOpen()) return reconcile();
  await mapNow(held.internalPort, held);
  // Try the other protocols. The router may have been replaced, or its settings changed.
  if (mapping.held === null && mayStayOpen()) await mapNow(held.internalPort);
  changed();
}

/** Asks the router again after a failure. The user may have enabled UPnP, or IPv6 may have come up in the meantime. */
async function askAgain(grant: typeof mapping | typeof pinhole): Promise<void> {
  grant.failed = null;
  await reconcile();
}

async function renewPinholeNow(): Promise<void> {
  const { held } = pinhole;
  if (held === null || !mayStayOpen()) return reconcile();
  await prolongPinhole(held);
  changed();
}

function mayStayOpen(): boolean {
  const isWanted = !arming.onDemandAllowed || demandActive();
  return armed() && getDirectMode() === 'auto' && listening.listener !== null && isWanted;
}

function scheduleTimedSteps(): void {
  timer?.cancel();
  const due = Math.min(...TIMED_STEPS.map(({ dueAt }) => dueAt() ?? Infinity));
  if (due === Infinity || arming.stopped) return;
  timer = setClockTimer(
    Math.max(due, Date.now() + MIN_WAIT_MS),
    () => void enqueue(runDueSteps),
    () => void enqueue(renewPorts), // the router would have closed them before the time that was computed
  );
}

async function runDueSteps(): Promise<void> {
  for (const { dueAt, act } of TIMED_STEPS) if ((dueAt() ?? Infinity) <= Date.now()) await act();
}
