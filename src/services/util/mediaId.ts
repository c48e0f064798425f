/** The one test that a recording, library or cache id may name a file or a folder. */

const SAFE_MEDIA_ID = /^[a-z0-9][a-z0-9._-]{0,127}$/i;

export function isSafeMediaId(id: unknown): id is string {
  return typeof id === 'string' && SAFE_MEDIA_ID.test(id) && !id.includes('..');
}
