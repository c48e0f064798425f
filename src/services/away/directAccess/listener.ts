/** Starts and stops the direct listener, and selects its certificate. */
import { X509Certificate } from 'node:crypto';
import { config } from '../../../config.js';
import { errorCode } from '../../../util/records.js';
import { wildcardName } from '../acmeClient.js';
import type { DirectCertPair } from '../directCert.js';
import { loadAcmeCert, loadOrCreateSelfSigned } from '../directCert.js';
import type { DirectListener } from '../directServer.js';
import { startDirectServer } from '../directServer.js';
import { armed, arming, getDirectCredentials, noteDirectActivity } from './arming.js';
import { changed } from './changes.js';

interface Listening {
  listener: DirectListener | null;
  /** Why the listener could not be started, or why it stopped. */
  error: string | null;
  /** When to try again to start it. */
  retryAt: number | null;
  /** The certificate of the listener, also after it was closed. */
  serving: DirectCertPair | null;
}

interface ListenerHooks {
  onDied(listener: DirectListener, error: Error): void;
  /** Returns the router's public address. Some routers show it as the source of requests from the home network. */
  publicAddress(): string | null;
}

const REBIND_MS = 60_000;

export const listening: Listening = { listener: null, error: null, retryAt: null, serving: null };

/** Returns whether viewers can connect to this port. */
export function isServing(port: number): boolean {
  return armed() && listening.listener?.port === port;
}

/** Starts the listener on this port and closes one on another port. Sets `listening.error` when that fails. */
export async function ensureListener(port: number, hooks: ListenerHooks): Promise<void> {
  if (listening.listener?.port === port) return;
  await closeListener();
  try {
    const selfSigned = await loadOrCreateSelfSigned();
    const pair = loadCertFor(arming.directId) ?? selfSigned;
    listening.serving = pair;
    const listener = await startDirectServer({
      port,
      keyPem: pair.keyPem,
      certPem: pair.certPem,
      getCredentials: getDirectCredentials,
      onActivity: noteDirectActivity,
      onBlocked: changed,
      onFatal: (error) => hooks.onDied(listener, error),
      extraExemptAddresses: () => [hooks.publicAddress()],
      devOrigins: config.isDev,
    });
    listening.listener = listener;
    listening.error = null;
    listening.retryAt = null;
    if (listening.serving !== pair) present(listening.serving); // a new certificate was issued in the meantime
  } catch (error) {
    const code = errorCode(error) ?? 'error';
    const why = code === 'EADDRINUSE' ? 'is in use by another program' : 'could not be opened';
    noteNoListener(`port ${port} ${why} (${code})`);
  }
}

export async function closeListener(): Promise<void> {
  const { listener } = listening;
  listening.listener = null;
  await listener?.close();
}

export function noteNoListener(why: string): void {
  const error = `listener: ${why}; nothing is forwarded`;
  if (error !== listening.error) console.error(`[direct] ${error}`);
  listening.error = error;
  listening.retryAt = Date.now() + REBIND_MS;
}

/** Uses this certificate for new connections. */
export function adoptCert(pair: DirectCertPair): void {
  if (listening.serving?.facts.fingerprint256 === pair.facts.fingerprint256) return;
  listening.serving = pair;
  present(pair);
  console.log(`[direct] now serving the ${pair.source} certificate ${pair.facts.fingerprint256}`);
}

/** Returns the stored certificate of the certificate authority if it is for this id, otherwise null. */
export function loadCertFor(directId: string | null): DirectCertPair | null {
  const pair = loadAcmeCert();
  if (pair === null || directId === null) return null;
  const names = new X509Certificate(pair.certPem).subjectAltName?.split(', ') ?? [];
  return names.includes(`DNS:${wildcardName(directId)}`) ? pair : null;
}

function present({ keyPem, certPem }: DirectCertPair): void {
  listening.listener?.setCertificate(keyPem, certPem);
}
