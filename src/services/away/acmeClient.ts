/**
 * Obtains this agent's certificate from a public certificate authority with ACME (RFC 8555). The authority checks a DNS
 * record, which the backend publishes.
 */
import type { KeyObject } from 'node:crypto';
import { createHash, createPublicKey, sign } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import { request } from 'node:https';
import { setTimeout as delay } from 'node:timers/promises';
import { config } from '../../config.js';
import { orNull } from '../../util/orNull.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, errorText, numberOrNull, textOrNull } from '../../util/records.js';
import { ariCertId, certFacts, makeCsrDer } from './directCert.js';

export interface AcmeClientOptions {
  directoryUrl: string;
  accountKey: KeyObject;
  /** How long to wait until a new DNS record can be read everywhere. */
  propagationDelayMs?: number;
  pollTimeoutMs?: number;
  pollIntervalMs?: number;
}

export interface Dns01Hook {
  /** Resolves when the backend has accepted the record. */
  setTxt(name: string, value: string): Promise<void>;
  clearTxt(name: string, value: string): Promise<void>;
}

/** The time in which the authority wants a certificate to be renewed (RFC 9773). */
export interface RenewalWindow {
  start: Date;
  end: Date;
  /** After how many seconds to ask for it again. */
  retryAfterSec: number | null;
}

/** Thrown when the authority refuses a request. */
export class AcmeError extends Error {
  override readonly name = 'AcmeError';
  /** The error type in the authority's response. */
  readonly type: string | null;
  readonly status: number | undefined;

  constructor(message: string, type: string | null = null, status?: number) {
    super(message);
    this.type = type;
    this.status = status;
  }
}

interface AcmeResponse {
  status: number;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

const PROBLEM = 'urn:ietf:params:acme:error:';
const USER_AGENT = 'KORVA-agent-direct-acme/1';
const IDLE_LIMIT_MS = 30_000;
const MAX_NONCE_RETRIES = 4;
const POLL_TIMEOUT_MS = 120_000;
const POLL_INTERVAL_MS = 2000;
const MAX_POLL_INTERVAL_MS = 10_000;

/** Returns the name in the certificate of an agent. */
export function wildcardName(directId: string): string {
  return `*.${directId}.${config.directZone}`;
}

/** Returns when to renew a certificate: at a random time in the window, or after two thirds of its validity. */
export function renewalDueAt(certPem: string, window: RenewalWindow | null, random = Math.random): number {
  const [start, end] = [window?.start.getTime() ?? 0, window?.end.getTime() ?? -1];
  if (end >= start) return start + random() * (end - start);
  const { notBefore, notAfter } = certFacts(certPem);
  return notBefore.getTime() + ((notAfter.getTime() - notBefore.getTime()) * 2) / 3;
}

/** Requests one certificate. Create a new client for every certificate. */
export class AcmeClient {
  private readonly options: AcmeClientOptions;
  private readonly publicKey: JsonRecord;
  private urls: JsonRecord | null = null;
  /** The authority's nonce for the next request. Each nonce can be used only once. */
  private nonce: string | null = null;
  private accountUrl: string | null = null;

  constructor(options: AcmeClientOptions) {
    this.options = options;
    const { crv, kty, x, y } = createPublicKey(options.accountKey).export({ format: 'jwk' });
    this.publicKey = { crv, kty, x, y }; // in the order that the thumbprint requires
  }

  /** Requests a certificate and returns its chain. `replaces` is the `ariCertId` of the certificate to renew. */
  async issue(
    directId: string,
    certKey: KeyObject,
    hook: Dns01Hook,
    replaces: string | null = null,
  ): Promise<string> {
    if (!/^[\da-f]{32}$/.test(directId)) throw new AcmeError('directId must be 32 lowercase hex chars');
    const name = wildcardName(directId);
    const { newAccount, renewalInfo } = await this.directory();
    this.accountUrl = await this.openAccount(String(newAccount));
    const placed = await this.placeOrder(name, textOrNull(renewalInfo) && replaces);
    const order = parseJson(placed.body);
    for (const url of Array.isArray(order.authorizations) ? order.authorizations : [])
      await this.prove(String(url), hook);

    const csr = (await makeCsrDer(certKey, [name])).toString('base64url');
    await this.post(String(order.finalize), { csr });
    const { certificate } = await this.poll(
      placed.headers.location ?? '',
      'order',
      (polled) => polled.status === 'valid' && textOrNull(polled.certificate) !== null,
    );
    const { body } = await this.post(String(certificate), null, 'application/pem-certificate-chain');
    const chain = body.toString('utf8');
    console.log(`[acme] issued ${name}, not after ${certFacts(chain).notAfter.toISOString()}`);
    return chain;
  }

  /** Returns when the authority wants the certificate to be renewed, or null when it does not say. */
  async renewalInfo(certPem: string): Promise<RenewalWindow | null> {
    const base = textOrNull((await this.directory()).renewalInfo);
    const id = ariCertId(certPem);
    if (base === null || id === null) return null;
    const { status, headers, body } = await this.request(`${base.replace(/\/$/, '')}/${id}`, 'GET');
    if (status !== 200) return null;
    const { suggestedWindow } = parseJson(body);
    const [start, end] = [asRecord(suggestedWindow).start, asRecord(suggestedWindow).end].map(
      (text) => new Date(String(text)),
    );
    if (!start || !end || Number.isNaN(start.getTime() + end.getTime())) return null;
    return { start, end, retryAfterSec: retryAfterSec(headers) };
  }

  /** Orders a certificate. If the authority refuses the order because of `replaces`, orders it again without. */
  private async placeOrder(name: string, replaces: string | null): Promise<AcmeResponse> {
    const url = String((await this.directory()).newOrder);
    const order = { identifiers: [{ type: 'dns', value: name }] };
    if (replaces === null) return this.post(url, order);
    return this.post(url, { ...order, replaces }).catch((error: unknown) => {
      const isAboutReplacing =
        error instanceof AcmeError && (error.status === 409 || error.type === `${PROBLEM}malformed`);
      if (!isAboutReplacing) throw error;
      return this.post(url, order);
    });
  }

  /** Proves that the name belongs to this agent, unless an earlier proof is still valid. */
  private async prove(authorizationUrl: string, hook: Dns01Hook): Promise<void> {
    const authorization = parseJson((await this.post(authorizationUrl, null)).body);
    if (authorization.status === 'valid') return;
    const challenge = recordsOf(authorization.challenges).find(({ type }) => type === 'dns-01');
    if (!challenge) throw new AcmeError('CA offered no dns-01 challenge');
    const name = asRecord(authorization.identifier).value;
    const record = `_acme-challenge.${name}`;
    const value = sha256(`${challenge.token}.${sha256(JSON.stringify(this.publicKey))}`);
    console.log(`[acme] DNS-01 for ${name}: asking for the TXT record`);
    await hook.setTxt(record, value);
    try {
      await delay(this.options.propagationDelayMs ?? 0, undefined, { ref: false });
      await this.post(String(challenge.url), {});
      await this.poll(authorizationUrl, 'authorization', ({ status }) => status === 'valid');
    } finally {
      await hook.clearTxt(record, value).catch((error: unknown) => {
        console.log(`[acme] TXT clear failed (left for the backend's own sweep): ${errorText(error)}`);
      });
    }
  }

  /** Returns the URL of the account for this key. The authority creates the account if necessary. */
  private async openAccount(url: string): Promise<string> {
    const { headers } = await this.post(url, { termsOfServiceAgreed: true });
    if (!headers.location) throw new AcmeError('newAccount returned no Location');
    return headers.location;
  }

  private async directory(): Promise<JsonRecord> {
    if (this.urls !== null) return this.urls;
    const { status, body } = await this.request(this.options.directoryUrl, 'GET');
    if (status !== 200) throw new AcmeError(`directory ${status}`, null, status);
    this.urls = parseJson(body);
    return this.urls;
  }

  /** Reads an object repeatedly until `isDone` returns true for it. */
  private async poll(
    url: string,
    what: string,
    isDone: (object: JsonRecord) => boolean,
  ): Promise<JsonRecord> {
    const { pollTimeoutMs = POLL_TIMEOUT_MS, pollIntervalMs = POLL_INTERVAL_MS } = this.options;
    const deadline = Date.now() + pollTimeoutMs;
    for (;;) {
      const { headers, body } = await this.post(url, null);
      const object = parseJson(body);
      if (isDone(object)) return object;
      if (object.status === 'invalid') throw invalid(what, object);
      if (Date.now() >= deadline) throw new AcmeError(`${what} still ${object.status} after polling`);
      const wanted = retryAfterSec(headers);
      const pauseMs = wanted === null ? pollIntervalMs : Math.min(wanted * 1000, MAX_POLL_INTERVAL_MS);
      await delay(pauseMs, undefined, { ref: false });
    }
  }

  /** Sends a signed request. Without a payload, it only reads. */
  private async post(url: string, payload: JsonRecord | null, accept?: string): Promise<AcmeResponse> {
    for (let retries = 0; ; retries++) {
      const body = await this.signed(url, payload);
      const answer = await this.request(url, 'POST', body, {
        'content-type': 'application/jose+json',
        ...(accept && { accept }),
      });
      if (answer.status < 400) return answer;
      const { type, detail } = readProblem(answer.body);
      if (type !== `${PROBLEM}badNonce` || retries === MAX_NONCE_RETRIES)
        throw new AcmeError(`${url}: ${answer.status} ${type ?? ''} ${detail}`.trim(), type, answer.status);
    }
  }

  private async signed(url: string, payload: JsonRecord | null): Promise<string> {
    const whose = this.accountUrl === null ? { jwk: this.publicKey } : { kid: this.accountUrl };
    const header = base64url(JSON.stringify({ alg: 'ES256', nonce: await this.freshNonce(), url, ...whose }));
    const content = payload === null ? '' : base64url(JSON.stringify(payload));
    const key = { key: this.options.accountKey, dsaEncoding: 'ieee-p1363' } as const;
    const signature = sign('sha256', Buffer.from(`${header}.${content}`), key).toString('base64url');
    return JSON.stringify({ protected: header, payload: content, signature });
  }

  private async freshNonce(): Promise<string> {
    if (this.nonce === null) await this.request(String((await this.directory()).newNonce), 'HEAD');
    const { nonce } = this;
    this.nonce = null;
    if (nonce === null) throw new AcmeError('no Replay-Nonce from newNonce');
    return nonce;
  }

  /** Resolves with the response, whatever its status. */
  private request(
    url: string,
    method: string,
    body = '',
    headers: Record<string, string> = {},
  ): Promise<AcmeResponse> {
    return new Promise((resolve, reject) => {
      const asked = request(url, {
        method,
        agent: false,
        timeout: IDLE_LIMIT_MS,
        headers: { 'user-agent': USER_AGENT, 'content-length': Buffer.byteLength(body), ...headers },
      });
      asked.on('timeout', () => asked.destroy(new Error(`ACME request timed out: ${url}`)));
      asked.on('error', reject);
      asked.on('response', (response) => {
        const nonce = response.headers['replay-nonce'];
        if (typeof nonce === 'string') this.nonce = nonce;
        const chunks: Buffer[] = [];
        response.on('data', (chunk: Buffer) => chunks.push(chunk));
        response.on('error', reject);
        response.on('end', () =>
          resolve({
            status: response.statusCode ?? 0,
            headers: response.headers,
            body: Buffer.concat(chunks),
          }),
        );
      });
      asked.end(body);
    });
  }
}

function invalid(what: string, { error, challenges }: JsonRecord): AcmeError {
  const own = asRecord(error);
  const ofChallenge = asRecord(recordsOf(challenges).find((challenge) => challenge.error)?.error);
  const detail = textOrNull(own.detail) ?? textOrNull(ofChallenge.detail);
  return new AcmeError(`${what} invalid${detail === null ? '' : `: ${detail}`}`, textOrNull(own.type));
}

function readProblem(body: Buffer): { type: string | null; detail: string } {
  const text = body.toString('utf8');
  const problem = orNull(() => asRecord(JSON.parse(text)));
  if (problem === null) return { type: null, detail: text.slice(0, 200) };
  return { type: textOrNull(problem.type), detail: textOrNull(problem.detail) ?? '' };
}

function parseJson(body: Buffer): JsonRecord {
  return asRecord(JSON.parse(body.toString('utf8')));
}

function recordsOf(value: unknown): JsonRecord[] {
  return Array.isArray(value) ? value.map(asRecord) : [];
}

/** Returns null when the header is missing or contains a date. */
function retryAfterSec(headers: IncomingHttpHeaders): number | null {
  const seconds = numberOrNull(headers['retry-after']);
  return seconds !== null && seconds > 0 ? seconds : null;
}

function sha256(text: string): string {
  return createHash('sha256').update(text).digest('base64url');
}

function base64url(text: string): string {
  return Buffer.from(text).toString('base64url');
}
