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

// No pattern may look ahead without a limit from every place: on a very long line that would halt the agent.
const PATTERNS: [RegExp, string][] = [
  [/\beyJ[\w-]{1,2000}\.[\w-]+(?:\.[\w-]*)?/g, HIDDEN], // access tokens
  [/\bv1\.[\w-]{16,}\.[\w-]{16,}/g, HIDDEN], // direct tickets
  [/\bBearer\s+[^\s"',]+/gi, `Bearer ${HIDDEN}`],
  [/\b[0-9a-f]{64}\b/g, HIDDEN], // LAN tokens and device keys
  [/:\/\/[^\s/?#"]+@/g, `://${HIDDEN}@`], // user names and passwords of an address; either may hold an "@"
  [/(\/tve\/)[^/\s"']+/g, `$1${HIDDEN}`], // the path secret of the provider relay
  [/(\/tve\/…\/[\w-]{1,48}\/r\/)[^\s"']+/g, `$1${HIDDEN}`], // a provider's address with its tokens, encoded
];

export function redact(text: string): string {
  let safe = text;
  for (const secret of secrets) safe = safe.replaceAll(secret, HIDDEN);
  for (const [pattern, replacement] of PATTERNS) safe = safe.replace(pattern, replacement);
  return safe.replace(/[^\s"'<>]+/g, withoutQuery);
}

/** A question mark behind a slash begins the query of an address or a path. */
function withoutQuery(word: string): string {
  const start = word.indexOf('?', word.indexOf('/') + 1);
  if (start < 0 || !word.includes('/')) return word;
  return word.slice(0, start) + word.slice(start).replace(/\?[^)]+/g, `?${HIDDEN}`);
}
