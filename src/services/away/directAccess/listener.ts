/** Runs the direct listener on the user's port, with the certificate that fits. */
import { X509Certificate } from 'node:crypto';
import { config } from '../../../config.js';
import { errorCode } from '../../util/records.js';
import { wildcardName } from '../acmeClient.js';
import type { DirectCertPair } from '../directCert.js';
import { loadAcmeCert, loadOrCreateSelfSigned } from '../directCert.js';
import type { DirectListener } from '../directServer.js';
import { startDirectServer } from '../directServer.js';
import { armed, arming, getDirectCredentials, noteDirectActivity } from './arming.js';
import { changed } from './changes.js';

interface Listening {
  listener: DirectListener | null;
  /** Why there is no listener, when there should be one. */
  error: string | null;
  /** When to try again to open the port. */
  retryAt: number | null;
  /** What the listener presents; kept while there is none. */
  serving: DirectCertPair | null;
}

interface ListenerHooks {
  onDied(listener: DirectListener, error: Error): void;
  /** The home's own address on the internet: requests from inside can come back from it. */
  publicAddress(): string | null;
}

const REBIND_MS = 60_000;

export const listening: Listening = { listener: null, error: null, retryAt: null, serving: null };

/** True while viewers can be served on this port. */
export function isServing(port: number): boolean {
  return armed() && listening.listener?.port === port;
}

/** Afterwards the listener runs on this port, or there is none and `error` says why. */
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
    if (listening.serving !== pair) present(listening.serving); // one was issued meanwhile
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

/** Presents a certificate that has just been issued; connections that are open keep theirs. */
export function adoptCert(pair: DirectCertPair): void {
  if (listening.serving?.facts.fingerprint256 === pair.facts.fingerprint256) return;
  listening.serving = pair;
  present(pair);
  console.log(`[direct] now serving the ${pair.source} certificate ${pair.facts.fingerprint256}`);
}

/** Returns the issued certificate when it is for this direct id. */
export function loadCertFor(directId: string | null): DirectCertPair | null {
  const pair = loadAcmeCert();
  if (pair === null || directId === null) return null;
  const names = new X509Certificate(pair.certPem).subjectAltName?.split(', ') ?? [];
  return names.includes(`DNS:${wildcardName(directId)}`) ? pair : null;
}

function present({ keyPem, certPem }: DirectCertPair): void {
  listening.listener?.setCertificate(keyPem, certPem);
}
