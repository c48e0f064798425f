/**
 * Every setting of the agent that comes from the environment, and every variable of the platform that it reads or
 * changes. No other module of the agent uses `process.env`; the linter refuses it.
 *
 * To add a setting, add a field to `config`, in the group of the room that uses it, with a comment that says what it does.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { bundlePathFor } from './util/appBundle.js';

// A `.env` file in the working folder fills in what the environment leaves unset.
try {
  process.loadEnvFile();
} catch {
  // there is no such file
}

const env = process.env;
const isDev = env.NODE_ENV === 'development';

/** The dashboard of the releases. It may use the local server even if this install has another `dashboardUrl`. */
export const PRODUCTION_DASHBOARD_URL = 'https://dashboard.trevik.invalid';

/** A plain field is read once, when the agent starts. A getter reads its variable at each use. */
export const config = Object.freeze({
  isDev,
  agentVersion: env.AGENT_VERSION ?? packageVersion(),

  // session
  backendUrl: env.BACKEND_URL ?? (isDev ? 'http://localhost:3001' : 'https://api.trevik.invalid'),
  dashboardUrl: env.DASHBOARD_URL ?? (isDev ? 'http://localhost:3000' : PRODUCTION_DASHBOARD_URL),
  keychainService: 'Trevik Agent',
  keychainAccount: 'jwt',

  // core
  /** Replaces the recordings folder of the user's settings. */
  get forcedRecordingsDir() {
    return env.TREVIK_RECORDINGS_DIR || null;
  },
  /** "true" or "false" replaces the user's setting of the same name. */
  get keepLocalRecordings() {
    return env.KEEP_LOCAL_RECORDINGS;
  },
  /** The port of the local server, as text; `LOCAL_PORT` is the checked number. */
  localPort: env.TREVIK_LOCAL_PORT,
  /** Plays recordings from the on-disk HLS cache, unless the backend says otherwise. */
  get useCachedPlaylist() {
    return env.HLS_USE_CACHED_PLAYLIST === 'true';
  },

  // media
  /** Encodes surround sound for every output whose caller does not choose. */
  get surroundAudio() {
    return env.TREVIK_AUDIO_51 === '1';
  },
  /** "off" keeps live streams on software filters and the software encoder. */
  get hardwarePipeline() {
    return env.TREVIK_HW_PIPELINE;
  },

  // tuners
  hdhrDiscoveryPort: 65_001,
  hdhrDiscoveryTimeout: 3000,
  /** Comma-separated addresses of tuner devices, asked before any search. */
  hdhrStaticIp: env.HDHOMERUN_IP ?? '',
  /** The tuner maker's cloud, which lists the household's devices; empty means that only the home network is asked. */
  hdhrCloudUrl: env.TREVIK_HDHR_CLOUD_URL ?? '',
  /** "off" ends every search for tuners. */
  get discovery() {
    return env.TREVIK_DISCOVERY;
  },
  /** "on" or "off" decides whether whole networks are searched, which otherwise depends on what is known. */
  get discoverySweep() {
    return env.TREVIK_DISCOVERY_SWEEP;
  },
  /** Comma-separated networks to search, each by its first three numbers: "192.168.1". */
  get discoverySubnets() {
    return env.TREVIK_DISCOVERY_SUBNETS;
  },

  // viewers
  /** How many streams may run away from home at the same time, as text. */
  get maxRemoteStreams() {
    return env.TREVIK_MAX_REMOTE_STREAMS;
  },
  /** An away stream whose position stands still for this long is stopped. */
  remoteNoProgressMs: positiveOr(2_700_000, env.TREVIK_REMOTE_NO_PROGRESS_MS),
  /** An away session that makes no request for this long is forgotten. */
  remoteSessionIdleMs: positiveOr(90_000, env.TREVIK_REMOTE_SESSION_IDLE_MS),
  remoteSweepMs: positiveOr(15_000, env.TREVIK_REMOTE_SWEEP_MS),
  /** "off" or "log" loosens the check that a ticket is used from the network that it was issued for. */
  get directBind() {
    return env.TREVIK_DIRECT_BIND;
  },

  // live
  /** The folder of the live streams' segments; null means a folder beside the recordings. */
  get liveBufferDir() {
    return env.TREVIK_LIVE_BUFFER_DIR || null;
  },
  /** Cuts every live stream into segments of one second. */
  fastTune: env.TREVIK_FAST_TUNE === '1',
  /** Encodes several qualities of a live stream at once, for the player to choose from. */
  get abrLadder() {
    return env.TREVIK_ABR_LADDER === '1';
  },
  /** How far back a viewer can go in a live stream, in minutes, as text. It replaces the user's setting. */
  get timeshiftMinutes() {
    return env.TREVIK_TIMESHIFT_MIN;
  },
  /** How long a live stream runs on after its last viewer has left, in seconds, as text. */
  warmStreamTtlSec: env.TREVIK_WARM_STREAM_TTL_SEC,

  // recording
  schedulerPollIntervalMs: 60_000,
  preFlightWindowMs: 300_000,
  defaultPaddingSeconds: 30,
  minRecordingSizeBytes: 1_048_576,
  /** Free space in decimal gigabytes that a recording needs to begin. */
  minDiskPreflightGb: 5.37,
  /** Free space in decimal gigabytes below which running recordings are stopped. */
  minDiskRuntimeGb: 2.15,
  /** The one host from which posters are shown. */
  posterImageHost: env.TREVIK_POSTER_HOST ?? 'posters.film-database.invalid',

  // library
  /** Comma-separated domains from which subtitles may be downloaded. Empty switches subtitle downloads off. */
  subtitleHosts: env.TREVIK_SUBTITLE_HOSTS ?? '',
  /** The size limit of the cache of converted recordings and films, in bytes, as text. */
  get hlsCacheCapBytes() {
    return env.HLS_CACHE_CAP_BYTES;
  },

  // analysis
  /** Whether the commercial breaks of live streams are followed. */
  get liveBreaksEnabled() {
    return env.TREVIK_LIVE_BREAKS !== '0';
  },
  /** Whether pictures of recordings are made before somebody asks for them. */
  get makesFramesInBackground() {
    return !env.TREVIK_FRAMES_WARM_OFF;
  },

  // guide
  /** The tuner maker's host for the guide, requested over HTTPS. Empty switches the guide off. */
  guideHost: env.TREVIK_GUIDE_HOST ?? '',
  signalPollIntervalMs: 10_000,
  signalPollEnabled: env.SIGNAL_POLL_ENABLED !== 'false',
  /** Whether the schedules that stations broadcast are read at night. */
  psipSamplerEnabled: env.TREVIK_PSIP_SAMPLER !== '0',

  // update
  /** Links of an offered release that lead anywhere else than to the backend or to these domains are replaced. */
  ownDomains: listOf(env.TREVIK_OWN_DOMAINS || 'trevik.invalid,korva.invalid'),
  /** Where the releases are built: its domains, its name and our account there. Release notes are shown without them. */
  releaseHost: {
    domains: listOf(
      env.TREVIK_RELEASE_HOST_DOMAINS ||
        'code-forge.invalid,code-forge-content.invalid,code-forge-pages.invalid',
    ),
    name: env.TREVIK_RELEASE_HOST_NAME || 'Code Forge',
    account: env.TREVIK_RELEASE_HOST_ACCOUNT || 'trevik-builds',
  },
  /** The team that signs the releases for macOS. */
  appleTeamId: 'A1B2C3D4E5',
  /** Another exit journal to show than the agent's own. */
  get exitJournalPath() {
    return env.TREVIK_EXIT_JOURNAL_PATH || null;
  },

  // away
  /**
   * The domain below which every recorder has a name of its own. At most 29 characters, or a certificate cannot hold
   * the name.
   */
  directZone: env.TREVIK_DIRECT_ZONE ?? 'direct.trevik.invalid',
  /** The certificate authority for these names, unless the backend names another. */
  acmeDirectory: env.TREVIK_ACME_DIRECTORY ?? 'https://acme.trevik.invalid/directory',
  /** "off" limits direct access to IPv4. */
  get directV6() {
    return env.TREVIK_DIRECT_V6;
  },
  /** The servers that report this computer's public address. There are two in case one fails. */
  stunServers: (
    env.TREVIK_STUN_SERVERS ?? 'stun:stun1.trevik.invalid:3478,stun:stun2.trevik.invalid:3478'
  ).split(','),
  /** "0" turns peer-to-peer connections off on this computer, even if the user has switched them on. */
  get p2p() {
    return env.TREVIK_P2P;
  },
  /** The maximum number of peer-to-peer connections, as text. */
  get p2pMaxPeers() {
    return env.TREVIK_P2P_MAX_PEERS;
  },
  /** The maximum number of peer-to-peer connections per viewer, as text. */
  get p2pPeersPerViewer() {
    return env.TREVIK_P2P_PEERS_PER_VIEWER;
  },

  // link
  heartbeatIntervalMs: 60_000,
  /** Comma-separated, tried in order; empty means that the backend names the relays. */
  relayHosts: env.TREVIK_RELAY_HOSTS ?? '',

  // server
  /** Opens live streams for players at home with extra short segments. */
  lanWarmup: env.TREVIK_LAN_WARMUP === '1',
});

/** Variables that belong to the platform, under their own names. */
interface PlatformEnv {
  /** The AppImage that the agent runs from, and the folder where it is mounted. Unset in a development checkout. */
  APPIMAGE?: string;
  APPDIR?: string;
  /** "1" when launchd has started the agent, and starts it again when it fails. */
  TREVIK_LAUNCHD?: string;
  PATH?: string;
  /** The time zone, if it is not the computer's own. */
  TZ?: string;
  /** The folder of Windows. */
  SystemRoot?: string;
  DISPLAY?: string;
  WAYLAND_DISPLAY?: string;
  /** The file with the key to the display. */
  XAUTHORITY?: string;
  XDG_CURRENT_DESKTOP?: string;
  XDG_SESSION_TYPE?: string;
  DBUS_SESSION_BUS_ADDRESS?: string;
  DBUS_SYSTEM_BUS_ADDRESS?: string;
  XDG_RUNTIME_DIR?: string;
  XDG_CONFIG_HOME?: string;
  XDG_DATA_HOME?: string;
  /** Changed by the agent: where ffmpeg looks for charset modules. */
  GCONV_PATH?: string;
  https_proxy?: string;
  HTTPS_PROXY?: string;
  /** The proxy for every protocol that has no proxy setting of its own. */
  all_proxy?: string;
  ALL_PROXY?: string;
  /** Changed by the agent: the hosts that ffmpeg reaches without a proxy. */
  no_proxy?: string;
  NO_PROXY?: string;
  /** Changed by the agent: how long a name lookup may take. */
  RES_OPTIONS?: string;
}

/** The environment of this process as it is at the moment. Child processes inherit it, with every change. */
export const platformEnv: PlatformEnv = env;

/** The user's home folder: `.trevik/` below it holds private state, `Trevik/` media, caches and journals. */
export function appHome(): string {
  return homedir();
}

/** True when the agent runs from an AppImage or a macOS app, false in a development checkout. */
export function isPackaged(): boolean {
  if (process.platform === 'darwin') return bundlePathFor(process.execPath) !== null;
  return Boolean(platformEnv.APPIMAGE);
}

function packageVersion(): string {
  try {
    const record: unknown = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'));
    const version = (record as { version?: unknown } | null)?.version;
    if (typeof version === 'string' && version !== '') return version;
  } catch {
    // the version is unknown
  }
  return '0.0.0-unknown';
}

/** Leaves out empty items: an empty domain would match every host name. */
function listOf(text: string): string[] {
  return text
    .toLowerCase()
    .split(',')
    .map((item) => item.trim())
    .filter(Boolean);
}

function positiveOr(fallback: number, text: string | undefined): number {
  const value = Number(text);
  return Number.isFinite(value) && value > 0 ? value : fallback;
}
