/** The agent's fixed configuration: environment over built-in defaults, read once when this module loads. */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';

// A `.env` file in the working folder fills in what the environment leaves unset.
try {
  process.loadEnvFile();
} catch {
  // no such file: the environment stands alone
}

const env = process.env;
const isDev = env.NODE_ENV === 'development';

/** The dashboard that every release may be opened from, whatever address this install was given. */
export const PRODUCTION_DASHBOARD_URL = 'https://dashboard.trevik.invalid';

export const config = Object.freeze({
  isDev,
  backendUrl: env.BACKEND_URL ?? (isDev ? 'http://localhost:3001' : 'https://api.trevik.invalid'),
  dashboardUrl: env.DASHBOARD_URL ?? (isDev ? 'http://localhost:3000' : PRODUCTION_DASHBOARD_URL),
  agentVersion: env.AGENT_VERSION ?? packageVersion(),
  /** Comma-separated, tried in order; empty means that this agent has no relay path. */
  relayHosts: env.TREVIK_RELAY_HOSTS ?? '',
  heartbeatIntervalMs: 60_000,
  schedulerPollIntervalMs: 60_000,
  signalPollIntervalMs: 10_000,
  signalPollEnabled: env.SIGNAL_POLL_ENABLED !== 'false',
  preFlightWindowMs: 300_000,
  defaultPaddingSeconds: 30,
  minRecordingSizeBytes: 1_048_576,
  /** Free space in decimal gigabytes that a recording needs to begin. */
  minDiskPreflightGb: 5.37,
  /** Free space in decimal gigabytes below which running recordings are stopped. */
  minDiskRuntimeGb: 2.15,
  hdhrDiscoveryPort: 65_001,
  hdhrDiscoveryTimeout: 3000,
  hdhrStaticIp: env.HDHOMERUN_IP ?? '',
  /** The one host from which posters are shown. */
  posterImageHost: env.TREVIK_POSTER_HOST ?? 'posters.film-database.invalid',
  /** The tuner maker's cloud, which lists the household's devices; empty means that only the home network is asked. */
  hdhrCloudUrl: env.TREVIK_HDHR_CLOUD_URL ?? '',
  /** Every recorder has a name of its own below this one; at most 29 characters, or it would not fit into a certificate. */
  directZone: env.TREVIK_DIRECT_ZONE ?? 'direct.trevik.invalid',
  /** The authority that certifies those names, unless the backend names another. */
  acmeDirectory: env.TREVIK_ACME_DIRECTORY ?? 'https://acme.trevik.invalid/directory',
  keychainService: 'Trevik Agent',
  keychainAccount: 'jwt',
});

/** The user's home folder: `.trevik/` below it holds private state, `Trevik/` media, caches and journals. */
export function appHome(): string {
  return homedir();
}

/** Packaged builds run from an AppImage; everything else is a development checkout. */
export function isPackaged(): boolean {
  return Boolean(env.APPIMAGE);
}

function packageVersion(): string {
  try {
    const record: unknown = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'));
    const version = (record as { version?: unknown } | null)?.version;
    if (typeof version === 'string' && version !== '') return version;
  } catch {
    // falls through to the unknown version
  }
  return '0.0.0-unknown';
}
