/** Keeps the certificate of the public authority: obtains it, renews it in time, and has the listener present it. */
import type { KeyObject } from 'node:crypto';
import { createPrivateKey } from 'node:crypto';
import type { ClockTimer } from '../../util/clockTimer.js';
import { setClockTimer } from '../../util/clockTimer.js';
import { errorText } from '../../util/records.js';
import type { Dns01Hook } from '../acmeClient.js';
import { AcmeClient, renewalDueAt } from '../acmeClient.js';
import type { DirectCertPair } from '../directCert.js';
import {
  ariCertId,
  generateP256,
  keyToPem,
  loadAcmeCert,
  readStoreFile,
  storePair,
  writeStoreFile,
} from '../directCert.js';
import { armed, arming } from './arming.js';
import { changed } from './changes.js';
import { adoptCert, loadCertFor } from './listener.js';

export type AcmeState = 'off' | 'issuing' | 'issued' | 'failed';

const PROPAGATION_MS = 20_000;
const RETRY_INITIAL_MS = 3_600_000;
const RETRY_MAX_MS = 24 * 3_600_000;
const CHECK_MAX_MS = 6 * 3_600_000;
const ACCOUNT_KEY_FILE = 'acme-account.key.pem';

let state: AcmeState = 'off';
let hook: Dns01Hook | null = null;
let timer: ClockTimer | null = null;
let retryMs = RETRY_INITIAL_MS;
let running: Promise<void> | null = null;

/** Sets how TXT records are published. */
export function setDirectDns01Hook(publisher: Dns01Hook): void {
  hook = publisher;
}

export function getAcmeState(): AcmeState {
  return state;
}

export function startRenewals(): void {
  checkIn(0);
}

export function stopRenewals(): void {
  timer?.cancel();
  state = 'off';
}

/** Obtains or renews the certificate when it is time. Callers during a check share it. */
export function runAcmeCheck(): Promise<void> {
  running ??= check().finally(() => {
    running = null;
  });
  return running;
}

async function check(): Promise<void> {
  const { directId } = arming;
  if (!isWanted() || directId === null) return;
  if (hook === null) {
    console.warn('[direct] ACME enabled but no DNS-01 hook is wired');
    return;
  }
  let nextMs: number;
  try {
    const { pair, checkInMs } = await certify(directId, hook);
    if (!isWantedFor(directId)) return startOver();
    adoptCert(pair);
    state = 'issued';
    nextMs = checkInMs;
  } catch (error) {
    if (!isWantedFor(directId)) return startOver();
    state = 'failed';
    console.error(`[direct] ACME failed: ${errorText(error)}`);
    nextMs = retryMs;
    retryMs = Math.min(retryMs * 2, RETRY_MAX_MS);
  }
  checkIn(nextMs);
  changed();
}

/** Returns the certificate for this name, a new one when it is time, and when to look again. */
async function certify(
  directId: string,
  publisher: Dns01Hook,
): Promise<{ pair: DirectCertPair; checkInMs: number }> {
  const client = new AcmeClient({
    directoryUrl: arming.acmeDirectory,
    accountKey: loadAccountKey(),
    propagationDelayMs: PROPAGATION_MS,
  });
  const held = loadCertFor(directId);
  if (held) {
    const window = await client.renewalInfo(held.certPem).catch((error: unknown) => {
      console.warn(`[direct] ARI unavailable: ${errorText(error)}`);
      return null;
    });
    const dueInMs = renewalDueAt(held.certPem, window) - Date.now();
    const askInMs = (window?.retryAfterSec ?? Infinity) * 1000;
    if (dueInMs > 0) return { pair: held, checkInMs: Math.min(dueInMs, askInMs) };
    if (!isWantedFor(directId)) throw new Error('no longer wanted');
  }
  state = 'issuing';
  changed();
  const key = generateP256();
  const chain = await client.issue(directId, key, publisher, held && ariCertId(held.certPem));
  storePair('acme', keyToPem(key), chain);
  retryMs = RETRY_INITIAL_MS;
  const pair = loadAcmeCert();
  if (pair === null) throw new Error('issued certificate did not reload');
  return { pair, checkInMs: renewalDueAt(pair.certPem, null) - Date.now() };
}

/** The backend has changed its mind during a check: what the check has found is for another name, or for nobody. */
function startOver(): void {
  if (isWanted()) checkIn(0);
}

function isWanted(): boolean {
  return armed() && arming.acmeEnabled;
}

function isWantedFor(directId: string): boolean {
  return isWanted() && arming.directId === directId;
}

function checkIn(delayMs: number): void {
  timer?.cancel();
  const wait = Math.min(Math.max(delayMs, 0), CHECK_MAX_MS);
  timer = setClockTimer(Date.now() + wait, () => void runAcmeCheck());
}

/** The authority knows this recorder's account by the key, so it stays the same for good. */
function loadAccountKey(): KeyObject {
  const stored = readStoreFile(ACCOUNT_KEY_FILE);
  if (stored) return createPrivateKey(stored);
  const key = generateP256();
  writeStoreFile(ACCOUNT_KEY_FILE, keyToPem(key));
  return key;
}
