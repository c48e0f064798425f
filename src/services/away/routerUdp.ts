/** Sends PCP and NAT-PMP requests to the router over UDP, repeats them, and checks that the answer is the router's. */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { normaliseAddress } from '../../util/ipAddress.js';
import { ProtocolAbsent } from './routerFailures.js';

/** A router on the home network. */
export interface Gateway {
  /** An IPv4 or IPv6 address. A link-local address ends with "%" and the interface. */
  host: string;
  /** The UDP port for PCP and NAT-PMP, normally 5351. */
  port?: number;
}

const PCP_PORT = 5351;
/** How long to wait after each try. The RFCs want nine tries in about a minute, but home routers answer fast or never. */
const WAITS_MS = [250, 500, 1000];

export interface AskOptions {
  /** The address of this computer to send from. */
  bindAddress?: string;
  /** Cancels the request. Sent when the router does not answer, because a busy router can still carry it out later. */
  cancel?: Buffer;
}

/** Sends a message and returns the first answer from the router for which `isAnswer` returns true. */
export async function askRouter(
  { host, port = PCP_PORT }: Gateway,
  message: Buffer,
  isAnswer: (answer: Buffer) => boolean,
  { bindAddress, cancel }: AskOptions = {},
): Promise<Buffer> {
  const socket = createSocket(socketType(host));
  const answer = new Promise<Buffer>((resolve, reject) => {
    socket.on('error', reject);
    socket.on('message', (data, sender) => {
      if (normaliseAddress(sender.address) === normaliseAddress(host) && isAnswer(data)) resolve(data);
    });
  });
  answer.catch(() => {}); // avoids an unhandled rejection if it rejects before the `await` below
  try {
    socket.bind(0, bindAddress);
    await once(socket, 'listening');
    for (const waitMs of WAITS_MS) {
      socket.send(message, port, host, (error) => error && socket.emit('error', error));
      const data = await Promise.race([answer, sleep(waitMs, null, { ref: false })]);
      if (data !== null) return data;
    }
    if (cancel) await new Promise((resolve) => socket.send(cancel, port, host, resolve));
    throw new ProtocolAbsent(`no answer from ${host}:${port}`);
  } finally {
    socket.close();
  }
}

/** Returns this computer's address in the router's network. Connecting a UDP socket sends nothing. */
export async function localAddressToward({ host, port = PCP_PORT }: Gateway): Promise<string> {
  const socket = createSocket(socketType(host));
  try {
    socket.connect(port, host);
    await once(socket, 'connect');
    return socket.address().address;
  } finally {
    socket.close();
  }
}

function socketType(host: string): 'udp4' | 'udp6' {
  return host.includes(':') ? 'udp6' : 'udp4';
}
