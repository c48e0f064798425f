/** Holds the one multiview session. */
import type { ChildProcess } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SlotRect } from './layouts.js';
import { LAYOUTS } from './layouts.js';
import type { Slot } from './slot.js';
import type { SpeedMeter } from './speedMeter.js';
import type { StartGate } from './startGate.js';
import type { TileServer } from './tileServer.js';

export interface CompositeSession {
  /** A key of `LAYOUTS`. */
  layout: string;
  /** One for each rectangle of the layout, in the same order. */
  slots: Slot[];
  gate: StartGate;
  tileServer: TileServer;
  /** The session's temporary folder. */
  baseDir: string;
  /** How many composites have been started. Each has a folder of its own. */
  epoch: number;
  epochStartedAt: number;
  composite: ChildProcess | null;
  /** When a player last asked for anything. */
  lastAccess: number;
  startedAt: number;
  changingLayout: boolean;
  speed: SpeedMeter;
  timers: NodeJS.Timeout[];
}

/** A player needs this many segments to start. */
export const SEGMENTS_TO_PLAY = 3;

let session: CompositeSession | null = null;

export function currentSession(): CompositeSession | null {
  return session;
}

export function setSession(next: CompositeSession | null): void {
  session = next;
}

export function rectsOf({ layout }: CompositeSession): readonly SlotRect[] {
  return LAYOUTS.get(layout) ?? [];
}

export function isCompositeActive(): boolean {
  return session !== null;
}

/** Returns the folder with the playlists and segments. It changes with the layout. */
export function getCompositeDir(): string | null {
  return session && epochDir(session);
}

/** Returns the folder into which the present composite writes. */
export function epochDir({ baseDir, epoch }: CompositeSession): string {
  return join(baseDir, `epoch${epoch}`);
}

/** A player has asked for something. Without that, the session ends after a while. */
export function touchComposite(): void {
  if (session !== null) session.lastAccess = Date.now();
}

/** Returns true when a tile shows a playlist or a TV provider's channel. */
export function compositeHasM3uSlot(): boolean {
  return session?.slots.some(({ channel, consumesTuner }) => channel !== null && !consumesTuner) ?? false;
}

/** Returns the number of segments in the video playlist; -1 when there is none. */
export function compositeSegmentCount(): number {
  if (session === null) return -1;
  try {
    return readFileSync(join(epochDir(session), 'stream_0.m3u8'), 'utf8').split('#EXTINF').length - 1;
  } catch {
    return -1;
  }
}

export function isCompositePlaylistReady(): boolean {
  return compositeSegmentCount() >= SEGMENTS_TO_PLAY;
}
