/** The addresses that this computer answers on. */
import { networkInterfaces } from 'node:os';

/** Of every network and both families, as the system writes them; loopback addresses are not among them. */
export function getLocalAddresses(): string[] {
  return Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(({ internal }) => !internal)
    .map(({ address }) => address);
}
