/** Formats numbers of bytes for the user, in decimal units. */

export const BYTES_PER_GB = 1e9;
export const BYTES_PER_TB = 1e12;
/** The size of a recorded hour, as long as no recording has been measured. */
export const ASSUMED_BYTES_PER_HOUR = 6e9;
export const GB_PER_RECORDED_HOUR = ASSUMED_BYTES_PER_HOUR / BYTES_PER_GB;

/** Returns a size such as "942.7 GB". */
export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes < 0) return '—';
  if (bytes >= BYTES_PER_TB) return `${(bytes / BYTES_PER_TB).toFixed(1)} TB`;
  if (bytes >= BYTES_PER_GB) return `${(bytes / BYTES_PER_GB).toFixed(1)} GB`;
  return `${Math.round(bytes / 1e6)} MB`;
}

/** Returns the size of a file, also for small files. `zero` is the text for an empty file or an unknown size. */
export function formatFileSize(bytes: number | null | undefined, options: { zero?: string } = {}): string {
  if (bytes === null || bytes === undefined || !Number.isFinite(bytes) || bytes <= 0)
    return options.zero ?? '';
  if (bytes >= BYTES_PER_TB) return `${(bytes / BYTES_PER_TB).toFixed(2)} TB`;
  if (bytes >= BYTES_PER_GB) return `${(bytes / BYTES_PER_GB).toFixed(1)} GB`;
  if (bytes >= 1e6) return `${Math.round(bytes / 1e6)} MB`;
  if (bytes >= 1e3) return `${Math.round(bytes / 1e3)} KB`;
  return `${Math.round(bytes)} B`;
}

export function formatGb(gb: number): string {
  return formatBytes(gb * BYTES_PER_GB);
}

/** Returns how many hours of recordings fit into the free space, rounded to one decimal. */
export function hoursRemaining(freeBytes: number, bytesPerHour = ASSUMED_BYTES_PER_HOUR): number {
  if (!Number.isFinite(freeBytes) || freeBytes < 0) return 0;
  if (!Number.isFinite(bytesPerHour) || bytesPerHour <= 0) return 0;
  return Math.round((freeBytes / bytesPerHour) * 10) / 10;
}

/** Returns the sentence about free space. `bytesPerHour` is the size of a recorded hour, measured if possible. */
export function formatSpace(freeBytes: number, bytesPerHour: number): string {
  const hours = Math.floor(hoursRemaining(freeBytes, bytesPerHour));
  const size = formatBytes(freeBytes);
  if (hours < 1) return `Under an hour of recording left (${size})`;
  if (hours < 24) return `About ${hours} hr of recording left (${size})`;
  const days = Math.floor(hours / 24);
  return `${size} free · about ${days} ${days === 1 ? 'day' : 'days'} of recording`;
}

export function formatSpaceFromGb(freeGb: number, gbPerHour: number): string {
  return formatSpace(freeGb * BYTES_PER_GB, gbPerHour * BYTES_PER_GB);
}
