/** Decides whether an update is offered, and whether now is a good moment to install it. */
import { config } from '../../config.js';
import { isRecord, textOrNull } from '../../util/records.js';
import { renderReleaseNotes } from './releaseNotes.js';

export interface UpdateAdvice {
  updateAvailable: boolean;
  /** True when this version has a known security problem. */
  security: boolean;
  /** The offered version, or the lowest secure one when only that is known. */
  latestVersion: string | null;
  pageUrl: string | null;
  /** The notes as published, and their two parts as plain text. */
  notes: string | null;
  notesSummary: string | null;
  notesProvenance: string | null;
  safeNow: boolean;
  /** When the last running recording ends, in ms. */
  safeAfterMs: number | null;
  /** The reason against installing now. */
  busyReason: string | null;
  /** Empty when no update is offered. */
  headline: string;
}

/** What an install would interrupt. */
export interface HouseholdActivity {
  activeRecordings: { title: string; endsAtMs: number }[];
  viewerCount: number;
}

export interface AutoDownloadInput {
  state: UpdateState;
  safeNow: boolean;
  canDownloadInApp: boolean;
  downloadPhase: string;
  /** The version whose download this run has already started by itself. */
  alreadyStartedFor: string | null;
}

export interface SecurityFields {
  minVersion: string | null;
  securityUpdate: boolean;
}

/** An offered release. Other fields of the backend's record are kept as they are. */
export interface ReleaseOffer {
  version: string;
  pageUrl: string;
  /** The disk image for macOS. */
  downloadUrl?: string | null;
  /** The release notes as published. */
  notes?: string | null;
}

export interface UpdateState extends SecurityFields {
  currentVersion: string;
  latest: ReleaseOffer | null;
  /** When the backend last said what it offers, in ms. */
  lastCheckAt: number | null;
  /** The message of the last poll, if it failed. */
  lastError: string | null;
  /** Where to get a secure version when no release is offered. */
  securityPageUrl: string | null;
}

const SAFE = { safeNow: true, safeAfterMs: null, busyReason: null };
const NO_NOTES = { notes: null, notesSummary: null, notesProvenance: null };
const NO_UPDATE = {
  updateAvailable: false,
  security: false,
  pageUrl: null,
  headline: '',
  ...NO_NOTES,
  ...SAFE,
};

export function adviseUpdate({
  state,
  ...activity
}: { state: UpdateState } & HouseholdActivity): UpdateAdvice {
  const { latest, currentVersion, minVersion, securityPageUrl } = state;
  const security = securityUpdateRequired(state);
  const newer = latest !== null && isNewerVersion(latest.version, currentVersion);
  const latestVersion = security && !newer ? minVersion : (latest?.version ?? null);
  const pageUrl = newer ? latest.pageUrl : security ? securityPageUrl : null;
  if (!pageUrl) return { ...NO_UPDATE, latestVersion };

  const notes = newer ? (latest.notes ?? null) : null;
  const { summary, provenance } = renderReleaseNotes(notes);
  const lead = security ? 'Security update available' : `Version ${latestVersion} is available`;
  return {
    updateAvailable: true,
    security,
    latestVersion,
    pageUrl,
    notes,
    notesSummary: summary,
    notesProvenance: provenance,
    headline: security ? `${lead} — Install now` : lead,
    ...SAFE,
    ...reasonToWait(lead, activity),
  };
}

/** Returns null when nobody records or watches. */
function reasonToWait(lead: string, { activeRecordings, viewerCount }: HouseholdActivity) {
  const [recording, ...others] = activeRecordings;
  if (recording) {
    const safeAfterMs = Math.max(...activeRecordings.map(({ endsAtMs }) => endsAtMs));
    const clock = formatClock(safeAfterMs);
    const what = others.length === 0 ? recording.title : `${activeRecordings.length} programs`;
    return {
      safeNow: false,
      safeAfterMs,
      busyReason: `Recording ${what} until ${clock} — updating now would lose it`,
      headline: `${lead} — safe to install after ${clock}`,
    };
  }
  if (viewerCount === 0) return null;
  return {
    safeNow: false,
    busyReason:
      viewerCount === 1
        ? 'Someone is watching live TV — updating now would interrupt it'
        : `${viewerCount} people are watching live TV — updating now would interrupt them`,
    headline: `${lead} — install when nobody is watching`,
  };
}

/** Returns true when the offered security update should be downloaded without asking the user. */
export function shouldAutoDownloadSecurityUpdate(input: AutoDownloadInput): boolean {
  const { latest, currentVersion, minVersion } = input.state;
  return (
    securityUpdateRequired(input.state) &&
    latest !== null &&
    isNewerVersion(latest.version, currentVersion) &&
    !isNewerVersion(minVersion, latest.version) && // the offered version must be a secure one itself
    input.safeNow &&
    input.canDownloadInApp &&
    ['idle', 'failed'].includes(input.downloadPhase) &&
    input.alreadyStartedFor !== latest.version
  );
}

/** Returns the numbers of a version such as "v1.10.0", or null when it is anything else, such as "1.2.3-beta". */
export function parseVersion(raw: unknown): number[] | null {
  const text = typeof raw === 'string' ? raw.trim().replace(/^v/, '') : '';
  return /^\d+(\.\d+)*$/.test(text) ? text.split('.').map(Number) : null;
}

/** Returns false when one of the versions cannot be parsed. */
export function isNewerVersion(latestVersion: unknown, currentVersion: unknown): boolean {
  const [latest, current] = [parseVersion(latestVersion), parseVersion(currentVersion)];
  if (latest === null || current === null) return false;
  for (let i = 0; i < Math.max(latest.length, current.length); i++) {
    const difference = (latest[i] ?? 0) - (current[i] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  return false;
}

/** The backend's own verdict `securityUpdate` only counts when `minVersion` cannot be parsed. */
export function isBelowMinVersion(
  currentVersion: string,
  minVersion: string | null,
  securityUpdate: boolean,
): boolean {
  if (parseVersion(minVersion) !== null) return isNewerVersion(minVersion, currentVersion);
  return securityUpdate && parseVersion(currentVersion) !== null;
}

export function securityUpdateRequired(state: UpdateState): boolean {
  return isBelowMinVersion(state.currentVersion, state.minVersion, state.securityUpdate);
}

/** Returns null when the heartbeat's reply has none of the fields. */
export function readSecurityFields(data: unknown): SecurityFields | null {
  if (!isRecord(data) || (data.minVersion === undefined && data.securityUpdate === undefined)) return null;
  const minVersion = typeof data.minVersion === 'string' ? textOrNull(data.minVersion.trim()) : null;
  return { minVersion, securityUpdate: data.securityUpdate === true };
}

/** Returns true for addresses of the backend, and for HTTPS addresses on the service's own domains. */
export function isOwnUrl(raw: unknown, backendOrigin: string): boolean {
  if (typeof raw !== 'string' || !URL.canParse(raw)) return false;
  const { origin, protocol, hostname } = new URL(raw);
  if (origin === backendOrigin) return true;
  return (
    protocol === 'https:' &&
    config.ownDomains.some((domain) => hostname === domain || hostname.endsWith(`.${domain}`))
  );
}

/** Returns the offer with links that lead to the backend or to the service's own domains. */
export function ownReleaseUrls(release: ReleaseOffer, backendUrl: string): ReleaseOffer {
  const origin = webOrigin(backendUrl);
  if (origin === null) return release;
  const { version, pageUrl, downloadUrl } = release;
  const installer = /^\d+\.\d+\.\d+$/.test(version)
    ? `${origin}/download/mac/${version}/KORVA-${version}-arm64.dmg`
    : null;
  return {
    ...release,
    pageUrl: isOwnUrl(pageUrl, origin) ? pageUrl : `${origin}/download`,
    downloadUrl: !downloadUrl || isOwnUrl(downloadUrl, origin) ? downloadUrl : installer,
  };
}

/** Returns the scheme, host and port of a web address, or null for anything else. */
export function webOrigin(url: string): string | null {
  return /^https?:/i.test(url) && URL.canParse(url) ? new URL(url).origin : null;
}

/** Returns the local time of day in the user's format, such as "7:30 PM". */
export function formatClock(ms: number): string {
  return new Date(ms).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });
}
