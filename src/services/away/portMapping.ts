/** Asks the home router to forward a port to this computer, and to stop forwarding it. Keeps no state between calls. */
import { randomBytes } from 'node:crypto';
import { errorText, numberOrNull, textOrNull } from '../../util/records.js';
import { natPmpMap, natPmpUnmap } from './natPmp.js';
import type { GrantedPort } from './pcp.js';
import { PCP_NONCE_BYTES, pcpMap, pcpUnmap } from './pcp.js';
import { describeFailure, MappingConflict, ProtocolAbsent, RouterFailure } from './routerFailures.js';
import type { Gateway } from './routerUdp.js';
import { localAddressToward } from './routerUdp.js';
import { readGateway, readGrant, readIgdService, readNonce, serialiseGrant } from './storedGrants.js';
import type { IgdService } from './upnp.js';
import { discoverIgd, upnpMap, upnpUnmap } from './upnp.js';

export { defaultGateway } from './defaultGateway.js';
export type { Gateway, IgdService };

export type MappingMethod = 'pcp' | 'natpmp' | 'upnp';

export interface MappingRequest {
  /** Null when this computer has no IPv4 default gateway. */
  gateway: Gateway | null;
  /** The port on this computer. */
  internalPort: number;
  /** The public port to request first. Defaults to the internal port. */
  externalPort?: number;
  lifetimeSec: number;
  /** Set to try only this protocol. */
  only?: MappingMethod;
  /** The router's UPnP service if it is already known, so that it need not be searched for. */
  igd?: IgdService | null;
  /** The nonce of the mapping to renew. Defaults to a new random nonce. */
  pcpNonce?: Uint8Array | null;
  /** How many further public ports to try when the first is already used by another device. */
  conflictRetries?: number;
}

/** A port forward that the router has opened, with the data for renewing and removing it. */
export interface PortMapping {
  method: MappingMethod;
  internalPort: number;
  externalPort: number;
  lifetimeSec: number;
  /** The router's public address; null when the router did not report it. */
  externalIp: string | null;
  gateway: Gateway | null;
  /** This computer's address in the router's network; empty when it is unknown. */
  lanIp: string;
  /** For UPnP only. */
  igd: IgdService | null;
  /** For PCP only: 12 bytes. */
  pcpNonce: Uint8Array | null;
}

export type MappingAttempt =
  | { ok: true; mapping: PortMapping }
  | {
      ok: false;
      /** Why each protocol failed. Contains no text from a device, only numbers and addresses. */
      error: string;
      /** The router's public address, if the router reported it before the request failed. */
      gatewayExternalIp: string | null;
      lanIp: string | null;
      /** True when the router answered and refused. */
      isRefused: boolean;
    };

const METHODS: readonly MappingMethod[] = ['pcp', 'natpmp', 'upnp'];
const CONFLICT_RETRIES = 5;
const MAX_PORT = 65_535;

/** Tries one protocol after the other until the router grants a forward. Never rejects. */
export async function attemptMapping(request: MappingRequest): Promise<MappingAttempt> {
  const errors: string[] = [];
  let gatewayExternalIp: string | null = null;
  let lanIp: string | null = null;
  let isRefused = false;
  const { gateway, only } = request;
  try {
    if (gateway) lanIp = await localAddressToward(gateway);
  } catch (error) {
    errors.push(`gateway ${gateway?.host}: ${errorText(error)}`);
  }
  for (const method of METHODS.filter((candidate) => candidate === (only ?? candidate))) {
    try {
      return { ok: true, mapping: await mapBy(method, request, lanIp) };
    } catch (error) {
      errors.push(`${method}: ${describeFailure(error)}`);
      if (!(error instanceof RouterFailure)) continue;
      gatewayExternalIp ??= error.externalIp;
      isRefused ||= !(error instanceof ProtocolAbsent);
    }
  }
  return { ok: false, error: errors.join('; '), gatewayExternalIp, lanIp, isRefused };
}

/** Resolves when the router has removed the forward. Sends nothing if the mapping's data is incomplete. */
export async function removeMapping(mapping: PortMapping): Promise<void> {
  const { method, gateway, igd, pcpNonce, internalPort, externalPort, lanIp } = mapping;
  if (method === 'upnp' && igd) await upnpUnmap(igd, externalPort);
  if (method === 'natpmp' && gateway) await natPmpUnmap(gateway, internalPort);
  if (method === 'pcp' && gateway && pcpNonce)
    await pcpUnmap(gateway, { clientIp: lanIp, nonce: pcpNonce, internalPort });
}

/** Returns the mapping as text for its file. */
export function serialiseMapping(mapping: PortMapping): string {
  return serialiseGrant(mapping);
}

/** Reads a mapping from the text of its file. Returns null when the text is damaged. */
export function deserialiseMapping(text: string): PortMapping | null {
  const record = readGrant(text);
  const { internalPort, externalPort } = record;
  const method = METHODS.find((name) => name === record.method);
  if (!method || typeof internalPort !== 'number' || typeof externalPort !== 'number') return null;
  return {
    method,
    internalPort,
    externalPort,
    lifetimeSec: numberOrNull(record.lifetimeSec) ?? 0,
    externalIp: textOrNull(record.externalIp),
    gateway: readGateway(record.gateway),
    lanIp: textOrNull(record.lanIp) ?? '',
    igd: readIgdService(record.igd),
    pcpNonce: readNonce(record.pcpNonce),
  };
}

async function mapBy(
  method: MappingMethod,
  request: MappingRequest,
  ownIp: string | null,
): Promise<PortMapping> {
  const { gateway, internalPort, lifetimeSec, conflictRetries = CONFLICT_RETRIES } = request;
  if (!gateway || (ownIp === null && method !== 'natpmp')) throw new ProtocolAbsent('no gateway');
  const lanIp = ownIp ?? '';
  const igd = method === 'upnp' ? (request.igd ?? (await discoverIgd(gateway.host))) : null;
  const pcpNonce = method === 'pcp' ? (request.pcpNonce ?? randomBytes(PCP_NONCE_BYTES)) : null;
  const ask = (externalPort: number): Promise<GrantedPort> => {
    if (igd) return upnpMap(igd, internalPort, externalPort, lifetimeSec, lanIp);
    if (!pcpNonce) return natPmpMap(gateway, internalPort, externalPort, lifetimeSec);
    return pcpMap(gateway, { clientIp: lanIp, nonce: pcpNonce, internalPort, externalPort, lifetimeSec });
  };
  const granted = await firstFreePort(request.externalPort ?? internalPort, conflictRetries, ask);
  return { method, internalPort, ...granted, gateway, lanIp, igd, pcpNonce };
}

/** Requests one public port after the other until the router opens one. */
async function firstFreePort(
  first: number,
  retries: number,
  ask: (port: number) => Promise<GrantedPort>,
): Promise<GrantedPort> {
  const last = Math.min(first + retries, MAX_PORT);
  for (let port = first; ; port++) {
    try {
      return await ask(port);
    } catch (error) {
      if (!(error instanceof MappingConflict)) throw error;
      if (port >= last)
        throw new RouterFailure(`${error.message}; ports ${first}–${last} all taken`, error.externalIp);
    }
  }
}
