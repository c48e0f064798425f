/**
 * Asks the home router to open a pinhole in its IPv6 firewall, so that one port of this computer can be reached from the
 * internet. Keeps no state between calls.
 */
import { randomBytes } from 'node:crypto';
import { numberOrNull } from '../../util/records.js';
import { PCP_NONCE_BYTES, pcpMap, pcpUnmap } from './pcp.js';
import {
  describeFailure,
  MappingConflict,
  ProtocolAbsent,
  RouterFailure,
  RouterRefusal,
  UpnpError,
} from './routerFailures.js';
import type { Gateway } from './routerUdp.js';
import { readGateway, readGrant, readIgdService, readNonce, serialiseGrant } from './storedGrants.js';
import type { IgdService } from './upnp.js';
import { fetchIgdDescriptions, readServices, soap, soapValue } from './upnp.js';

export { defaultGatewayV6 } from './defaultGateway.js';

export interface PinholeRequest {
  /** This computer's stable global IPv6 address, or null. */
  address: string | null;
  port: number;
  leaseSec: number;
  /** The router's IPv4 address, for UPnP. */
  gatewayV4: Gateway | null;
  /** The router's IPv6 address, for PCP. */
  gatewayV6: Gateway | null;
  /** Set to try only this protocol. */
  only?: PinholeMethod;
  /** The router's firewall service if it is already known, so that it need not be searched for. */
  service?: IgdService | null;
}

export type PinholeMethod = 'upnp' | 'pcp';

/** A pinhole that the router has opened, with the data for renewing and removing it. */
export interface Pinhole {
  method: PinholeMethod;
  address: string;
  port: number;
  lifetimeSec: number;
  /** For UPnP only: the router's number for this pinhole. */
  uniqueId: number | null;
  /** For UPnP only. */
  service: IgdService | null;
  /** For PCP only. */
  gateway: Gateway | null;
  /** For PCP only: 12 bytes. */
  pcpNonce: Uint8Array | null;
}

export type PinholeAttempt =
  | { ok: true; attempts: PinholeOutcomes; pinhole: Pinhole }
  | { ok: false; attempts: PinholeOutcomes; state: PinholeFailureState; error: string };

/** The outcome of each protocol that was tried. */
export type PinholeOutcomes = Partial<Record<PinholeMethod, 'ok' | PinholeFailureState | 'error'>>;

/** `not_needed`: the router's firewall is off. `absent`: no protocol worked, but the router did not refuse either. */
export type PinholeFailureState = 'no_address' | 'not_needed' | 'not_allowed' | 'refused' | 'absent';

const FIREWALL_SERVICE = 'urn:schemas-upnp-org:service:WANIPv6FirewallControl:1';
const MAX_UPNP_LEASE_SEC = 86_400;
const TCP = 6;
const MAX_UNIQUE_ID = 65_535;

const FIREWALL_OFF = 'the router says its IPv6 firewall is off';
const FIREWALL_DISABLED = 702;
const NO_SUCH_ENTRY = 704;
/** Error codes that mean that the firewall will not open this pinhole. */
const REFUSAL_CODES = [606, 701, 703, 705, 706, 708];

/** Thrown when the firewall reports that it does not allow pinholes. */
class PinholesForbidden extends RouterFailure {}

/** Tries UPnP, then PCP. Never rejects. */
export async function attemptPinhole(request: PinholeRequest): Promise<PinholeAttempt> {
  const { address, only } = request;
  const attempts: PinholeOutcomes = {};
  if (address === null)
    return { ok: false, attempts, state: 'no_address', error: 'no stable global IPv6 address' };
  const errors: string[] = [];
  for (const [method, open] of [
    ['upnp', openByUpnp],
    ['pcp', openByPcp],
  ] as const) {
    if (only !== undefined && only !== method) continue;
    try {
      const pinhole = await open(request, address);
      attempts[method] = 'ok';
      return { ok: true, attempts, pinhole };
    } catch (error) {
      const outcome = outcomeOf(error);
      attempts[method] = outcome;
      errors.push(`${method}: ${outcome === 'not_needed' ? FIREWALL_OFF : describeFailure(error)}`);
      if (outcome === 'not_needed') break;
    }
  }
  const outcomes = Object.values(attempts);
  const state = (['not_needed', 'not_allowed', 'refused'] as const).find((word) => outcomes.includes(word));
  return { ok: false, attempts, state: state ?? 'absent', error: errors.join('; ') };
}

/** Renews a pinhole and returns it with its new lifetime. Rejects if the router no longer has it or does not answer. */
export async function renewPinhole(pinhole: Pinhole, leaseSec: number): Promise<Pinhole> {
  const { method, address, port, uniqueId, service, gateway, pcpNonce } = pinhole;
  if (method === 'upnp' && service && uniqueId !== null) {
    const lifetimeSec = upnpLease(leaseSec);
    await soap(service, 'UpdatePinhole', [
      ['UniqueID', uniqueId],
      ['NewLeaseTime', lifetimeSec],
    ]);
    return { ...pinhole, lifetimeSec };
  }
  if (method === 'pcp' && gateway && pcpNonce) {
    const mapping = { ...pcpMapping(address, port, pcpNonce), externalPort: port, lifetimeSec: leaseSec };
    return { ...pinhole, lifetimeSec: (await pcpMap(gateway, mapping)).lifetimeSec };
  }
  throw new Error('pinhole cannot be renewed');
}

/** Resolves when the router closes the pinhole, at once or in a moment. Sends nothing if the pinhole's data is incomplete. */
export async function removePinhole(pinhole: Pinhole): Promise<void> {
  const { method, address, port, uniqueId, service, gateway, pcpNonce } = pinhole;
  if (method === 'upnp' && service && uniqueId !== null) {
    await soap(service, 'DeletePinhole', [['UniqueID', uniqueId]]).catch((error) => {
      if (!(error instanceof UpnpError && error.code === NO_SUCH_ENTRY)) throw error;
    });
  }
  if (method === 'pcp' && gateway && pcpNonce) {
    const mapping = pcpMapping(address, port, pcpNonce);
    await pcpUnmap(gateway, mapping).catch(async (error) => {
      if (!(error instanceof RouterRefusal)) throw error;
      // Some routers forget the nonce when a pinhole is renewed, and refuse to delete it. They still shorten its lifetime.
      await pcpMap(gateway, { ...mapping, externalPort: port, lifetimeSec: 1 });
    });
  }
}

async function openByUpnp(request: PinholeRequest, address: string): Promise<Pinhole> {
  const { gatewayV4, port, leaseSec } = request;
  if (!gatewayV4) throw new ProtocolAbsent('no gateway');
  const service = request.service ?? (await findFirewall(gatewayV4.host));
  const status = await soap(service, 'GetFirewallStatus', []);
  if (!isTrue(soapValue(status, 'FirewallEnabled'))) throw new UpnpError(FIREWALL_OFF, FIREWALL_DISABLED);
  if (!isTrue(soapValue(status, 'InboundPinholeAllowed')))
    throw new PinholesForbidden('UPnP the router does not allow inbound pinholes');
  const lifetimeSec = upnpLease(leaseSec);
  const answer = await soap(service, 'AddPinhole', [
    ['RemoteHost', ''], // any host: viewers can come from anywhere, and every request needs a ticket
    ['RemotePort', 0],
    ['InternalClient', address],
    ['InternalPort', port],
    ['Protocol', TCP],
    ['LeaseTime', lifetimeSec],
  ]);
  const uniqueId = soapValue(answer, 'UniqueID') ?? '';
  if (!/^\d{1,5}$/.test(uniqueId) || Number(uniqueId) > MAX_UNIQUE_ID)
    throw new RouterFailure('UPnP AddPinhole answered without a UniqueID');
  const grant = { uniqueId: Number(uniqueId), service, gateway: null, pcpNonce: null };
  return { method: 'upnp', address, port, lifetimeSec, ...grant };
}

async function openByPcp({ gatewayV6, port, leaseSec }: PinholeRequest, address: string): Promise<Pinhole> {
  if (!gatewayV6) throw new ProtocolAbsent('no IPv6 router');
  const pcpNonce = randomBytes(PCP_NONCE_BYTES);
  const mapping = pcpMapping(address, port, pcpNonce);
  const granted = await pcpMap(gatewayV6, { ...mapping, externalPort: port, lifetimeSec: leaseSec });
  if (granted.externalPort !== port) {
    // Players connect to the port that this computer uses, so a different external port is of no use.
    await pcpUnmap(gatewayV6, mapping).catch(() => {});
    throw new RouterFailure('PCP the router offered a different port (IPv6 translation)');
  }
  const grant = { uniqueId: null, service: null, gateway: gatewayV6, pcpNonce };
  return { method: 'pcp', address, port, lifetimeSec: granted.lifetimeSec, ...grant };
}

/** Returns the pinhole as text for its file. */
export function serialisePinhole(pinhole: Pinhole): string {
  return serialiseGrant(pinhole);
}

/** Reads a pinhole from the text of its file. Returns null when the text is damaged. */
export function deserialisePinhole(text: string): Pinhole | null {
  const { method, address, port, lifetimeSec, uniqueId, service, gateway, pcpNonce } = readGrant(text);
  if (method !== 'upnp' && method !== 'pcp') return null;
  if (typeof address !== 'string' || typeof port !== 'number' || !Number.isInteger(port)) return null;
  return {
    method,
    address,
    port,
    lifetimeSec: numberOrNull(lifetimeSec) ?? 0,
    uniqueId: numberOrNull(uniqueId),
    service: readIgdService(service),
    gateway: readGateway(gateway),
    pcpNonce: readNonce(pcpNonce),
  };
}

/** The request must be sent from the address that the pinhole is for, because this computer may have several. */
function pcpMapping(address: string, port: number, nonce: Uint8Array) {
  return { clientIp: address, nonce, internalPort: port, bindClient: true };
}

async function findFirewall(gatewayHost: string): Promise<IgdService> {
  const services = (await fetchIgdDescriptions(gatewayHost)).flatMap(readServices);
  const firewall = services.find(({ serviceType }) => serviceType === FIREWALL_SERVICE);
  if (firewall === undefined) throw new ProtocolAbsent('IGD offers no IPv6 firewall control');
  return firewall;
}

function outcomeOf(error: unknown): PinholeFailureState | 'error' {
  const code = error instanceof UpnpError ? error.code : null;
  if (code === FIREWALL_DISABLED) return 'not_needed';
  if (error instanceof PinholesForbidden) return 'not_allowed';
  if (error instanceof ProtocolAbsent) return 'absent';
  const isRefusal = error instanceof MappingConflict || error instanceof RouterRefusal;
  return isRefusal || (code !== null && REFUSAL_CODES.includes(code)) ? 'refused' : 'error';
}

function upnpLease(leaseSec: number): number {
  return Math.min(Math.max(leaseSec, 1), MAX_UPNP_LEASE_SEC);
}

function isTrue(value: string | null): boolean {
  return value === '1' || value?.toLowerCase() === 'true';
}
