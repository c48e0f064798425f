/**
 * Remembers which channels have started successfully. ffmpeg then needs to examine less of the input before
 * it starts.
 */
import { join } from 'node:path';
import { shell } from '../../shell/index.js';
import { asRecord, isRecord } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';

export type ProbeKind = 'short' | 'long';

export interface VideoGeometry {
  width: number;
  height: number;
  pixFmt: string | null;
}

export interface ProbeEntry {
  /** The time of the last successful start. */
  resolvedAt: number;
  geometry: VideoGeometry | null;
}

/** How much of the input ffmpeg examines, in microseconds and bytes. */
const BUDGETS: Record<ProbeKind, { analyzeDuration: string; probeSize: string }> = {
  long: { analyzeDuration: '2000000', probeSize: '5000000' },
  short: { analyzeDuration: '500000', probeSize: '1000000' },
};
const MAX_ENTRIES = 500;
const FILE_VERSION = 1;
/** Matches ffmpeg's complaint that it examined too little to learn the picture's size. */
const GEOMETRY_COMPLAINT =
  /invalid frame dimensions|unspecified size|dimensions not set|width or height|could not open encoder|error while opening encoder|could not find codec parameters/i;

const cache = createStateFile({
  path: () => join(shell().lifecycle.userDataDir, 'probe-cache.json'),
  parse: parseCache,
  toText: (channels) => JSON.stringify({ version: FILE_VERSION, channels: Object.fromEntries(channels) }),
  onWriteError: (error) => console.warn('[probeCache] could not persist', error),
});

export function probeKindFor(channel: string): ProbeKind {
  return cache.load().has(channel) ? 'short' : 'long';
}

export function probeArgs(kind: ProbeKind): string[] {
  const { analyzeDuration, probeSize } = BUDGETS[kind];
  return ['-analyzeduration', analyzeDuration, '-probesize', probeSize];
}

export function probeEntry(channel: string): ProbeEntry | null {
  return cache.load().get(channel) ?? null;
}

export function dropProbeEntry(channel: string): void {
  const known = cache.load();
  if (known.delete(channel)) cache.save(known);
}

/**
 * Returns true when a start failed because of the short probe, so that it is worth one more attempt with the
 * long one.
 */
export function onStartFailed(start: {
  kind: ProbeKind;
  tunerRefused: boolean;
  ended: 'killed' | 'exited';
  stderrTail: readonly string[];
}): boolean {
  if (start.kind !== 'short' || start.tunerRefused) return false;
  return start.ended === 'killed' || start.stderrTail.some((line) => GEOMETRY_COMPLAINT.test(line));
}

/** Returns true when a successful start brings facts that the entry does not have yet. */
export function onStartPublished(
  kind: ProbeKind,
  existing: ProbeEntry | null,
  seen: VideoGeometry | null,
): boolean {
  return kind === 'long' || existing === null || (seen !== null && existing.geometry === null);
}

export function recordProbeSuccess(
  channel: string,
  kind: ProbeKind,
  seen: VideoGeometry | null,
  now = Date.now(),
): void {
  const known = cache.load();
  const existing = known.get(channel) ?? null;
  if (!onStartPublished(kind, existing, seen)) return;
  known.set(channel, { resolvedAt: now, geometry: seen ?? existing?.geometry ?? null });
  const oldestFirst = [...known].sort(([, a], [, b]) => a.resolvedAt - b.resolvedAt);
  for (const [old] of oldestFirst.slice(0, Math.max(0, known.size - MAX_ENTRIES))) known.delete(old);
  cache.save(known);
}

/** Returns the picture's size from ffmpeg's description of an input stream, or null. */
export function parseVideoGeometry(line: string): VideoGeometry | null {
  const video = /Stream #\d+:\d+.*?Video:(.*)/.exec(line)?.[1];
  if (video === undefined) return null;
  const size = /(?:^|[ ,])(\d{2,5})x(\d{2,5})(?=[ ,[]|$)/.exec(video);
  const width = Number(size?.[1] ?? 0);
  const height = Number(size?.[2] ?? 0);
  if (width === 0 || height === 0) return null;
  const pixFmt = /, *([a-z0-9_]+)(?=[(, ])/.exec(video)?.[1];
  return { width, height, pixFmt: pixFmt && pixFmt !== 'none' && !/^\d/.test(pixFmt) ? pixFmt : null };
}

function parseCache(content: unknown): Map<string, ProbeEntry> {
  const channels = new Map<string, ProbeEntry>();
  for (const [channel, stored] of Object.entries(asRecord(asRecord(content).channels))) {
    if (!isRecord(stored) || typeof stored.resolvedAt !== 'number') continue;
    channels.set(channel, { resolvedAt: stored.resolvedAt, geometry: readGeometry(stored.geometry) });
  }
  return channels;
}

function readGeometry(raw: unknown): VideoGeometry | null {
  const { width, height, pixFmt } = asRecord(raw);
  const isSize = (value: unknown): value is number => Number.isInteger(value) && Number(value) > 0;
  if (!isSize(width) || !isSize(height)) return null;
  return { width, height, pixFmt: typeof pixFmt === 'string' ? pixFmt : null };
}
