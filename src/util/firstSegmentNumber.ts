/** Returns the number of the first segment in an HLS playlist. */
export function firstSegmentNumber(playlist: string): number {
  return Number(/^#EXT-X-MEDIA-SEQUENCE:(\d+)/m.exec(playlist)?.[1] ?? 0);
}
