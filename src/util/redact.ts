/** Hides secrets in texts. Every log line, stored error message and logged command line passes through `redact`. */

const HIDDEN = '…';
const MIN_SECRET_LENGTH = 8;
const secrets = new Set<string>();

/** Registers a secret that no pattern below recognises, such as a refresh token. It is hidden wherever it appears. */
export function registerSecret(value: string | null | undefined): void {
  if (value && value.length >= MIN_SECRET_LENGTH) secrets.add(value);
}

/** Removes an expired secret, so that `redact` need not search for it any more. */
export function forgetSecret(value: string | null | undefined): void {
  if (value) secrets.delete(value);
}

// Every pattern must be fast on very long lines: one that searches to the end from every position would block the agent.
const PATTERNS: [RegExp, string][] = [
  [/\beyJ[\w-]{1,2000}\.[\w-]+(?:\.[\w-]*)?/g, HIDDEN], // access tokens
  [/\bv1\.[\w-]{16,}\.[\w-]{16,}/g, HIDDEN], // direct tickets
  [/\bBearer\s+[^\s"',]+/gi, `Bearer ${HIDDEN}`],
  [/\b[0-9a-f]{64}\b/g, HIDDEN], // LAN tokens and device keys
  [/:\/\/[^\s/?#"]+@/g, `://${HIDDEN}@`], // the user name and password in a URL, which may contain an "@"
  [/(\/tve\/<redacted>\/[\w-]{1,48}\/r\/)[^\s"']+/g, `$1${HIDDEN}`], // a provider's address with its tokens, encoded
];

export function redact(text: string): string {
  let safe = redactTveSecret(text);
  for (const secret of secrets) safe = safe.replaceAll(secret, HIDDEN);
  for (const [pattern, replacement] of PATTERNS) safe = safe.replace(pattern, replacement);
  return safe.replace(/[^\s"'<>]+/g, withoutQuery);
}

/** Hides the secret in the paths of the relay for TV networks. */
export function redactTveSecret(text: string): string {
  return text.replace(/\/tve\/[^/\s"']+/g, '/tve/<redacted>');
}

/** Hides the query of a URL or path. A question mark after a slash counts as its start. */
function withoutQuery(word: string): string {
  const start = word.indexOf('?', word.indexOf('/') + 1);
  if (start < 0 || !word.includes('/')) return word;
  return word.slice(0, start) + word.slice(start).replace(/\?[^)]+/g, `?${HIDDEN}`);
}
