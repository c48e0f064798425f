/** Creates and stores the certificates of the direct listener and their keys. */
import 'reflect-metadata'; // must be loaded before the certificate library
import type { KeyObject } from 'node:crypto';
import {
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  randomBytes,
  webcrypto,
  X509Certificate,
} from 'node:crypto';
import { readFileSync } from 'node:fs';
import { isIP } from 'node:net';
import { join } from 'node:path';
import * as x509 from '@peculiar/x509';
import { appHome } from '../../config.js';
import { writeFileAtomic } from '../../util/atomicFile.js';
import { orNull } from '../../util/orNull.js';

export interface CertFacts {
  /** Upper-case hexadecimal pairs joined by ":". The backend uses it to recognise the certificate. */
  fingerprint256: string;
  notBefore: Date;
  notAfter: Date;
}

export interface DirectCertPair {
  keyPem: string;
  /** The certificate, followed by the certificates of its issuers. */
  certPem: string;
  source: 'acme' | 'self-signed';
  facts: CertFacts;
}

const DAY_MS = 86_400_000;
const SELF_SIGNED_DAYS = 365;
const SELF_SIGNED_MIN_DAYS_LEFT = 30;
/** Starts the validity earlier, in case this computer's clock is fast. */
const CLOCK_LEEWAY_MS = 3_600_000;
const COMMON_NAME = 'KORVA direct (self-signed)';
/** A name that cannot exist. */
const SELF_SIGNED_NAME = 'korva-direct.invalid';
const ECDSA_P256 = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' };

export function directStoreDir(): string {
  return join(appHome(), '.trevik', 'direct');
}

/** Returns the file's text, or null when it cannot be read. */
export function readStoreFile(name: string): string | null {
  return orNull(() => readFileSync(join(directStoreDir(), name), 'utf8'));
}

export function writeStoreFile(name: string, text: string): void {
  writeFileAtomic(join(directStoreDir(), name), text, { secret: true });
}

export function generateP256(): KeyObject {
  return generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey;
}

export function keyToPem(key: KeyObject): string {
  return key.export({ type: 'pkcs8', format: 'pem' }).toString();
}

/** Returns the stored certificate with its key, or creates a new one when it expires within 30 days. */
export async function loadOrCreateSelfSigned(): Promise<DirectCertPair> {
  const stored = loadPair('self-signed');
  if (stored && stored.facts.notAfter.getTime() - Date.now() > SELF_SIGNED_MIN_DAYS_LEFT * DAY_MS)
    return stored;
  const key = generateP256();
  return storePair('self-signed', keyToPem(key), await makeSelfSignedCert(key, [SELF_SIGNED_NAME]));
}

/** Returns the certificate from the certificate authority with its key, or null when there is no valid one. */
export function loadAcmeCert(): DirectCertPair | null {
  const stored = loadPair('acme');
  return stored && stored.facts.notAfter.getTime() > Date.now() ? stored : null;
}

/** Stores a certificate with its key. If only the key is written, the files do not match and are ignored. */
export function storePair(source: DirectCertPair['source'], keyPem: string, certPem: string): DirectCertPair {
  writeStoreFile(`${source}.key.pem`, keyPem);
  writeStoreFile(`${source}.cert.pem`, certPem);
  return { source, keyPem, certPem, facts: certFacts(certPem) };
}

/** Returns the facts about the first certificate of a chain. */
export function certFacts(certPem: string): CertFacts {
  const { fingerprint256, validFrom, validTo } = new X509Certificate(certPem);
  return { fingerprint256, notBefore: new Date(validFrom), notAfter: new Date(validTo) };
}

export async function makeSelfSignedCert(key: KeyObject, names: string[]): Promise<string> {
  const notBefore = new Date(Date.now() - CLOCK_LEEWAY_MS);
  const serial = randomBytes(16);
  serial.writeUInt8(serial.readUInt8() & 0x7f); // clears the sign bit
  const certificate = await x509.X509CertificateGenerator.createSelfSigned({
    serialNumber: serial.toString('hex'),
    name: [{ CN: [COMMON_NAME] }],
    notBefore,
    notAfter: new Date(notBefore.getTime() + SELF_SIGNED_DAYS * DAY_MS),
    signingAlgorithm: ECDSA_P256,
    keys: await toCryptoKeys(key),
    extensions: [
      alternativeNames(names),
      new x509.BasicConstraintsExtension(false, undefined, true),
      new x509.KeyUsagesExtension(x509.KeyUsageFlags.digitalSignature, true),
      new x509.ExtendedKeyUsageExtension([x509.ExtendedKeyUsage.serverAuth]),
    ],
  });
  return certificate.toString('pem');
}

/** Creates a certificate signing request for these names. */
export async function makeCsrDer(key: KeyObject, names: string[]): Promise<Buffer> {
  const request = await x509.Pkcs10CertificateRequestGenerator.create({
    name: [{ CN: names.slice(0, 1) }],
    signingAlgorithm: ECDSA_P256,
    keys: await toCryptoKeys(key),
    extensions: [alternativeNames(names)],
  });
  return Buffer.from(request.rawData);
}

/** Returns the id of a certificate for renewal requests (RFC 9773, section 4.1), or null when it is self-signed. */
export function ariCertId(certPem: string): string | null {
  const { raw, serialNumber } = new X509Certificate(certPem);
  const issuer = new x509.X509Certificate(raw).getExtension(x509.AuthorityKeyIdentifierExtension);
  if (!issuer?.keyId) return null;
  const isNegative = Number.parseInt(serialNumber.slice(0, 2), 16) >= 0x80; // needs a zero byte before it
  return [issuer.keyId, `${isNegative ? '00' : ''}${serialNumber}`]
    .map((hex) => Buffer.from(hex, 'hex').toString('base64url'))
    .join('.');
}

/** Returns null when a file is missing or damaged, or when the key does not belong to the certificate. */
function loadPair(source: DirectCertPair['source']): DirectCertPair | null {
  const [keyPem, certPem] = [readStoreFile(`${source}.key.pem`), readStoreFile(`${source}.cert.pem`)];
  if (!keyPem || !certPem) return null;
  return orNull(() => {
    if (!new X509Certificate(certPem).checkPrivateKey(createPrivateKey(keyPem))) return null;
    return { source, keyPem, certPem, facts: certFacts(certPem) };
  });
}

function alternativeNames(names: string[]): x509.SubjectAlternativeNameExtension {
  return new x509.SubjectAlternativeNameExtension(
    names.map((value) => ({ type: isIP(value) ? 'ip' : 'dns', value })),
  );
}

async function toCryptoKeys(key: KeyObject): Promise<webcrypto.CryptoKeyPair> {
  const { subtle } = webcrypto;
  const [privateDer, publicDer] = [
    key.export({ type: 'pkcs8', format: 'der' }),
    createPublicKey(key).export({ type: 'spki', format: 'der' }),
  ];
  return {
    privateKey: await subtle.importKey('pkcs8', privateDer, ECDSA_P256, false, ['sign']),
    publicKey: await subtle.importKey('spki', publicDer, ECDSA_P256, true, ['verify']),
  };
}
