/** Forwards a port of the router to the direct listener. Call these functions only from a step of `reconcile.ts`. */
import { errorText, textOrNull } from '../../../util/records.js';
import { getDirectMode } from '../../core/userConfig.js';
import { readStoreFile, writeStoreFile } from '../directCert.js';
import type { Gateway, MappingAttempt, MappingRequest, PortMapping } from '../portMapping.js';
import {
  attemptMapping,
  defaultGateway,
  deserialiseMapping,
  removeMapping,
  serialiseMapping,
} from '../portMapping.js';
import { readGrant, serialiseGrant } from '../storedGrants.js';
import { arming } from './arming.js';
import { RouterGrant } from './routerGrant.js';

const LEASE_SEC = 7200;
/** Shorter, so that the router soon closes a port that the agent could not close. */
const ON_DEMAND_LEASE_SEC = 1800;
const LAST_GOOD_FILE = 'mapping-last.json';

export const mapping = new RouterGrant<PortMapping>({
  name: 'mapping',
  file: 'mapping.json',
  serialise: serialiseMapping,
  deserialise: deserialiseMapping,
  remove: removeMapping,
  describePort: ({ externalPort }) => `external ${externalPort}`,
});

/** What the agent learned from its last request for a port. It is kept when the port is closed. */
export const learned = {
  /** Why the router did not open the port. Null after a success. */
  error: null as string | null,
  /** True when the router answered and refused. */
  isRefused: false,
  /** The router's public address. */
  externalIp: null as string | null,
  /** This computer's address in the home network. */
  lanIp: null as string | null,
};

/** The last port that the router opened. Undefined until the file is read. */
let lastGood: PortMapping | null | undefined;

/** Asks the router to forward the port. `renewed` is the existing forward, when it is to be renewed. */
export async function mapNow(port: number, renewed: PortMapping | null = null): Promise<void> {
  const { attempt, how } = await askForPort(port, renewed);
  if (!(await mapping.settle(port, attempt.ok ? attempt.mapping : null))) return;
  if (!attempt.ok) {
    learned.error = attempt.error;
    learned.isRefused = attempt.isRefused;
    learned.externalIp = attempt.gatewayExternalIp;
    learned.lanIp = attempt.lanIp ?? learned.lanIp;
    console.warn(`[direct] no mapping: ${attempt.error}`);
    return;
  }
  const { method, externalPort, externalIp, lanIp, lifetimeSec } = attempt.mapping;
  rememberLastGood(attempt.mapping);
  learned.error = null;
  learned.externalIp = externalIp;
  learned.lanIp = lanIp || learned.lanIp;
  if (!renewed)
    console.log(
      `[direct] ${method} mapped external ${externalPort} → ${lanIp}:${port} for ${lifetimeSec}s (gateway says it is ${externalIp ?? 'unknown'})${how}`,
    );
}

export async function resolveGateway(): Promise<Gateway | null> {
  const host = await defaultGateway();
  return host === null ? null : { host };
}

export function leaseSec(): number {
  return arming.onDemandAllowed && getDirectMode() === 'auto' ? ON_DEMAND_LEASE_SEC : LEASE_SEC;
}

/** Returns how the router last opened this port, or null. */
export function lastGoodFor(port: number): PortMapping | null {
  if (lastGood === undefined) lastGood = readLastGood();
  return lastGood?.internalPort === port ? lastGood : null;
}

async function askForPort(
  port: number,
  renewed: PortMapping | null,
): Promise<{ attempt: MappingAttempt; how: string }> {
  const gateway = renewed?.gateway ?? (await resolveGateway());
  const request: MappingRequest = { gateway, internalPort: port, lifetimeSec: leaseSec() };
  if (renewed) return { attempt: await attemptMapping({ ...request, ...sameWay(renewed) }), how: '' };
  const before = lastGoodFor(port);
  // In another network, this request could go to a device that is not a router.
  if (before?.gateway && before.gateway.host === gateway?.host && (before.method !== 'upnp' || before.igd)) {
    const attempt = await attemptMapping({ ...request, ...sameWay(before), conflictRetries: 0 });
    if (attempt.ok) return { attempt, how: ' [fast reopen]' };
  }
  return { attempt: await attemptMapping(request), how: '' };
}

/** Returns the options for requesting the same port again with the same protocol. */
function sameWay({ method, externalPort, igd, pcpNonce }: PortMapping): Partial<MappingRequest> {
  return { only: method, externalPort, igd, pcpNonce };
}

function rememberLastGood(good: PortMapping): void {
  lastGood = good;
  const { method, gateway, internalPort, externalPort, igd, pcpNonce } = good;
  const record = {
    method,
    gatewayHost: gateway?.host ?? null,
    gatewayPort: gateway?.port ?? null,
    internalPort,
    externalPort,
    igd,
    pcpNonce,
  };
  try {
    writeStoreFile(LAST_GOOD_FILE, serialiseGrant(record));
  } catch (error) {
    console.warn(`[direct] could not record the last mapping method: ${errorText(error)}`);
  }
}

function readLastGood(): PortMapping | null {
  const text = readStoreFile(LAST_GOOD_FILE) ?? '';
  const host = textOrNull(readGrant(text).gatewayHost);
  const good = deserialiseMapping(text);
  return good && { ...good, gateway: host === null ? null : { host } };
}
