/** Builds the report that the heartbeat sends. */
import { hostname } from 'node:os';
import { config } from '../../../config.js';
import { getDirectHeartbeatBlock } from '../../away/directAccess.js';
import { getLanIpv4 } from '../../core/lanAddress.js';
import { LOCAL_PORT } from '../../core/localPort.js';
import { getAgentId, getLocalStreamToken } from '../../core/userConfig.js';
import { getActiveRecordings } from '../../recording/recorder.js';
import { getAtsc3TunerCount } from '../../tuners/atsc3.js';
import type { TunerStatusRow } from '../../tuners/deviceClient.js';
import {
  getCachedDevices,
  getDeviceUnreachableSince,
  getLastDeviceReachability,
  getPrimaryDevice,
} from '../../tuners/deviceClient.js';
import type { BuildIdentity } from '../../uptime/buildIdentity.js';
import { getRemoteUsage } from '../../viewers/remoteSessions.js';
import { configuredRelayHosts, getAttachedRelayHost } from '../relayLink.js';
import type { DiskInfo } from './diskInfo.js';

interface HeartbeatFacts {
  disk: DiskInfo;
  tuners: TunerStatusRow[];
  build: BuildIdentity;
}

/** An undefined value is left out of the report. Null is sent, and means that there is none. */
export function buildPayload({ disk, tuners, build }: HeartbeatFacts) {
  const device = getPrimaryDevice();
  const unreachableSince = getDeviceUnreachableSince();
  const remoteUsage = getRemoteUsage();
  return {
    agentVersion: config.agentVersion,
    agentId: getAgentId(),
    agentLabel: hostname(),
    agentPlatform: process.platform,
    activeRecordingCount: getActiveRecordings().length,
    tuners,
    device_reachability: getLastDeviceReachability(),
    device_unreachable_since: unreachableSince === null ? null : new Date(unreachableSince).toISOString(),
    deviceIds: getCachedDevices().map(({ DeviceID }) => DeviceID),
    agent_ip: getLocalIp(),
    hdhomerun: device
      ? {
          hdhomerun_id: device.DeviceID,
          device_name: device.FriendlyName,
          tuner_count: device.TunerCount,
          ip: device.ip,
        }
      : undefined,
    disk,
    localPort: LOCAL_PORT,
    localToken: getLocalStreamToken(),
    atsc3_tuner_count: getAtsc3TunerCount(),
    build,
    remoteUsage: remoteUsage.length > 0 ? remoteUsage : undefined,
    direct: getDirectHeartbeatBlock(),
    relayHost: getAttachedRelayHost(),
    relayConfigured: configuredRelayHosts().length > 0,
  };
}

/** Returns the address at which players at home reach this agent, or undefined without a network. */
export function getLocalIp(): string | undefined {
  return getLanIpv4(getCachedDevices().map(({ ip }) => ip));
}
