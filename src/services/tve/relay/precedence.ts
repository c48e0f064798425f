/** Says who comes first when the provider of a playlist allows the household no further connection. */
import { liveDemandFor } from '../../live/streamer.js';
import { isInEndPadding } from '../../recording/nextStep.js';
import type { ActiveRecording } from '../../recording/recorder.js';
import { getActiveRecordings } from '../../recording/recorder.js';

/** Why a channel is received. The higher number comes first. `PADDING` is that of a recording, before or after its programme. */
export const UNWATCHED = 0;
export const WATCHED = 1;
export const PADDING = 2;
export const PROGRAMME = 3;

/** Returns true if the channel with the first address comes before the other one. Of two recordings, the one that began first does. */
export function precedes(url: string, otherUrl: string): boolean {
  const [importance, other] = [importanceOf(url), importanceOf(otherUrl)];
  if (importance !== other || importance < PADDING) return importance > other;
  return recordedSince(url) < recordedSince(otherUrl);
}

/** Returns the highest of the reasons for which the channel with this address is received. */
export function importanceOf(url: string): number {
  const recordings = recordingsOf(url);
  if (recordings.length > 0) return recordings.every(isPadding) ? PADDING : PROGRAMME;
  const demand = liveDemandFor(url); // undefined for a tile of the multiview
  return demand === undefined || demand.by === 'viewer' ? WATCHED : UNWATCHED;
}

/** Ends the recordings of a channel whose programme is over, as at their planned end. */
export function endPadding(url: string): void {
  for (const recording of recordingsOf(url)) {
    if (!isInEndPadding(recording.programme, Date.now())) continue;
    console.log(`[tve] "${recording.title}" is over — its end padding gives way to another programme`);
    recording.end();
  }
}

/** Returns when the first part of the recording began, in epoch ms: the provider may have interrupted it since. */
function recordedSince(url: string): number {
  const begun = recordingsOf(url).map(({ programme }) => programme.attempts[0]?.begunAtMs ?? Infinity);
  return Math.min(...begun);
}

function recordingsOf(url: string): ActiveRecording[] {
  return getActiveRecordings().filter(({ streamUrl }) => streamUrl === url);
}

function isPadding({ programme }: ActiveRecording): boolean {
  const nowMs = Date.now();
  return Date.parse(programme.schedule.startTime) > nowMs || isInEndPadding(programme, nowMs);
}
