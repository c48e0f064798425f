/** Reduces a map to `limit` entries. Removes all entries that are not live first, and then the oldest ones. */
export function trimMap<K, V>(map: Map<K, V>, limit: number, isLive: (value: V) => boolean): void {
  if (map.size <= limit) return;
  for (const [key, value] of map) if (!isLive(value)) map.delete(key);
  for (const key of map.keys()) {
    if (map.size <= limit) return;
    map.delete(key);
  }
}
