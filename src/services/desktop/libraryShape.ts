/** Summarises the recordings for the details window: the latest folders, the totals and the free space. */
import { formatFileSize } from '../core/units.js';
import type { ListedRecording } from '../library/recentRecordings.js';
import type { FolderArtPlan, GradientStop } from './folderArt.js';
import { FOLDER_GRADIENT_STOPS, planFolderArt } from './folderArt.js';

export interface LibraryShape {
  /** The folders with the latest recordings, latest first. */
  folders: FolderTile[];
  totalRecordings: number;
  totalBytes: number;
  totalText: string;
  /** Rounded to one decimal; null when too few recordings have a known duration. */
  hoursRecorded: number | null;
  /** The free space of the recordings drive, for example "950.2 GB". */
  freeText: string | null;
  gradientStops: readonly GradientStop[];
}

/** All recordings with one title. */
export interface FolderTile {
  title: string;
  count: number;
  plan: FolderArtPlan;
  latestAtMs: number;
  sizeText: string;
}

type ShapedRecording = Pick<
  ListedRecording,
  'title' | 'atMs' | 'sizeBytes' | 'durationSec' | 'failed' | 'posterUrl'
>;

const MAX_FOLDERS = 4;
/** The hours are only shown when at least this share of the recordings has a known duration. */
const MIN_MEASURED_SHARE = 0.8;

export function buildLibraryShape(
  recordings: readonly ShapedRecording[],
  { maxFolders = MAX_FOLDERS, freeText = null }: { maxFolders?: number; freeText?: string | null } = {},
): LibraryShape {
  const kept = recordings.filter(({ failed }) => !failed);
  const byTitle = new Map<string, ShapedRecording[]>();
  for (const recording of kept) {
    const group = byTitle.get(recording.title);
    if (group) group.push(recording);
    else byTitle.set(recording.title, [recording]);
  }
  const totalBytes = sizeOf(kept);
  return {
    folders: [...byTitle.values()]
      .map((group) => group.sort((a, b) => b.atMs - a.atMs))
      .sort(([a], [b]) => (b?.atMs ?? 0) - (a?.atMs ?? 0))
      .slice(0, maxFolders)
      .map(tileOf),
    totalRecordings: kept.length,
    totalBytes,
    totalText: formatFileSize(totalBytes, { zero: '0 MB' }),
    hoursRecorded: hoursOf(kept),
    freeText,
    gradientStops: FOLDER_GRADIENT_STOPS,
  };
}

/** Returns a line such as "5 recordings · ≈ 12.5 h · 60.3 GB recordings · 950.2 GB free". */
export function librarySummaryLine(shape: LibraryShape): string {
  const { totalRecordings: count, hoursRecorded, totalText, freeText } = shape;
  return [
    `${count} recording${count === 1 ? '' : 's'}`,
    hoursRecorded !== null && `≈ ${hoursRecorded} h`,
    `${totalText} recordings`,
    freeText && `${freeText} free`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/** `recordings` are newest first. */
function tileOf(recordings: ShapedRecording[]): FolderTile {
  return {
    title: recordings[0]?.title ?? '',
    count: recordings.length,
    plan: planFolderArt(
      recordings.map(({ posterUrl }) => posterUrl ?? null),
      recordings.length,
    ),
    latestAtMs: recordings[0]?.atMs ?? 0,
    sizeText: formatFileSize(sizeOf(recordings), { zero: '0 MB' }),
  };
}

function sizeOf(recordings: readonly ShapedRecording[]): number {
  return recordings.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
}

function hoursOf(recordings: readonly ShapedRecording[]): number | null {
  const durations = recordings.map(({ durationSec = 0 }) => durationSec).filter((seconds) => seconds > 0);
  if (recordings.length === 0 || durations.length < recordings.length * MIN_MEASURED_SHARE) return null;
  const hours = durations.reduce((sum, seconds) => sum + seconds, 0) / 3600;
  return Math.round(hours * 10) / 10;
}
