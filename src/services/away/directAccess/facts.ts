/** Describes the state of direct access for the backend and the tray. */
import { isLocalAddress } from '../../../util/ipAddress.js';
import type { DirectMode } from '../../core/userConfig.js';
import { getDirectMode, getDirectPort } from '../../core/userConfig.js';
import { directV6Enabled } from '../directIpv6.js';
import type { PinholeMethod } from '../ipv6Pinhole.js';
import type { MappingMethod } from '../portMapping.js';
import { armed, arming } from './arming.js';
import type { AcmeState } from './certRenewal.js';
import { getAcmeState } from './certRenewal.js';
import { knownGlobalIpv6, refreshGlobalIpv6 } from './globalIpv6.js';
import { listening } from './listener.js';
import { lastGoodFor, learned, mapping } from './mapping.js';
import type { ReportedPinholeState } from './pinhole.js';
import { lastAnswer, pinhole, reportedPinholeState } from './pinhole.js';
import { blockedAttemptsWords, directStatusWords, directV6Note, MANUAL_MODE_NOTE } from './words.js';

/** While viewers cannot connect, only `mode`, `port`, `mappingError` and `acmeState` have a value. */
export interface DirectHeartbeatBlock extends Partial<V6Facts> {
  mode: DirectMode;
  port: number;
  /** The port on the router. While it is closed and opens on demand, the port that will be requested. */
  externalPort: number | null;
  method: MappingMethod | 'manual' | null;
  mappingError: string | null;
  gatewayExternalIp: string | null;
  lanIp: string | null;
  certFingerprint256: string | null;
  certNotAfter: string | null;
  certSource: 'acme' | 'self-signed' | null;
  acmeState: AcmeState;
  onDemand: boolean;
  mappingOpen: boolean;
  lastMethod: MappingMethod | null;
}

interface V6Facts {
  globalIpv6: string | null;
  pinholeState: ReportedPinholeState | null;
  pinholeMethod: PinholeMethod | 'manual' | null;
  pinholeOpen: boolean;
  pinholeError: string | null;
  v6Port: number | null;
}

export interface DirectTrayState {
  mode: DirectMode;
  port: number;
  /** The backend's results of testing the port over IPv4 and IPv6. */
  status: string | null;
  status6: string | null;
  words: string;
  notes: string[];
}

export function getDirectHeartbeatBlock(): DirectHeartbeatBlock {
  const [mode, port] = [getDirectMode(), getDirectPort()];
  const isWanted = armed() && mode !== 'off';
  const isLive = isWanted && listening.listener !== null;
  const isAuto = isLive && mode === 'auto';
  const isManual = isLive && mode === 'manual';
  const held = isLive ? mapping.held : null;
  const cert = isLive ? listening.serving : null;
  const onDemand = isAuto && arming.onDemandAllowed;
  const lastGood = lastGoodFor(port);
  const errors = [isWanted && listening.error, isAuto && learned.error].filter(Boolean);
  return {
    mode,
    port,
    externalPort: isManual
      ? port
      : (held?.externalPort ?? (onDemand ? (lastGood?.externalPort ?? null) : null)),
    method: isManual ? 'manual' : (held?.method ?? null),
    mappingError: errors.join('; ') || null,
    gatewayExternalIp: isAuto ? learned.externalIp : null,
    lanIp: isLive ? learned.lanIp : null,
    certFingerprint256: cert?.facts.fingerprint256 ?? null,
    certNotAfter: cert?.facts.notAfter.toISOString() ?? null,
    certSource: cert?.source ?? null,
    acmeState: getAcmeState(),
    onDemand,
    mappingOpen: held !== null,
    lastMethod: isAuto ? (held?.method ?? (mapping.failed ? null : (lastGood?.method ?? null))) : null,
    ...v6Facts(mode, port, isLive),
  };
}

export function getDirectTrayState(): DirectTrayState {
  const [mode, port] = [getDirectMode(), getDirectPort()];
  const { backendStatus: status, backendStatus6: status6 } = arming;
  // The results are out of date when the user has just switched direct access off, or the backend no longer confirms it.
  const isOutOfDate = mode === 'off' || (arming.deviceKey !== null && !armed());
  const [current, current6] = isOutOfDate ? [null, null] : [status, status6];
  // A router that refuses and names no public address is behind another router, or the provider shares an address. UPnP is on then.
  const { isRefused, externalIp } = learned;
  const hasNoPublicIp = mode === 'auto' && isRefused && (externalIp === null || isLocalAddress(externalIp));
  const shownStatus = current === 'no_mapping' && hasNoPublicIp ? 'blocked_inbound' : current;
  // The router can choose another public port. A user who forwards the port uses the same number for both.
  const chosenPort = mapping.held?.externalPort ?? lastGoodFor(port)?.externalPort ?? port;
  const shownPort = mode === 'manual' ? port : chosenPort;
  const context = {
    mode,
    onDemand: mode === 'auto' && arming.onDemandAllowed,
    open: mapping.held !== null,
    status6: current6,
    open6: pinhole.held !== null,
    port6: port,
  };
  const notes = [
    directV6Note(current6, port, { v4On: current === 'on' }),
    mode === 'manual' ? MANUAL_MODE_NOTE : null,
    blockedAttemptsWords(listening.listener?.stats().blockedAttemptsToday ?? 0),
  ];
  return {
    mode,
    port,
    status,
    status6,
    words: directStatusWords(shownStatus, shownPort, context),
    notes: notes.filter((note) => note !== null),
  };
}

/** Returns undefined when IPv6 is switched off. */
function v6Facts(mode: DirectMode, port: number, isLive: boolean): V6Facts | undefined {
  if (!directV6Enabled()) return undefined;
  refreshGlobalIpv6();
  const held = isLive ? pinhole.held : null;
  const isManual = isLive && mode === 'manual';
  return {
    globalIpv6: isLive ? knownGlobalIpv6() : null,
    pinholeState: isLive ? reportedPinholeState(mode) : null,
    pinholeMethod: isManual ? 'manual' : (held?.method ?? null),
    pinholeOpen: held !== null,
    pinholeError: isLive && mode === 'auto' ? lastAnswer.error : null,
    v6Port: isLive ? port : null,
  };
}
