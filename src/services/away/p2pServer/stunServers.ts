/** Looks up STUN servers for the WebRTC library, which would do so in a thread that nothing can stop, and hold up a quit. */
import { Resolver } from 'node:dns/promises';
import { isIPv4 } from 'node:net';

const LOOKUP_LIMIT_MS = 1000;

/** Returns the servers by their addresses. One that is not found in time is left out: a player may connect without. */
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
