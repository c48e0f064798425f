/** Checks whether the id of a recording, library item or cache entry is safe to use as a file or folder name. */

const SAFE_MEDIA_ID = /^[a-z0-9][a-z0-9._-]{0,127}$/i;

export function isSafeMediaId(id: unknown): id is string {
  return typeof id === 'string' && SAFE_MEDIA_ID.test(id) && !id.includes('..');
}
