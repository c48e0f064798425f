/** Requests a certificate from a public certificate authority and renews it in time. */
import type { KeyObject } from 'node:crypto';
import { createPrivateKey } from 'node:crypto';
import type { ClockTimer } from '../../../util/clockTimer.js';
import { setClockTimer } from '../../../util/clockTimer.js';
import { errorText } from '../../../util/records.js';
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

let isOn = false;
let state: AcmeState = 'off';
let hook: Dns01Hook | null = null;
let timer: ClockTimer | null = null;
let retryMs = RETRY_INITIAL_MS;
let running: Promise<void> | null = null;

/** Sets the functions that publish and remove DNS records. */
export function setDirectDns01Hook(publisher: Dns01Hook): void {
  hook = publisher;
}

export function getAcmeState(): AcmeState {
  return state;
}

export function startRenewals(): void {
  isOn = true;
  checkIn(0);
}

export function stopRenewals(): void {
  isOn = false;
  timer?.cancel();
  state = 'off';
}

/** Requests or renews the certificate if necessary. A call during a check returns the same promise. */
function runAcmeCheck(): Promise<void> {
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

/** Returns a valid certificate for this id and the time until the next check. */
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

/** Checks again at once if a certificate is still needed. Call it when the agent's id has changed during a check. */
function startOver(): void {
  if (isWanted()) checkIn(0);
}

function isWanted(): boolean {
  return isOn && armed() && arming.acmeEnabled;
}

function isWantedFor(directId: string): boolean {
  return isWanted() && arming.directId === directId;
}

function checkIn(delayMs: number): void {
  timer?.cancel();
  const wait = Math.min(Math.max(delayMs, 0), CHECK_MAX_MS);
  const run = () => void runAcmeCheck();
  timer = setClockTimer(Date.now() + wait, run, run);
}

/** Returns the key of the account at the certificate authority. It never changes. */
function loadAccountKey(): KeyObject {
  const stored = readStoreFile(ACCOUNT_KEY_FILE);
  if (stored) return createPrivateKey(stored);
  const key = generateP256();
  writeStoreFile(ACCOUNT_KEY_FILE, keyToPem(key));
  return key;
}
