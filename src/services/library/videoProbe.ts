/** Reads the facts about a video file that the library lists. */
import { parse } from 'node:path';
import { getAgentId } from '../core/userConfig.js';
import { decide } from './directPlay.js';
import { codecOf, probeMedia } from './mediaProbe.js';

export interface DiscoveredFile {
  /** The path below the library folder, with links not resolved. */
  source_path: string;
  size_bytes: number;
}

/** The facts about a video, without its path. */
export interface ProbedVideo {
  size_bytes: number;
  container: string | null;
  video_codec: string | null;
  audio_codec: string | null;
  duration_seconds: number | null;
  direct_play_web: boolean;
  direct_play_native: boolean;
  title_raw: string;
  /** True when ffprobe could not read the file. Not sent to the backend. */
  probe_failed: boolean;
}

/** One video as it is sent to the backend. */
export interface LibraryItemPayload extends Omit<ProbedVideo, 'probe_failed'> {
  /** The film or series named in the `.nfo` files. */
  nfo_tmdb_ref?: string;
  source_path: string;
  /** The id of this installation. Two computers of a household can share one device row. */
  origin_agent: string;
}

/** Files with broken time stamps can report a duration of years. */
const MAX_PLAUSIBLE_DURATION_SEC = 24 * 3600;

/** Returns the facts about a video. If ffprobe cannot read it, only its name and size are set. Never rejects. */
export async function probeVideoFile(
  { source_path, size_bytes }: DiscoveredFile,
  signal?: AbortSignal,
): Promise<ProbedVideo> {
  const facts = await probeMedia(source_path, signal).catch(() => null);
  const [container, video, audio, durationSec] = facts
    ? [facts.container, codecOf(facts, 'video'), codecOf(facts, 'audio'), facts.durationSec]
    : [null, null, null, null];
  const verdict = decide(container, video, audio);
  return {
    size_bytes,
    container,
    video_codec: video,
    audio_codec: audio,
    duration_seconds: plausibleDurationSec(durationSec === null ? null : Math.round(durationSec)),
    direct_play_web: verdict.web,
    direct_play_native: verdict.native,
    title_raw: titleFromPath(source_path),
    probe_failed: facts === null,
  };
}

export function itemPayload(sourcePath: string, probed: ProbedVideo): LibraryItemPayload {
  const { probe_failed: _, ...facts } = probed;
  return { source_path: sourcePath, origin_agent: getAgentId(), ...facts };
}

/**
 * Returns the duration, or null if it is impossible: longer than a day or, for a capture that ran `wallClockBoundSec`,
 * longer than that plus a quarter and 15 minutes.
 */
export function plausibleDurationSec(sec: number | null, wallClockBoundSec?: number): number | null {
  const boundSec = Number(wallClockBoundSec) > 0 ? Number(wallClockBoundSec) : Infinity;
  const limitSec = Math.min(MAX_PLAUSIBLE_DURATION_SEC, boundSec * 1.25 + 900);
  return sec !== null && Number.isFinite(sec) && sec >= 0 && sec <= limitSec ? sec : null;
}

export function titleFromPath(path: string): string {
  return parse(path).name;
}
