/** Asks the home router to forward a port to this computer, and to stop forwarding it. Keeps no state between calls. */
import { randomBytes } from 'node:crypto';
import { errorText, numberOrNull, textOrNull } from '../util/records.js';
import { describeFailure, MappingConflict, ProtocolAbsent, RouterFailure } from './portMapping/failures.js';
import { natPmpMap, natPmpUnmap } from './portMapping/natPmp.js';
import type { GrantedPort } from './portMapping/pcp.js';
import { PCP_NONCE_BYTES, pcpMap, pcpUnmap } from './portMapping/pcp.js';
import { readGateway, readGrant, readIgdService, readNonce, serialiseGrant } from './portMapping/stored.js';
import type { Gateway } from './portMapping/udp.js';
import { localAddressToward } from './portMapping/udp.js';
import type { IgdService } from './portMapping/upnp.js';
import { discoverIgd, upnpMap, upnpUnmap } from './portMapping/upnp.js';

export { defaultGateway } from './portMapping/defaultGateway.js';
export type { Gateway, IgdService };

export type MappingMethod = 'pcp' | 'natpmp' | 'upnp';

export interface MappingRequest {
  /** Null when this computer has no IPv4 default gateway. */
  gateway: Gateway | null;
  /** The port on this computer. */
  internalPort: number;
  /** The public port to ask for first; the internal port when left out. */
  externalPort?: number;
  lifetimeSec: number;
  /** Tries this protocol alone. */
  only?: MappingMethod;
  /** The router's UPnP service, when it is already known: saves the search for it. */
  igd?: IgdService | null;
  /** The nonce of the mapping that is to be renewed; a new one is drawn when left out. */
  pcpNonce?: Uint8Array | null;
  /** How many further public ports to try when the first is taken. */
  conflictRetries?: number;
}

/** A port forward that the router has granted, with all that is needed to renew or remove it. */
export interface PortMapping {
  method: MappingMethod;
  internalPort: number;
  externalPort: number;
  lifetimeSec: number;
  /** The router's public address, when it told it. */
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
      /** What each protocol failed with. Holds nothing that a device sent, except numbers and addresses. */
      error: string;
      /** The router's public address, when it was learned on the way. */
      gatewayExternalIp: string | null;
      lanIp: string | null;
    };

const METHODS: readonly MappingMethod[] = ['pcp', 'natpmp', 'upnp'];
const CONFLICT_RETRIES = 5;
const MAX_PORT = 65_535;

/** Tries one protocol after the other until the router grants a forward. Never rejects. */
export async function attemptMapping(request: MappingRequest): Promise<MappingAttempt> {
  const errors: string[] = [];
  let gatewayExternalIp: string | null = null;
  let lanIp: string | null = null;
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
      if (error instanceof RouterFailure) gatewayExternalIp ??= error.externalIp;
    }
  }
  return { ok: false, error: errors.join('; '), gatewayExternalIp, lanIp };
}

/** Resolves when the router has removed the forward. Sends nothing for a record that is not complete. */
export async function removeMapping(mapping: PortMapping): Promise<void> {
  const { method, gateway, igd, pcpNonce, internalPort, externalPort, lanIp } = mapping;
  if (method === 'upnp' && igd) await upnpUnmap(igd, externalPort);
  if (method === 'natpmp' && gateway) await natPmpUnmap(gateway, internalPort);
  if (method === 'pcp' && gateway && pcpNonce)
    await pcpUnmap(gateway, { clientIp: lanIp, nonce: pcpNonce, internalPort });
}

/** Returns the text in which a mapping is kept on disk. */
export function serialiseMapping(mapping: PortMapping): string {
  return serialiseGrant(mapping);
}

/** Reads such a text. Returns null when it is not a whole mapping. */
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

/** Asks for one port after the other, until the router gives one that is not taken. */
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
