/** Looks up the addresses of STUN servers. The WebRTC library could do so too, but its lookup would delay the quit. */
import { Resolver } from 'node:dns/promises';
import { isIPv4 } from 'node:net';

const LOOKUP_LIMIT_MS = 1000;

/** Returns the servers with their addresses in place of their names. Leaves out servers that are not found in time. */
export async function resolveStunServers(servers: readonly string[]): Promise<string[]> {
  const resolver = new Resolver();
  const limit = setTimeout(() => resolver.cancel(), LOOKUP_LIMIT_MS).unref();
  const lookUp = async (server: string): Promise<string[]> => {
    const [, host = '', port = ''] = /^stun:([^:]+)(:\d+)?$/.exec(server) ?? [];
    const addresses = isIPv4(host) ? [host] : await resolver.resolve4(host).catch(() => []);
    return addresses.slice(0, 1).map((address) => `stun:${address}${port}`);
  };
  const found = await Promise.all(servers.map(lookUp));
  clearTimeout(limit);
  return found.flat();
}
