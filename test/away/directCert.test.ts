/*
 * Checks the certificate store by letting the openssl program and Node's own X509Certificate read
 * what the code under test has produced. Keys, certificates and signing requests are made in the
 * process, then written to the store directory or piped to openssl, which runs inside that
 * directory, so plain file names are enough. The tests share this directory and the system clock.
 * Expiry is tested by moving a fake Date and not by making old certificates.
 */
import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import {
  ariCertId,
  directStoreDir,
  generateP256,
  keyToPem,
  loadAcmeCert,
  loadOrCreateSelfSigned,
  makeCsrDer,
  makeSelfSignedCert,
  readStoreFile,
  storePair,
} from '../../src/services/away/directCert.js';

const DAY_MS = 86_400_000;
/** Returns the output of openssl. Its version 3.0 writes "CN = ", and later ones "CN=". */
const openssl = (args: string, input?: Buffer) =>
  execFileSync('openssl', args.split(' '), { input, encoding: 'utf8', cwd: directStoreDir() }).replaceAll(
    'CN = ',
    'CN=',
  );

// Runs even when an expectation fails midway, so a faked date cannot leak into the certificates of
// the next test.
afterEach(() => void vi.useRealTimers());

test('creates a valid self-signed certificate, and a new one when it expires within 30 days', async () => {
  const pair = await loadOrCreateSelfSigned();
  for (const name of ['self-signed.key.pem', 'self-signed.cert.pem'])
    expect(statSync(join(directStoreDir(), name)).mode & 0o777).toBe(0o600);
  // The mask 0o777 drops the file type bits that stat also reports in mode. Only the owner may
  // list the directory or read the key.
  expect(statSync(directStoreDir()).mode & 0o777).toBe(0o700);
  const text = openssl('x509 -noout -text -in self-signed.cert.pem');
  for (const fact of [
    'Version: 3',
    'Subject: CN=KORVA direct (self-signed)',
    'ecdsa-with-SHA256',
    'Basic Constraints: critical',
    'Digital Signature',
    'TLS Web Server Authentication',
  ])
    expect(text).toContain(fact);
  // The certificate is passed as its own CA, so the check succeeds only if its signature fits its
  // own public key.
  expect(openssl('verify -x509_strict -CAfile self-signed.cert.pem self-signed.cert.pem')).toContain('OK');

  // Fakes Date alone, so promises and timers keep running. The days count from notBefore of the
  // first pair, also after a renewal, so the same number gives the same date again.
  const fingerprintAfter = async (days: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: pair.facts.notBefore.getTime() + days * DAY_MS });
    return (await loadOrCreateSelfSigned()).facts.fingerprint256;
  };
  // Fits a lifetime of 365 days: on day 334 there are 31 days left and the pair stays, on day 335
  // there are 30 and it is replaced.
  expect(await fingerprintAfter(334)).toBe(pair.facts.fingerprint256);
  const renewed = await fingerprintAfter(335);
  expect(renewed).not.toBe(pair.facts.fingerprint256);

  // Swaps the key only and loads at the same date as before, so the mismatch with the certificate,
  // not its age, must cause the new pair.
  writeFileSync(join(directStoreDir(), 'self-signed.key.pem'), keyToPem(generateP256()));
  expect(await fingerprintAfter(335)).not.toBe(renewed);
});

test('ignores an issued certificate that has expired or does not match its key', async () => {
  expect(loadAcmeCert()).toBeNull();
  const key = generateP256();
  // A self-signed certificate can take the place of an issued one here, because loadAcmeCert
  // accepts it by date and key without asking who signed it.
  const { facts } = storePair('acme', keyToPem(key), await makeSelfSignedCert(key, ['a.invalid']));
  expect(loadAcmeCert()).toMatchObject({ source: 'acme', facts });
  // The end is exclusive: at exactly notAfter the certificate already counts as expired.
  vi.useFakeTimers({ toFake: ['Date'], now: facts.notAfter });
  expect(loadAcmeCert()).toBeNull();
  // With the faked date still in place, expiry alone would explain the null below and the key
  // check would go untested.
  vi.useRealTimers();
  storePair('acme', keyToPem(generateP256()), readStoreFile('acme.cert.pem') ?? '');
  expect(loadAcmeCert()).toBeNull();
});

test('creates a signing request with the names and the public key', async () => {
  const key = generateP256();
  const der = await makeCsrDer(key, ['*.a.invalid']);
  const text = openssl('req -inform DER -noout -verify -text', der);
  expect(text).toContain('Subject: CN=*.a.invalid');
  expect(text).toContain('DNS:*.a.invalid');
  const publicKey = openssl('req -inform DER -noout -pubkey', der);
  const certificate = new X509Certificate(await makeSelfSignedCert(key, ['b.invalid']));
  // The certificate is made from the same key only to obtain the public key in the PEM form that
  // openssl prints.
  expect(publicKey).toBe(certificate.publicKey.export({ type: 'spki', format: 'pem' }));
});

test('returns the certificate id of RFC 9773', async () => {
  const key = generateP256();
  writeFileSync(join(directStoreDir(), 'ca.key'), keyToPem(key));
  openssl(
    'req -x509 -key ca.key -out ca.pem -subj /CN=ca -addext subjectKeyIdentifier=69885B6B87464041E1B37B847BA0AE2CDE01C8D4',
  );
  openssl('req -new -key ca.key -out leaf.csr -subj /CN=leaf');
  writeFileSync(join(directStoreDir(), 'extensions'), 'authorityKeyIdentifier=keyid');
  // The serial starts with 0x87, whose top bit is set. DER integers are signed, so it is stored as
  // 00 87 65 43 21.
  openssl(
    'x509 -req -in leaf.csr -CA ca.pem -CAkey ca.key -set_serial 0x87654321 -extfile extensions -out leaf.pem',
  );
  const chain = ['leaf.pem', 'ca.pem']
    .map((name) => readFileSync(join(directStoreDir(), name), 'utf8'))
    .join('');
  // Both halves are base64url without padding: the key identifier of the CA, then the serial
  // bytes. The leading zero byte is kept, so the second half is AIdlQyE.
  expect(ariCertId(chain)).toBe('aYhba4dGQEHhs3uEe6CuLN4ByNQ.AIdlQyE');
  expect(ariCertId(await makeSelfSignedCert(key, ['a.invalid']))).toBeNull();
});
