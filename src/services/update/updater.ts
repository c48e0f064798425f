/** Knows which release the backend offers, and below which version this agent has a known security problem. */
import { config, isPackaged } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { failureMessage } from '../../session/http.js';
import { asRecord, isRecord, textOrNull } from '../../util/records.js';
import { redact } from '../../util/redact.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { updateTray } from '../core/agentState.js';
import { notifySecurityUpdate } from '../notifications/raisers.js';
import type { ReleaseOffer, SecurityFields, UpdateState } from './updateAdvice.js';
import { ownReleaseUrls, readSecurityFields, securityUpdateRequired, webOrigin } from './updateAdvice.js';

const FIRST_CHECK_DELAY_MS = 60_000; // the start has more urgent requests
const CHECK_INTERVAL_MS = 6 * 3_600_000;

let latest: ReleaseOffer | null = null;
let lastCheckAt: number | null = null;
let lastError: string | null = null;
let security: SecurityFields = { minVersion: null, securityUpdate: false };
let onSecurityState: (required: boolean) => void = () => {};

const checks = createRepeatedTask(checkForUpdate, {
  everyMs: CHECK_INTERVAL_MS,
  firstAfterMs: FIRST_CHECK_DELAY_MS,
  failure: '[updater] check failed',
});

/** Polls the backend, for backends whose heartbeat does not contain the offer. */
export function startUpdateCheck(): void {
  if (isPackaged()) checks.start(); // the version of a development checkout cannot be compared with releases
}

export function stopUpdateCheck(): void {
  checks.stop();
}

/** Never rejects. After a failure the last offer stays. */
export async function checkForUpdate(): Promise<void> {
  try {
    const { data } = await getApiClient().get('/api/agent/info');
    applyRelease(asRecord(data).latestRelease);
  } catch (error) {
    lastError = redact(failureMessage(error));
  }
}

/** `release` is the reply's `latestRelease`, which backends may omit. */
export function applyReleaseFromHeartbeat(release: unknown): void {
  if (release !== undefined) applyRelease(release);
}

/** Notifies the user when this version has a known security problem. */
export function applySecurityFromHeartbeat(reply: unknown): void {
  const fields = readSecurityFields(reply);
  if (fields === null) return;
  const wasRequired = securityUpdateRequired(getUpdateState());
  security = fields;
  const required = securityUpdateRequired(getUpdateState());
  attempt('security notice', () => notifySecurityUpdate(required));
  if (required) {
    const floor = fields.minVersion ?? '(backend flag)';
    console.warn(`[updater] ${config.agentVersion} is below the security floor ${floor}`);
  }
  if (required !== wasRequired) updateTray();
  attempt('security listener', () => onSecurityState(required));
}

/** Sets the function that is called with each heartbeat that says whether a security update is required. */
export function onSecurityUpdateState(listener: (required: boolean) => void): void {
  onSecurityState = listener;
}

export function getUpdateState(): UpdateState {
  const origin = webOrigin(config.backendUrl);
  return {
    currentVersion: config.agentVersion,
    latest,
    lastCheckAt,
    lastError,
    ...security,
    securityPageUrl: origin === null ? null : `${origin}/download`,
  };
}

function applyRelease(release: unknown): void {
  const before = latest?.version;
  latest = parseOffer(release);
  lastCheckAt = Date.now();
  lastError = null;
  if (latest?.version !== before) updateTray();
}

/** Returns null for a release without a version or a page, since the user could not install it. */
function parseOffer(release: unknown): ReleaseOffer | null {
  if (!isRecord(release)) return null;
  const { version, pageUrl, downloadUrl, notes } = release;
  if (typeof version !== 'string' || typeof pageUrl !== 'string') return null;
  const offer = {
    ...release,
    version,
    pageUrl,
    downloadUrl: textOrNull(downloadUrl),
    notes: textOrNull(notes),
  };
  return ownReleaseUrls(offer, config.backendUrl);
}

function attempt(name: string, action: () => void): void {
  try {
    action();
  } catch (error) {
    console.error(`[updater] ${name} failed`, error);
  }
}
