/** The Port Control Protocol (RFC 6887): asks a router to open a port, over IPv4 or IPv6. */
import { isIPv4 } from 'node:net';
import { v6Groups } from '../../util/ipAddress.js';
import { MappingConflict, ProtocolAbsent, RouterFailure, RouterRefusal } from './routerFailures.js';
import type { Gateway } from './routerUdp.js';
import { askRouter } from './routerUdp.js';

export interface PcpMapRequest {
  /** This computer's address, for which the port is opened. */
  clientIp: string;
  /** 12 random bytes, which are needed to renew or delete the mapping. */
  nonce: Uint8Array;
  internalPort: number;
  /** The public port to ask for; 0 when deleting. */
  externalPort: number;
  /** 0 deletes the mapping. */
  lifetimeSec: number;
  /** True to send from `clientIp`, for computers with several addresses. */
  bindClient?: boolean;
}

/** The port that a router has opened. */
export interface GrantedPort {
  externalPort: number;
  lifetimeSec: number;
  /** The router's public address; null when the router did not report it. */
  externalIp: string | null;
}

export const PCP_NONCE_BYTES = 12;
const VERSION = 2;
const OP_MAP = 1;
const RESPONSE = 0x80;
const TCP = 6;
const MAP_BYTES = 60;
const NONCE_AT = 24;

const RESULTS = [
  'SUCCESS',
  'UNSUPP_VERSION',
  'NOT_AUTHORIZED',
  'MALFORMED_REQUEST',
  'UNSUPP_OPCODE',
  'UNSUPP_OPTION',
  'MALFORMED_OPTION',
  'NETWORK_FAILURE',
  'NO_RESOURCES',
  'UNSUPP_PROTOCOL',
  'USER_EX_QUOTA',
  'CANNOT_PROVIDE_EXTERNAL',
  'ADDRESS_MISMATCH',
  'EXCESSIVE_REMOTE_PEERS',
];

/** Results that mean that the router does not support the protocol. */
const ABSENT = ['UNSUPP_VERSION', 'UNSUPP_OPCODE'];
/** Results that mean that the router will also refuse a repeated request. */
const REFUSED = ['NOT_AUTHORIZED', 'NO_RESOURCES', 'UNSUPP_PROTOCOL', 'USER_EX_QUOTA', 'ADDRESS_MISMATCH'];

export async function pcpMap(gateway: Gateway, request: PcpMapRequest): Promise<GrantedPort> {
  const { nonce, bindClient, clientIp, externalPort } = request;
  // A repeated request counts as a renewal, after which some routers refuse to delete an IPv6 pinhole.
  const cancel = encodeMap({ ...request, lifetimeSec: isIPv4(clientIp) ? 0 : 1 });
  const answer = await askRouter(
    gateway,
    encodeMap(request),
    (data) => isNatPmpAnswer(data) || isMapAnswer(data, nonce),
    { bindAddress: bindClient ? clientIp : undefined, cancel },
  );
  if (isNatPmpAnswer(answer)) throw new ProtocolAbsent('gateway speaks NAT-PMP, not PCP');
  const code = answer.readUInt8(3);
  if (code !== 0) throw mapFailure(code, externalPort);
  return {
    externalPort: answer.readUInt16BE(42),
    lifetimeSec: answer.readUInt32BE(4),
    externalIp: readAddress(answer.subarray(44, MAP_BYTES)),
  };
}

/** Deletes a mapping. Also resolves when the router does not have it. */
export async function pcpUnmap(
  gateway: Gateway,
  mapping: Omit<PcpMapRequest, 'externalPort' | 'lifetimeSec'>,
): Promise<void> {
  try {
    await pcpMap(gateway, { ...mapping, externalPort: 0, lifetimeSec: 0 });
  } catch (error) {
    if (!(error instanceof MappingConflict)) throw error;
  }
}

function encodeMap({ clientIp, nonce, internalPort, externalPort, lifetimeSec }: PcpMapRequest): Buffer {
  const message = Buffer.alloc(MAP_BYTES);
  message.writeUInt8(VERSION, 0);
  message.writeUInt8(OP_MAP, 1);
  message.writeUInt32BE(lifetimeSec, 4);
  writeAddress(message, 8, clientIp);
  message.set(nonce, NONCE_AT);
  message.writeUInt8(TCP, 36);
  message.writeUInt16BE(internalPort, 40);
  message.writeUInt16BE(externalPort, 42);
  writeAddress(message, 44, isIPv4(clientIp) ? '0.0.0.0' : '::'); // any external address of this family
  return message;
}

/** Returns true for an answer in NAT-PMP format (version 0), which routers without PCP send. */
function isNatPmpAnswer(data: Buffer): boolean {
  return data.length >= 4 && data[0] === 0;
}

function isMapAnswer(data: Buffer, nonce: Uint8Array): boolean {
  if (data.length < MAP_BYTES || data[0] !== VERSION || data[1] !== (RESPONSE | OP_MAP)) return false;
  return data.subarray(NONCE_AT, NONCE_AT + PCP_NONCE_BYTES).equals(nonce);
}

function mapFailure(code: number, externalPort: number): RouterFailure {
  const name = RESULTS[code] ?? `result ${code}`;
  // Some routers answer "no resources" when they do not have the mapping that is to be deleted.
  const isMissing = externalPort === 0 && name === 'NO_RESOURCES';
  if (isMissing || name === 'CANNOT_PROVIDE_EXTERNAL')
    return new MappingConflict(`PCP ${name} for port ${externalPort}`);
  if (ABSENT.includes(name)) return new ProtocolAbsent(`PCP ${name}`);
  return new (REFUSED.includes(name) ? RouterRefusal : RouterFailure)(`PCP ${name}`);
}

/** Writes an address as PCP requires: always as IPv6, with IPv4 addresses as "::ffff:192.168.1.2". */
function writeAddress(message: Buffer, offset: number, ip: string): void {
  const groups = v6Groups(isIPv4(ip) ? `::ffff:${ip}` : ip);
  for (const [index, group] of groups.entries()) message.writeUInt16BE(group, offset + 2 * index);
}

function readAddress(bytes: Buffer): string {
  const groups = Array.from({ length: 8 }, (_, index) => bytes.readUInt16BE(2 * index));
  const isMapped = groups.slice(0, 6).join() === '0,0,0,0,0,65535';
  return isMapped ? bytes.subarray(12).join('.') : groups.map((group) => group.toString(16)).join(':');
}
