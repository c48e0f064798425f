/** Lists the network addresses of this computer. */
import { networkInterfaces } from 'node:os';

/** Returns all IPv4 and IPv6 addresses except loopback addresses. */
export function getLocalAddresses(): string[] {
  return Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(({ internal }) => !internal)
    .map(({ address }) => address);
}

/** Returns true for a loopback address, and for one of `localAddresses`. */
export function isThisComputer(address: string, localAddresses: readonly string[]): boolean {
  const plain = (text: string) => text.trim().toLowerCase();
  return ['127.0.0.1', '::1', 'localhost', ...localAddresses.map(plain)].includes(plain(address));
}
