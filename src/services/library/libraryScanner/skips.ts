/** Counts the files that a scan ignored, by reason. */
import { extname, resolve } from 'node:path';

export type SkipCounts = ReturnType<typeof emptySkipCounts>;
export type SkipReason = keyof SkipCounts;

export interface SkipSummary {
  total: number;
  byReason: SkipCounts;
  /** How many files of each unsupported extension there were, in the order of their first appearance. */
  unsupportedExtensions: Map<string, number>;
  /** The first 200 ignored files. */
  sample: { source_path: string; reason: SkipReason; ext?: string }[];
}

/** What a walk found in one enabled library folder. */
export interface FolderReport {
  path: string;
  /** False for a folder that was not scanned, for example because its drive is unplugged. */
  healthy: boolean;
  problem: string | null;
  discovered: number;
  skipped: SkipCounts;
}

/** What a scan of the folders found besides the videos. */
export interface ScanAccount {
  skips: SkipSummary;
  folders: FolderReport[];
  /** What could not be read, or may be on an unplugged drive. Items at or below these paths are not deleted. */
  unread: Set<string>;
  /** The paths in `unread` that contain files although their drive may be unplugged. */
  doubtful: Set<string>;
  /** The paths of existing recordings that the scan ignored. Their items are not deleted either. */
  inUse: Set<string>;
}

const SKIP_SAMPLE_MAX = 200;
const MAX_EXTENSIONS_NAMED = 4;

const WORDING: readonly [SkipReason, string][] = [
  ['unsupported_extension', 'unsupported type'],
  ['too_small', 'too small'],
  ['partial_download', 'still downloading'],
  ['outside_folder', 'outside the folder'],
  ['being_recorded', 'recording now'],
  ['already_imported', 'already in the library'],
  ['unreadable', 'unreadable'],
];

export function emptySkipCounts() {
  return {
    unsupported_extension: 0,
    too_small: 0,
    partial_download: 0,
    outside_folder: 0,
    being_recorded: 0,
    already_imported: 0,
    unreadable: 0,
  };
}

export function emptySkips(): SkipSummary {
  return { total: 0, byReason: emptySkipCounts(), unsupportedExtensions: new Map(), sample: [] };
}

/** Counts one ignored file or folder. */
export function recordSkip(
  { skips, unread }: ScanAccount,
  report: FolderReport | null,
  path: string,
  reason: SkipReason,
): void {
  const ext = reason === 'unsupported_extension' ? extname(path).toLowerCase() || '(none)' : undefined;
  skips.total += 1;
  skips.byReason[reason] += 1;
  if (report) report.skipped[reason] += 1;
  if (ext) skips.unsupportedExtensions.set(ext, (skips.unsupportedExtensions.get(ext) ?? 0) + 1);
  if (skips.sample.length < SKIP_SAMPLE_MAX)
    skips.sample.push({ source_path: path, reason, ...(ext && { ext }) });
  if (reason === 'unreadable') unread.add(resolve(path));
}

/** Returns one line such as "3 files ignored: 1 unsupported type (.mpg), 2 too small"; null when there were none. */
export function describeSkips(skips?: SkipSummary | null): string | null {
  if (!skips?.total) return null;
  const parts = WORDING.flatMap(([reason, wording]) => {
    const count = skips.byReason[reason];
    if (count === 0) return [];
    if (reason !== 'unsupported_extension') return `${count} ${wording}`;
    const byNumber = [...skips.unsupportedExtensions].sort(([, a], [, b]) => b - a);
    const named = byNumber.slice(0, MAX_EXTENSIONS_NAMED).map(([ext]) => ext);
    return `${count} ${wording}${count === 1 ? '' : 's'} (${named.join(' ')})`;
  });
  return `${skips.total} file${skips.total === 1 ? '' : 's'} ignored: ${parts.join(', ')}`;
}
