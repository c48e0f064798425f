/** Converts port mappings and pinholes to text and back, so that the next start can close those left by a crash. */
import { orNull } from '../../util/orNull.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, numberOrNull, textOrNull } from '../../util/records.js';
import type { Gateway } from './routerUdp.js';
import type { IgdService } from './upnp.js';

/** Returns a port mapping or a pinhole as JSON, with the nonce in hexadecimal. */
export function serialiseGrant(grant: { pcpNonce: Uint8Array | null }): string {
  const { pcpNonce } = grant;
  return JSON.stringify({ ...grant, pcpNonce: pcpNonce && Buffer.from(pcpNonce).toString('hex') });
}

/** Returns the fields of a stored mapping or pinhole; an empty record when the text is not JSON. */
export function readGrant(text: string): JsonRecord {
  return asRecord(orNull(() => JSON.parse(text)));
}

export function readNonce(value: unknown): Uint8Array | null {
  return typeof value === 'string' && /^[\da-f]{24}$/.test(value) ? Buffer.from(value, 'hex') : null;
}

export function readGateway(value: unknown): Gateway | null {
  const { host, port } = asRecord(value);
  const name = textOrNull(host);
  return name === null ? null : { host: name, port: numberOrNull(port) ?? undefined };
}

export function readIgdService(value: unknown): IgdService | null {
  const { controlUrl, serviceType, version } = asRecord(value);
  const [url, type] = [textOrNull(controlUrl), textOrNull(serviceType)];
  if (url === null || type === null) return null;
  return { controlUrl: url, serviceType: type, version: version === 2 ? 2 : 1 };
}
