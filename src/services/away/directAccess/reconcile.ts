/**
 * Makes the listener and the router agree with what the backend and the user allow. All of it runs in one chain of
 * steps, and every step looks at the present state: what has changed while the router was thinking is put right by the next.
 */
import { getDirectMode, getDirectPort } from '../../core/userConfig.js';
import type { ClockTimer } from '../../util/clockTimer.js';
import { setClockTimer } from '../../util/clockTimer.js';
import type { DirectListener } from '../directServer.js';
import { armed, arming, demandActive, ON_DEMAND_IDLE_MS, STALE_MS } from './arming.js';
import { changed } from './changes.js';
import { closeListener, ensureListener, listening, noteNoListener } from './listener.js';
import { learned, mapNow, mapping } from './mapping.js';
import { lastAnswer, openPinhole, pinhole, prolongPinhole } from './pinhole.js';
import { startRenewals, stopRenewals } from './renewal.js';

/** After a request that every protocol refused. */
const ASK_AGAIN_MS = 30 * 60_000;
const IDLE_SLACK_MS = 50;
/** So that a step which leaves something due does not run without a pause. */
const MIN_WAIT_MS = 1000;

let tail: Promise<void> = Promise.resolve();
let nextDuty: ClockTimer | null = null;

/** Everything that time alone makes necessary. */
const DUTIES: { dueAt(): number | null; act(): Promise<void> }[] = [
  { dueAt: confirmationEndsAt, act: standDown },
  { dueAt: () => listening.retryAt, act: reconcile },
  { dueAt: idleAt, act: reconcile },
  { dueAt: () => mapping.renewAt, act: renewMapping },
  { dueAt: () => mapping.failed && mapping.failed.at + ASK_AGAIN_MS, act: askForMappingAgain },
  { dueAt: () => pinhole.renewAt, act: renewPinholeNow },
];

/** Runs a step after all that are waiting. The promise settles with it and never rejects. */
export function enqueue(step: () => Promise<void>): Promise<void> {
  tail = tail
    .then(step)
    .catch((error: unknown) => console.error('[direct] reconcile failed', error))
    .then(waitForNextDuty);
  return tail;
}

/** Settles when the steps that are waiting now have run. */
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
    await closePort(); // it would lead to whichever program has the port instead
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

/** Takes back what a run that crashed has left open in the router. */
export async function removeLeftovers(): Promise<void> {
  await mapping.removeLeftover();
  await pinhole.removeLeftover();
}

/** Closes everything, for good. */
export async function closeAll(): Promise<void> {
  await closePort();
  await closeListener();
}

async function openPort(port: number): Promise<void> {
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
    if (listening.listener !== listener) return; // it has been replaced already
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

async function standDown(): Promise<void> {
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
  // The way that worked may be gone: the router has been replaced, or somebody has changed its settings.
  if (mapping.held === null && mayStayOpen()) await mapNow(held.internalPort);
  changed();
}

async function askForMappingAgain(): Promise<void> {
  mapping.failed = null; // somebody may have turned UPnP on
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

function waitForNextDuty(): void {
  nextDuty?.cancel();
  const due = Math.min(...DUTIES.map(({ dueAt }) => dueAt() ?? Infinity));
  if (due === Infinity || arming.stopped) return;
  nextDuty = setClockTimer(Math.max(due, Date.now() + MIN_WAIT_MS), () => void enqueue(doWhatIsDue));
}

async function doWhatIsDue(): Promise<void> {
  for (const { dueAt, act } of DUTIES) if ((dueAt() ?? Infinity) <= Date.now()) await act();
}
