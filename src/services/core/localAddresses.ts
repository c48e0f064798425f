/** Lists the network addresses of this computer. */
import { networkInterfaces } from 'node:os';

/** Returns all IPv4 and IPv6 addresses except loopback addresses. */
export function getLocalAddresses(): string[] {
  return Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(({ internal }) => !internal)
    .map(({ address }) => address);
}
