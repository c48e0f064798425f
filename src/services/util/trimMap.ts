/** Keeps a map that strangers can fill within `limit` entries: first the dead ones go, then the oldest. */
export function trimMap<K, V>(map: Map<K, V>, limit: number, isLive: (value: V) => boolean): void {
  if (map.size <= limit) return;
  for (const [key, value] of map) if (!isLive(value)) map.delete(key);
  for (const key of map.keys()) {
    if (map.size <= limit) return;
    map.delete(key);
  }
}
