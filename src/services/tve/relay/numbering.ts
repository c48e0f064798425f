/**
 * Keeps the numbers of a stream's segments growing. After a new harvest, the network may number its segments lower than
 * before. ffmpeg would then wait for the number that follows its last one, and a recording would stop growing.
 */
import { firstSegmentNumber } from '../../../util/firstSegmentNumber.js';

export interface Numbering {
  /** What is added to the network's numbers. */
  offset: number;
  /** The number after the last segment of the newest playlist. */
  next: number;
  /** The highest number that a playlist has announced so far, plus one. */
  end: number;
  /** When a playlist announced `end`, in milliseconds since the epoch. */
  endAt: number;
}

const NUMBER_TAG = '#EXT-X-MEDIA-SEQUENCE:';
const KEY_TAG = '#EXT-X-KEY:';
/** The playlist of another server of the network can be this many segments older than the last one. */
const MAX_LAG = 5;

/** Returns the playlist with numbers that continue those of earlier playlists. */
export function continueNumbers(
  playlist: string,
  previous: Numbering | null,
  now: number,
): { playlist: string; numbering: Numbering | null } {
  const durations = Array.from(playlist.matchAll(/^#EXTINF:([\d.]+)/gm), ([, seconds]) => Number(seconds));
  const count = durations.length;
  if (count === 0) return { playlist, numbering: previous };
  const first = firstSegmentNumber(playlist);
  let { offset, end, endAt } = previous ?? { offset: 0, end: 0, endAt: now };
  if (first + count + offset < end - MAX_LAG) {
    const windowMs = durations.reduce((sum, seconds) => sum + seconds, 0) * 1000;
    const missed = windowMs > 0 ? Math.round(((now - endAt) / windowMs) * count) : 0;
    offset = end + missed - first - count;
  }
  const next = first + count + offset;
  if (next > end) {
    end = next;
    endAt = now;
  }
  const numbering = { offset, next, end, endAt };
  if (offset === 0) return { playlist, numbering };
  const lines = withVectors(playlist.trimEnd().split('\n'), first);
  const [start = '', ...rest] = lines.filter((line) => !line.startsWith(NUMBER_TAG));
  return { playlist: `${[start, `${NUMBER_TAG}${first + offset}`, ...rest].join('\n')}\n`, numbering };
}

/**
 * A key without an initialisation vector takes the segment's number for it (RFC 8216, section 5.2). Writes the network's
 * number there before each segment.
 */
function withVectors(lines: readonly string[], first: number): string[] {
  let number = first;
  let key: string | null = null;
  return lines.flatMap((line) => {
    if (line.startsWith(KEY_TAG)) key = /METHOD=NONE|\bIV=/.test(line) ? null : line;
    if (line.startsWith('#')) return [line];
    const vector = number.toString(16).padStart(32, '0');
    number += 1;
    return key === null ? [line] : [`${key},IV=0x${vector}`, line];
  });
}
