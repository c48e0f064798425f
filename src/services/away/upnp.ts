/** UPnP Internet Gateway Device control: finds the router's services and calls them. */
import { createSocket } from 'node:dgram';
import { isIP, isIPv4 } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { httpRequest } from '../../util/httpGet.js';
import { orNull } from '../../util/orNull.js';
import { getLocalAddresses } from '../core/localAddresses.js';
import type { GrantedPort } from './pcp.js';
import {
  describeFailure,
  MappingConflict,
  ProtocolAbsent,
  RouterFailure,
  UpnpError,
} from './routerFailures.js';
import { localAddressToward } from './routerUdp.js';

/** A service of the router, and the address for its commands. */
export interface IgdService {
  controlUrl: string;
  serviceType: string;
  version: 1 | 2;
}

export interface IgdDescription {
  location: string;
  xml: string;
}

const SEARCH_ADDRESS = '239.255.255.250';
const SEARCH_PORT = 1900;
const SEARCH_MS = 2000;
const SEARCH_TARGETS = [2, 1].map(
  (version) => `urn:schemas-upnp-org:device:InternetGatewayDevice:${version}`,
);
const MAX_LOCATIONS = 4;

const HTTP_LIMITS = { timeoutMs: 3000, maxBytes: 262_144 };

/** The services that can forward ports, the best first. */
const WAN_SERVICES = ['WANIPConnection:2', 'WANIPConnection:1', 'WANPPPConnection:1'].map(
  (name) => `urn:schemas-upnp-org:service:${name}`,
);
const MAPPING_DESCRIPTION = 'KORVA direct';
const CONFLICT = 718;
const CONFLICT_CODES = [CONFLICT, 729];
const ONLY_PERMANENT_LEASES = 725;
const NO_SUCH_MAPPING = 714;

/** Returns the router's best service for port forwards. */
export async function discoverIgd(gatewayHost: string): Promise<IgdService> {
  const services = (await fetchIgdDescriptions(gatewayHost)).flatMap(readServices);
  const rank = ({ serviceType }: IgdService) => WAN_SERVICES.indexOf(serviceType);
  const [best] = services.filter((service) => rank(service) >= 0).sort((a, b) => rank(a) - rank(b));
  if (best === undefined) throw new ProtocolAbsent('IGD answered but offers no WAN connection service');
  return best;
}

export async function upnpMap(
  service: IgdService,
  internalPort: number,
  externalPort: number,
  lifetimeSec: number,
  lanIp: string,
): Promise<GrantedPort> {
  const externalIp = await readExternalAddress(service);
  const conflict = (code: number) => new MappingConflict(`UPnP ${code} for port ${externalPort}`, externalIp);
  const target = await readForwardTarget(service, externalPort).catch((error: unknown) => {
    throw new RouterFailure(describeFailure(error), externalIp);
  });
  // Some routers would replace the other computer's forward, and the deletion below would remove it.
  if (target !== null && target !== lanIp) throw conflict(CONFLICT);
  try {
    await soap(service, 'AddPortMapping', [
      ['NewRemoteHost', ''],
      ['NewExternalPort', externalPort],
      ['NewProtocol', 'TCP'],
      ['NewInternalPort', internalPort],
      ['NewInternalClient', lanIp],
      ['NewEnabled', 1],
      ['NewPortMappingDescription', MAPPING_DESCRIPTION],
      ['NewLeaseDuration', lifetimeSec],
    ]);
  } catch (error) {
    // Without an answer, a busy router can still open the port later.
    if (!(error instanceof UpnpError)) await upnpUnmap(service, externalPort).catch(() => {});
    const code = error instanceof UpnpError ? error.code : null;
    if (code !== null && CONFLICT_CODES.includes(code)) throw conflict(code);
    // Permanent port forwards are not used, because they would stay open after a crash.
    const isPermanentOnly = code === ONLY_PERMANENT_LEASES;
    const why = isPermanentOnly
      ? 'UPnP router offers only permanent mappings (refused)'
      : describeFailure(error);
    throw new RouterFailure(why, externalIp);
  }
  return { externalPort, lifetimeSec, externalIp };
}

/** Deletes a port forward. Also resolves when the router does not have it. */
export async function upnpUnmap(service: IgdService, externalPort: number): Promise<void> {
  await soap(service, 'DeletePortMapping', [
    ['NewRemoteHost', ''],
    ['NewExternalPort', externalPort],
    ['NewProtocol', 'TCP'],
  ]).catch((error) => {
    if (!(error instanceof UpnpError && error.code === NO_SUCH_MAPPING)) throw error;
  });
}

/** Returns the address of the computer to which a public port is forwarded, or null. Rejects without an answer. */
async function readForwardTarget(service: IgdService, externalPort: number): Promise<string | null> {
  const entry = await soap(service, 'GetSpecificPortMappingEntry', [
    ['NewRemoteHost', ''],
    ['NewExternalPort', externalPort],
    ['NewProtocol', 'TCP'],
  ]).catch((error) => {
    if (error instanceof UpnpError) return ''; // there is no forward
    throw error;
  });
  return soapValue(entry, 'NewInternalClient') || null;
}

/** Returns the router's public address, or null: some routers do not report it but still forward ports. */
async function readExternalAddress(service: IgdService): Promise<string | null> {
  const answer = await soap(service, 'GetExternalIPAddress', []).catch(() => '');
  const address = soapValue(answer, 'NewExternalIPAddress') ?? '';
  return isIP(address) ? address : null; // checked, because it is written to logs, files and heartbeats
}

/** Returns the device descriptions of the gateway, in the order of its answers to the search. */
export async function fetchIgdDescriptions(gatewayHost: string): Promise<IgdDescription[]> {
  const descriptions: IgdDescription[] = [];
  for (const location of await searchLocations(gatewayHost)) {
    const answer = await httpRequest(location, HTTP_LIMITS).catch(() => null);
    if (answer?.status === 200) descriptions.push({ location, xml: answer.text });
  }
  if (descriptions.length === 0)
    throw new ProtocolAbsent('the gateway answered SSDP but its description could not be read');
  return descriptions;
}

/**
 * Searches the home network for the gateway's device descriptions. Ignores the answers of other devices, which could
 * otherwise redirect our requests.
 */
async function searchLocations(gatewayHost: string): Promise<Set<string>> {
  const ownAddress = await localAddressToward({ host: gatewayHost });
  const locations = new Set<string>();
  let hasUntrusted = false;
  const socket = createSocket({ type: 'udp4', reuseAddr: true });
  socket.on('message', (answer, sender) => {
    const [, location] = /^location:[ \t]*(\S+)/im.exec(answer.toString()) ?? [];
    if (location === undefined) return;
    const url = URL.canParse(location) ? new URL(location) : null;
    if (url?.protocol !== 'http:' || !isTrustedIgdHost(url.hostname, sender.address, gatewayHost))
      hasUntrusted = true;
    else if (locations.size < MAX_LOCATIONS) locations.add(url.href);
  });
  const failed = new Promise((resolve) => socket.on('error', resolve));
  socket.bind(() => {
    // By default, the system may choose the adapter of a VPN or of a virtual machine.
    orNull(() => socket.setMulticastInterface(ownAddress));
    for (const target of SEARCH_TARGETS) socket.send(searchMessage(target), SEARCH_PORT, SEARCH_ADDRESS);
  });
  await Promise.race([sleep(SEARCH_MS), failed]);
  socket.close();
  if (locations.size > 0) return locations;
  throw new ProtocolAbsent(
    hasUntrusted
      ? 'an SSDP answer named a host other than the gateway (ignored)'
      : 'no Internet Gateway Device answered SSDP',
  );
}

function searchMessage(target: string): string {
  const lines = [
    'M-SEARCH * HTTP/1.1',
    `HOST: ${SEARCH_ADDRESS}:${SEARCH_PORT}`,
    'MAN: "ssdp:discover"',
    'MX: 2',
    `ST: ${target}`,
  ];
  return `${lines.join('\r\n')}\r\n\r\n`;
}

export function isTrustedIgdHost(urlHost: string, sender: string, gatewayHost: string): boolean {
  const isElsewhere = isIPv4(urlHost) && !/^(127\.|169\.254\.|0\.0\.0\.0$)/.test(urlHost);
  return (
    isElsewhere && urlHost === sender && urlHost === gatewayHost && !getLocalAddresses().includes(urlHost)
  );
}

/** Returns the services in a description, except those whose commands would go to another host. */
export function readServices({ location, xml }: IgdDescription): IgdService[] {
  const base = elementText(xml, 'URLBase', 'i') || location;
  return xml.split(/<service>/i).flatMap((part, index) => {
    const [service = ''] = part.split(/<\/service>/i, 1);
    const serviceType = elementText(service, 'serviceType', 'i');
    const control = elementText(service, 'controlURL', 'i');
    if (index === 0 || !serviceType || !control || !URL.canParse(control, base)) return [];
    const { protocol, hostname, href } = new URL(control, base);
    if (protocol !== 'http:' || hostname !== new URL(location).hostname) return [];
    return [{ controlUrl: href, serviceType, version: serviceType.endsWith(':2') ? 2 : 1 }];
  });
}

/** Calls an action of a service and returns the body of the answer. */
export async function soap(
  { controlUrl, serviceType }: IgdService,
  action: string,
  args: readonly (readonly [name: string, value: string | number])[],
): Promise<string> {
  const values = args.map(([name, value]) => `<${name}>${escapeXml(String(value))}</${name}>`).join('');
  const body = [
    '<?xml version="1.0"?>\r\n',
    '<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/"',
    ' s:encodingStyle="http://schemas.xmlsoap.org/soap/encoding/"><s:Body>',
    `<u:${action} xmlns:u="${serviceType}">${values}</u:${action}>`,
    '</s:Body></s:Envelope>\r\n',
  ].join('');
  const headers = { 'Content-Type': 'text/xml; charset="utf-8"', SOAPAction: `"${serviceType}#${action}"` };
  const { status, text } = await httpRequest(controlUrl, { method: 'POST', headers, body, ...HTTP_LIMITS });
  if (status === 200) return text;
  const code = /^\d{1,5}$/.exec(elementText(text, 'errorCode', 'i') ?? '')?.[0];
  throw new UpnpError(
    `UPnP ${action} ${code === undefined ? `HTTP ${status}` : `error ${code}`}`,
    code === undefined ? null : Number(code),
  );
}

/** Returns the text of the first element of this name in a SOAP answer. */
export function soapValue(xml: string, name: string): string | null {
  return elementText(xml, name);
}

/** Returns the text of an element. The expression takes linear time on any text that a device sends. */
function elementText(xml: string, name: string, flags = ''): string | null {
  const tag = `(?:[^\\s<>/:]+:)?${name}>`;
  return new RegExp(`<${tag}([^<]*)</${tag}`, flags).exec(xml)?.[1]?.trim() ?? null;
}

function escapeXml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
}
