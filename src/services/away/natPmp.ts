/** The NAT Port Mapping Protocol (RFC 6886), the predecessor of PCP. It supports only IPv4. */
import type { GrantedPort } from './pcp.js';
import { ProtocolAbsent, RouterFailure } from './routerFailures.js';
import type { Gateway } from './routerUdp.js';
import { askRouter } from './routerUdp.js';

/**
 * Asks the gateway to forward a TCP port, or to end that forwarding. Mapping takes two exchanges
 * in a fixed order: the external address is read first, so that a refusal of the port can still
 * report it. Replies must pass a shared check of length, version and opcode before their fields
 * are read.
 */
const OP_EXTERNAL_ADDRESS = 0;
const OP_MAP_TCP = 2;
const RESPONSE = 0x80;

const RESULTS = [
  'Success',
  'Unsupported Version',
  'Not Authorized/Refused',
  'Network Failure',
  'Out of resources',
  'Unsupported opcode',
];

export async function natPmpMap(
  gateway: Gateway,
  internalPort: number,
  externalPort: number,
  lifetimeSec: number,
): Promise<GrantedPort> {
  const externalIp = await readExternalAddress(gateway);
  // The length check runs first, so reading the port at offset 8 cannot go out of range.
  const answer = await askRouter(
    gateway,
    encodeMap(internalPort, externalPort, lifetimeSec),
    (data) => isMapAnswer(data) && data.readUInt16BE(8) === internalPort,
    { cancel: encodeMap(internalPort, 0, 0) },
  );
  const code = answer.readUInt16BE(2);
  // Undefined for a code beyond the table: 6 is reported as "result 6".
  const name = RESULTS[code];
  if (name?.startsWith('Unsupported')) throw new ProtocolAbsent(`NAT-PMP ${name}`);
  if (code !== 0) throw new RouterFailure(`NAT-PMP ${name ?? `result ${code}`}`, externalIp);
  // The router may grant another port or lifetime than requested, so both come from its reply.
  return { externalPort: answer.readUInt16BE(10), lifetimeSec: answer.readUInt32BE(12), externalIp };
}

/**
 * A lifetime of 0 asks the router to delete the mapping.
 */
export async function natPmpUnmap(gateway: Gateway, internalPort: number): Promise<void> {
  await askRouter(gateway, encodeMap(internalPort, 0, 0), isMapAnswer);
}

async function readExternalAddress(gateway: Gateway): Promise<string> {
  const answer = await askRouter(gateway, Buffer.from([0, OP_EXTERNAL_ADDRESS]), (data) =>
    isAnswer(data, OP_EXTERNAL_ADDRESS, 12),
  );
  const code = answer.readUInt16BE(2);
  if (code !== 0) throw new RouterFailure(`NAT-PMP external address: ${RESULTS[code] ?? code}`);
  return answer.subarray(8, 12).join('.');
}

function encodeMap(internalPort: number, externalPort: number, lifetimeSec: number): Buffer {
  // Zero-filled, so the version and the reserved bytes 2 and 3 need no write.
  const message = Buffer.alloc(12);
  message.writeUInt8(OP_MAP_TCP, 1);
  message.writeUInt16BE(internalPort, 4);
  message.writeUInt16BE(externalPort, 6);
  message.writeUInt32BE(lifetimeSec, 8);
  return message;
}

function isMapAnswer(data: Buffer): boolean {
  return isAnswer(data, OP_MAP_TCP, 16);
}

function isAnswer(data: Buffer, opcode: number, minBytes: number): boolean {
  // A reply repeats the opcode with the high bit set: 2 becomes 0x82.
  return data.length >= minBytes && data[0] === 0 && data[1] === (RESPONSE | opcode);
}
