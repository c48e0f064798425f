/** The one redaction that every log line, kept error text and printed command line passes. */

const HIDDEN = '…';
const MIN_SECRET_LENGTH = 8;
const secrets = new Set<string>();

/** Names a secret that no pattern recognises (a refresh token, a credential); it is hidden wherever it appears. */
export function registerSecret(value: string | null | undefined): void {
  if (value && value.length >= MIN_SECRET_LENGTH) secrets.add(value);
}

/** For secrets that change all the time: one that no longer opens anything need not be looked for in every line. */
export function forgetSecret(value: string | null | undefined): void {
  if (value) secrets.delete(value);
}

const PATTERNS: [RegExp, string][] = [
  [/\beyJ[\w-]+\.[\w-]+(?:\.[\w-]*)?/g, HIDDEN], // access tokens
  [/\bv1\.[\w-]{16,}\.[\w-]{16,}/g, HIDDEN], // direct tickets
  [/\bBearer\s+[^\s"',]+/gi, `Bearer ${HIDDEN}`],
  [/\b[0-9a-f]{64}\b/g, HIDDEN], // LAN tokens and device keys
  [/([a-z][a-z0-9+.-]*:\/\/)[^\s/?#"'@]+@/gi, `$1${HIDDEN}@`], // user names and passwords of an address
  [/((?:[a-z][a-z0-9+.-]*:\/\/|\/)[^\s?"'<>]*)\?[^\s"'<>)]+/gi, `$1?${HIDDEN}`], // queries
  [/(\/tve\/)[^/\s"']+/g, `$1${HIDDEN}`], // the path secret of the provider relay
];

export function redact(text: string): string {
  let safe = text;
  for (const secret of secrets) safe = safe.replaceAll(secret, HIDDEN);
  for (const [pattern, replacement] of PATTERNS) safe = safe.replace(pattern, replacement);
  return safe;
}
