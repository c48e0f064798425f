/** Describes the session for its players. */
import type { SlotRect } from './layouts.js';
import { CANVAS_H, CANVAS_W, LAYOUTS } from './layouts.js';
import type { CompositeSession } from './session.js';
import { compositeSegmentCount, currentSession, rectsOf, SEGMENTS_TO_PLAY } from './session.js';
import type { Slot } from './slot.js';
import { STRUGGLING_NOTE } from './speedMeter.js';

export type CompositeStatus = ReturnType<typeof getCompositeStatus>;

/** Tells players what this version can do. */
const COMPOSITE_CAPABILITIES = {
  /** Antenna and playlist channels may be mixed. */
  mixedSources: true,
  m3uTilesUseNoTuner: true,
  /** With a playlist channel in it, the picture is not sent over the relay or the backend. */
  m3uLocalOnly: true,
  /** `performance` says when this computer cannot keep up. */
  performanceNote: true,
  maxTiles: Math.max(...[...LAYOUTS.values()].map((rects) => rects.length)),
};
const PLAYLIST_READY_GRACE_MS = 30_000;

export function getCompositeStatus(now = Date.now()) {
  const session = currentSession();
  const segments = compositeSegmentCount();
  const error = session && sessionError(session, segments, now);
  return {
    active: session !== null,
    layout: session?.layout ?? null,
    canvas: { w: CANVAS_W, h: CANVAS_H },
    slots: session ? rectsOf(session).flatMap((rect, index) => slotStatus(session, rect, index, now)) : [],
    epoch: session?.epoch ?? 0,
    changingLayout: session?.changingLayout ?? false,
    playlistReady: segments >= SEGMENTS_TO_PLAY,
    segments,
    startedAtMs: session?.startedAt ?? null,
    healthy: error === null,
    error,
    mixedSources: true,
    capabilities: COMPOSITE_CAPABILITIES,
    performance: performanceOf(session, now),
  };
}

function slotStatus(session: CompositeSession, rect: SlotRect, index: number, now: number) {
  const slot = session.slots[index];
  if (slot === undefined) return []; // the layout is being changed
  const { channel, video, audio, feederAlive, failed } = slot;
  const { state, reason } = slot.health(now);
  return [
    {
      slot: index,
      channel,
      source: channel === null ? null : slot.consumesTuner ? 'ota' : 'm3u',
      ...rect,
      feederAlive,
      failed,
      audioRendition: `slot${index}`,
      health: state,
      reason,
      videoBytes: video.bytes,
      audioBytes: audio.bytes,
      lastVideoMsAgo: video.lastAtMs === 0 ? null : now - video.lastAtMs,
      videoHoldFrames: video.backlogLimit,
      videoSentQuanta: video.sentQuanta,
      videoDroppedQuanta: video.droppedQuanta,
      videoRepaidQuanta: video.repaidQuanta,
      videoDebtQuanta: video.debtQuanta,
      videoBufferedQuanta: video.bufferedQuanta(),
      audioDroppedQuanta: audio.droppedQuanta,
      audioRepaidQuanta: audio.repaidQuanta,
    },
  ];
}

function sessionError(session: CompositeSession, segments: number, now: number): string | null {
  const problems = session.slots.flatMap((slot) => problemOf(slot, now));
  if (problems.length > 0) return problems.join('; ');
  // Each composite gets the whole time. Otherwise a player that reloads after a change of layout would be refused.
  const waitedMs = now - session.epochStartedAt;
  if (segments >= SEGMENTS_TO_PLAY || session.changingLayout || waitedMs <= PLAYLIST_READY_GRACE_MS)
    return null;
  const published = `the composite has published ${Math.max(0, segments)} of the ${SEGMENTS_TO_PLAY} segments required`;
  return `no playable output ${(waitedMs / 1000).toFixed(1)}s after start — ${published}`;
}

function problemOf(slot: Slot, now: number): string[] {
  const { state, reason } = slot.health(now);
  const isBad = state === 'stalled' || state === 'failed';
  return isBad ? [`slot ${slot.index} (${slot.channel ?? 'unassigned'}): ${reason}`] : [];
}

/** Says whether this computer keeps up. Reading the meter also updates its verdict. */
function performanceOf(session: CompositeSession | null, now: number) {
  if (session === null || session.changingLayout)
    return { speed: null, dropRate: null, struggling: false, note: null };
  const { speed, dropRate, struggling } = session.speed.read(now);
  return {
    speed: speed && Number(speed.toFixed(2)),
    dropRate: dropRate && Number(dropRate.toFixed(3)),
    struggling,
    note: struggling ? STRUGGLING_NOTE : null,
  };
}
