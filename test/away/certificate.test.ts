/** Tests the certificate of a public certificate authority: how it is requested, used and renewed. */
import { once } from 'node:events';
import { createServer } from 'node:https';
import { text } from 'node:stream/consumers';
import type { TLSSocket } from 'node:tls';
import { connect } from 'node:tls';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Authority } from '../../household/authority/authority.js';
import { startAuthority } from '../../household/authority/authority.js';
import { createDirect } from '../../household/backend/direct.js';
import { AcmeClient } from '../../src/services/away/acmeClient.js';
import {
  applyDirectFromHeartbeat,
  backendDns01Hook,
  forgetDirectKey,
  getDirectHeartbeatBlock,
  setDirectDns01Hook,
  setDirectModeFromTray,
  setDirectPortFromTray,
  startDirectAccess,
  stopDirectAccess,
} from '../../src/services/away/directAccess.js';
import { ariCertId, generateP256, loadAcmeCert, readStoreFile } from '../../src/services/away/directCert.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';

// Shortens the wait for the DNS records.
vi.mock('node:timers/promises', async (original) => {
  const real = await original<typeof import('node:timers/promises')>();
  return {
    ...real,
    setTimeout: (ms: number, ...rest: [unknown, object]) => real.setTimeout(ms / 100, ...rest),
  };
});

const PORT = 28_443;
const [FIRST_ID, SECOND_ID] = ['a'.repeat(32), 'b'.repeat(32)];
const backend = createDirect();
let authority: Authority;
/** Publishes a DNS record. */
let publish: (name: string, value: string) => Promise<void>;

const beat = (directId = FIRST_ID, enabled = true) => {
  backend.arm({ directId, acme: { enabled, directoryUrl: authority.directoryUrl } });
  return applyDirectFromHeartbeat(backend.reply);
};

async function presented(): Promise<{ fingerprint: string; names: string | undefined; chain: number }> {
  const socket: TLSSocket = connect({ port: PORT, rejectUnauthorized: false });
  await new Promise((resolve) => socket.once('secureConnect', resolve));
  const { fingerprint256, subjectaltname, issuerCertificate } = socket.getPeerCertificate(true);
  socket.destroy();
  const hasIssuer = issuerCertificate && issuerCertificate.fingerprint256 !== fingerprint256;
  return { fingerprint: fingerprint256, names: subjectaltname, chain: hasIssuer ? 2 : 1 };
}

beforeAll(async () => {
  setShell(createFakeShell());
  process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0'; // NODE_EXTRA_CA_CERTS is only read when a process starts
  authority = await startAuthority();
  setDirectDns01Hook(
    backendDns01Hook(
      async (_route, { name, value }) => publish(name, value),
      async (_route, { name }) => authority.removeTxt(name),
    ),
  );
  await startDirectAccess();
  await setDirectModeFromTray('manual'); // there is no router in this test
  await setDirectPortFromTray(PORT);
});
afterAll(async () => {
  await stopDirectAccess();
  await authority.stop();
});
beforeEach(async () => {
  publish = authority.publishTxt;
  authority.renewalWindow = null;
  await forgetDirectKey();
});

test('replaces the self-signed certificate by an issued one, and renews it when the authority asks for it', async () => {
  await beat();
  const selfSigned = await presented();
  expect(getDirectHeartbeatBlock()).toMatchObject({
    certSource: 'self-signed',
    certFingerprint256: selfSigned.fingerprint,
  });
  await vi.waitFor(() => expect(getDirectHeartbeatBlock().acmeState).toBe('issued'));
  const issued = await presented();
  expect(issued).toMatchObject({ names: expect.stringContaining(`DNS:*.${FIRST_ID}.`), chain: 2 });
  expect(getDirectHeartbeatBlock()).toMatchObject({
    certSource: 'acme',
    certFingerprint256: issued.fingerprint,
  });

  const id = ariCertId(loadAcmeCert()?.certPem ?? '');
  authority.renewalWindow = { start: '2020-01-01T00:00:00Z', end: '2020-01-02T00:00:00Z' };
  await setDirectPortFromTray(PORT);
  await vi.waitFor(async () => expect((await presented()).fingerprint).not.toBe(issued.fingerprint));
  expect(authority.renewalQuestions).toContain(id);
  expect(getDirectHeartbeatBlock()).toMatchObject({
    acmeState: 'issued',
    certFingerprint256: (await presented()).fingerprint,
  });
});

test('does not use a new certificate when the agent got another id while the authority issued it', async () => {
  let wasAsked = () => {};
  const asked = new Promise<void>((resolve) => {
    wasAsked = resolve;
  });
  let answer = () => {};
  publish = async (name, value) => {
    wasAsked();
    if (name.includes(SECOND_ID))
      await new Promise<void>((resolve) => {
        answer = resolve;
      });
    await authority.publishTxt(name, value);
  };
  await beat(SECOND_ID);
  await asked;
  const before = await presented();
  const third = 'c'.repeat(32);
  await beat(third);
  answer();
  await vi.waitFor(async () => {
    const now = await presented();
    expect(now.names).not.toContain(SECOND_ID);
    expect(now.names).toContain(third);
  });
  expect(before.names).not.toContain(SECOND_ID);
});

test('keeps the certificate, reports the failure and removes the DNS record when the authority refuses the proof', async () => {
  const removed = vi.spyOn(authority, 'removeTxt');
  const said = vi.spyOn(console, 'error');
  publish = (name) => authority.publishTxt(name, 'wrong');
  await beat('d'.repeat(32));
  const before = await presented();
  await vi.waitFor(() => expect(getDirectHeartbeatBlock().acmeState).toBe('failed'));
  expect(said).toHaveBeenCalledWith(
    expect.stringMatching(/^\[direct\] ACME failed: authorization invalid: Correct value not found/),
  );
  expect(removed).toHaveBeenCalledOnce();
  expect(await presented()).toEqual(before);
  await beat('d'.repeat(32), false);
  expect(getDirectHeartbeatBlock().acmeState).toBe('off');
});

test('orders a certificate again without `replaces` when the authority refuses the first order with 409', async () => {
  const orders: string[] = [];
  const tls = {
    key: readStoreFile('self-signed.key.pem') ?? '',
    cert: readStoreFile('self-signed.cert.pem') ?? '',
  };
  const strict = createServer(tls, async (request, response) => {
    const { protected: _, payload } = JSON.parse((await text(request)) || '{}');
    const sent = Buffer.from(payload ?? '', 'base64url').toString();
    const url = (name: string) => `https://localhost:${PORT + 1}/${name}`;
    response.setHeader('replay-nonce', 'n').setHeader('location', url('account'));
    if (request.url !== '/order')
      return void response.end(
        JSON.stringify({
          newAccount: url('a'),
          newNonce: url('n'),
          newOrder: url('order'),
          renewalInfo: url('r'),
        }),
      );
    orders.push(sent);
    response.writeHead(sent.includes('replaces') ? 409 : 503).end('busy');
  });
  await once(strict.listen(PORT + 1), 'listening');
  const client = new AcmeClient({
    directoryUrl: `https://localhost:${PORT + 1}/`,
    accountKey: generateP256(),
  });
  const issued = client.issue(FIRST_ID, generateP256(), { setTxt: vi.fn(), clearTxt: vi.fn() }, 'old.id');
  await expect(issued).rejects.toThrow(/\/order: 503 +busy$/);
  expect(orders).toEqual([
    expect.stringContaining('"replaces":"old.id"'),
    expect.not.stringContaining('replaces'),
  ]);
  strict.close();
});
