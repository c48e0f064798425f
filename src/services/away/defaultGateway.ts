/** Finds the home router's address in this computer's routing table. */
import { readFile } from 'node:fs/promises';
import { programOutput } from '../../util/programOutput.js';
import { ipv6Text } from './directIpv6.js';

const IPV4 = /\d{1,3}(?:\.\d{1,3}){3}/;

/** Returns the IPv4 default gateway, or null. */
export async function defaultGateway(): Promise<string | null> {
  switch (process.platform) {
    case 'linux':
      return parseLinuxRoutes(await readRoutes('/proc/net/route'));
    case 'darwin': {
      const output = await programOutput('/sbin/route', ['-n', 'get', 'default']);
      return new RegExp(`gateway:\\s*(${IPV4.source})`).exec(output)?.[1] ?? null;
    }
    case 'win32': {
      const nextHop = IPV4.exec(await firstWindowsRoute('0.0.0.0/0', '$_.NextHop'))?.[0];
      return nextHop === undefined || nextHop === '0.0.0.0' ? null : nextHop; // 0.0.0.0 means that the route has no gateway
    }
    default:
      return null;
  }
}

/** Returns the IPv6 default router, or null. A link-local address ends with "%" and the interface. */
export async function defaultGatewayV6(): Promise<string | null> {
  switch (process.platform) {
    case 'linux':
      return parseLinuxV6Route(await readRoutes('/proc/net/ipv6_route'));
    case 'darwin':
      return parseDarwinV6Route(await programOutput('/sbin/route', ['-n', 'get', '-inet6', 'default']));
    case 'win32':
      return parseWindowsV6Route(await firstWindowsRoute('::/0', '"$($_.NextHop)%$($_.ifIndex)"'));
    default:
      return null;
  }
}

export function parseLinuxRoutes(text: string): string | null {
  const none = '0'.repeat(8);
  for (const line of text.split('\n')) {
    const [, destination, gateway = none] = line.split(/\s+/);
    if (destination === none && gateway !== none) return Buffer.from(gateway, 'hex').reverse().join('.');
  }
  return null;
}

export function parseLinuxV6Route(text: string): string | null {
  const none = '0'.repeat(32);
  for (const line of text.split('\n')) {
    const [destination, prefixLength, , , nextHop = none, , , , , device = ''] = line.trim().split(/\s+/);
    if (destination === none && prefixLength === '00' && nextHop !== none)
      return withZone(ipv6Text(nextHop), device);
  }
  return null;
}

export function parseDarwinV6Route(text: string): string | null {
  const [, gateway, zone] = /gateway:\s*([\da-f:]+)(%[\w.]+)?/i.exec(text) ?? [];
  if (gateway === undefined) return null;
  return zone ? gateway + zone : withZone(gateway, /interface:\s*(\S+)/i.exec(text)?.[1]);
}

export function parseWindowsV6Route(text: string): string | null {
  const [, gateway, interfaceIndex] = /([\da-f:]+)%(\d+)/i.exec(text) ?? [];
  return gateway === undefined || gateway === '::' ? null : withZone(gateway, interfaceIndex);
}

/** Appends the interface to a link-local address, which cannot be used without it. */
function withZone(address: string, zone: string | undefined): string {
  return zone && /^fe80/i.test(address) ? `${address}%${zone}` : address;
}

/** Returns one property of the preferred default route. `property` is a PowerShell expression. */
function firstWindowsRoute(destination: string, property: string): Promise<string> {
  const route = `Get-NetRoute -DestinationPrefix '${destination}' | Sort-Object RouteMetric | Select-Object -First 1`;
  return programOutput('powershell.exe', [
    '-NoProfile',
    '-Command',
    `${route} | ForEach-Object { ${property} }`,
  ]);
}

async function readRoutes(path: string): Promise<string> {
  return readFile(path, 'utf8').catch(() => '');
}
