/** Checks which relay can be used, and logs what is wrong with the others. */
import { HttpStatusError, httpGetJson } from '../../../util/httpGet.js';
import { asRecord, errorText } from '../../../util/records.js';

/**
 * The kind of a failed check. `classifyHealthFailure` derives it from a thrown error, except
 * `unhealthy_body`, which `checkHealth` reports for a reply that arrived. `noteFailure` compares
 * kinds to decide whether to log.
 */
export type HealthFailure =
  | 'tls_untrusted'
  | 'tls_to_plaintext'
  | 'tls_handshake'
  | 'timeout'
  | 'dns'
  | 'bad_status'
  | 'unhealthy_body'
  | 'unreachable';

interface RelayHealth {
  attachments: number;
  maxAttachments: number;
}

/**
 * Relays are checked one after another, so each silent one ahead of a working one adds up to this
 * time: three of them delay the connection by about 9 s.
 */
const HEALTH_TIMEOUT_MS = 3000;

const UNTRUSTED_CERTIFICATE: ReadonlySet<unknown> = new Set([
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'CERT_HAS_EXPIRED',
  'ERR_TLS_CERT_ALTNAME_INVALID',
]);
/** The TLS error messages for a server that does not use TLS. */
const PLAINTEXT_ANSWER = /packet length too long|wrong version number|unknown protocol/i;

/** The last failure of each relay, so that the same failure is logged only once. */
const failures = new Map<string, HealthFailure>();

/** Returns the first relay in the list that works and is not full, or null. */
export async function pickRelayHost(hosts: readonly string[]): Promise<string | null> {
  // One at a time, because the order of the list is the order of preference. A later relay is
  // asked only when those before it failed or are full.
  for (const host of hosts) {
    const health = await checkHealth(host);
    if (health === null) continue;
    const { attachments, maxAttachments } = health;
    if (attachments < maxAttachments) return host;
    console.log(`[relay] ${host} is full (${attachments}/${maxAttachments})`);
  }
  return null;
}

/** Returns the base URL of a relay. The list contains host names, or URLs with a scheme. */
export function hostToBase(host: string): string {
  // Callers append `/health` or `/attach`, so a trailing slash would be doubled.
  const named = host.trim().replace(/\/+$/, '');
  return /^https?:\/\//i.test(named) ? named : `https://${named}`;
}

export function classifyHealthFailure(failure: unknown): HealthFailure {
  const { code } = asRecord(failure);
  if (UNTRUSTED_CERTIFICATE.has(code)) return 'tls_untrusted';
  // `String` is needed because an error may have no code. It then becomes "undefined", which
  // matches no prefix.
  if (code === 'EPROTO' || String(code).startsWith('ERR_SSL_'))
    return PLAINTEXT_ANSWER.test(errorText(failure)) ? 'tls_to_plaintext' : 'tls_handshake';
  if (code === 'ETIMEDOUT') return 'timeout';
  if (code === 'ENOTFOUND' || code === 'EAI_AGAIN') return 'dns';
  return failure instanceof HttpStatusError ? 'bad_status' : 'unreachable';
}

/**
 * The switch has no default, so a new kind of failure does not type-check until it has a message
 * here.
 */
export function healthFailureMessage(host: string, failure: HealthFailure): string {
  const base = hostToBase(host);
  switch (failure) {
    case 'tls_untrusted':
      return `${host}: is up on ${base} but its certificate does not verify — Caddy is probably serving its internal self-signed cert because ACME has not issued yet. Check the Caddy log for the ACME challenge, and that ${host} resolves publicly on 80 and 443.`;
    case 'tls_to_plaintext':
      return `${host}: answered PLAINTEXT HTTP on ${base} — the box is up, we asked it the wrong way. TREVIK_RELAY_HOSTS carries no scheme, so https:// was assumed. Start Caddy (docker compose --profile tls up -d), or set http://${host} deliberately.`;
    case 'tls_handshake':
      return `${host}: refused the TLS handshake on ${base} — the box is up and speaking TLS, but not to us. Usually the name: a cert issued for the DNS name while TREVIK_RELAY_HOSTS carries the bare IP. Point TREVIK_RELAY_HOSTS at the same name the certificate was issued for.`;
    case 'timeout':
      return `${host}: health check timed out (${base}) — check the firewall on 443.`;
    case 'dns':
      return `${host}: does not resolve (${base}) — check the A/AAAA record.`;
    case 'bad_status':
      return `${host}: answered ${base}/health with a non-200 — something is in front of the relay.`;
    case 'unhealthy_body':
      return `${host}: /health answered 200 but did not say ok:true — relay is up but unwell.`;
    case 'unreachable':
      return `${host}: unreachable at ${base} — nothing accepted the connection.`;
  }
}

/**
 * Turns every failure into null, so that `pickRelayHost` can go on to the next relay. It must not
 * reject: `dial` clears `isChoosing` only after the choice has returned, and starts no attempt
 * while it is set.
 */
async function checkHealth(host: string): Promise<RelayHealth | null> {
  try {
    const { ok, attachments, maxAttachments } = asRecord(
      await httpGetJson(`${hostToBase(host)}/health`, HEALTH_TIMEOUT_MS),
    );
    if (ok !== true) return noteFailure(host, 'unhealthy_body');
    // `delete` returns true only if a failure was stored, so a recovery is logged once. The same
    // failure is logged again if it comes back later.
    if (failures.delete(host)) console.log(`[relay] ${host}: health check recovered`);
    // A relay that reports no numbers counts as not full, because 0 is less than `Infinity`.
    return {
      attachments: typeof attachments === 'number' ? attachments : 0,
      maxAttachments: typeof maxAttachments === 'number' ? maxAttachments : Infinity,
    };
  } catch (error) {
    return noteFailure(host, classifyHealthFailure(error));
  }
}

function noteFailure(host: string, failure: HealthFailure): null {
  // Compared before the new kind is stored. The sequence timeout, timeout, dns logs two lines, not
  // three.
  if (failures.get(host) !== failure) console.warn(`[relay] ${healthFailureMessage(host, failure)}`);
  failures.set(host, failure);
  return null;
}
