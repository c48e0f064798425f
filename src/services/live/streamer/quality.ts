/**
 * Defines the qualities of live streams: their bit rates, their order, and which of them are allowed on which
 * path.
 */
import { config } from '../../../config.js';
import type { StreamPath } from '../../viewers/streamPath.js';

export type QualityName = 'best' | 'auto' | '1080p' | '720p' | '480p';

export interface QualityProfile {
  /** The software filter that scales down to the maximum size; null when the size stays. */
  scale: string | null;
  maxDims: { width: number; height: number } | null;
  bitrate: string;
  maxrate: string;
  bufsize: string;
  crf: number;
}

const cap = (width: number, height: number) => ({
  scale: `scale=w='min(${width},iw)':h=-2`,
  maxDims: { width, height },
});
const uncapped = { scale: null, maxDims: null };

export const QUALITY_PROFILES: Record<QualityName, QualityProfile> = {
  best: { ...uncapped, bitrate: '7000k', maxrate: '8000k', bufsize: '16000k', crf: 22 },
  auto: { ...uncapped, bitrate: '3000k', maxrate: '4000k', bufsize: '8000k', crf: 26 },
  '1080p': { ...cap(1920, 1080), bitrate: '4000k', maxrate: '5000k', bufsize: '10000k', crf: 26 },
  '720p': { ...cap(1280, 720), bitrate: '2000k', maxrate: '2500k', bufsize: '5000k', crf: 26 },
  '480p': { ...cap(854, 480), bitrate: '1000k', maxrate: '1200k', bufsize: '2400k', crf: 26 },
};

/** The order by maximum picture size. A later viewer may raise a running stream to a higher one. */
export const QUALITY_RANK: Record<QualityName, number> = {
  '480p': 1,
  '720p': 2,
  auto: 3,
  '1080p': 4,
  best: 5,
};

/** The renditions of an adaptive stream, highest quality first. */
export const QUALITY_LADDER: Record<QualityName, readonly QualityName[]> = {
  '480p': ['480p'],
  '720p': ['720p', '480p'],
  auto: ['auto', '720p', '480p'],
  '1080p': ['1080p', '720p', '480p'],
  best: ['best', '720p', '480p'],
};

/** Replaces `best` on paths where the amount of data matters. */
export const CAPPED_PATH_TOP: QualityName = 'auto';

export function pathMayCarryBest(path: StreamPath): boolean {
  return path === 'lan' || path === 'direct';
}

export function clampQualityForPath(quality: QualityName, path: StreamPath): QualityName {
  return quality === 'best' && !pathMayCarryBest(path) ? CAPPED_PATH_TOP : quality;
}

/**
 * Returns whether adaptive streams are enabled. The value is read on every call, so a change applies to the
 * next stream.
 */
export function abrLadderEnabled(): boolean {
  return config.abrLadder;
}
