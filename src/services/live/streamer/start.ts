/**
 * Adds a request to the channel's running stream, or starts the encoder that all viewers of the channel
 * share.
 */

import { join } from 'node:path';
import { config } from '../../../config.js';
import { getSurroundSound, getUserConfig } from '../../core/userConfig.js';
import { surroundAudioEnabled } from '../../media/audioArgs.js';
import { activeHwPipeline } from '../../media/hwPipeline.js';
import { startMediaProcess } from '../../media/mediaProcess.js';
import { liveAudioFilter } from '../../tuners/channelLoudness.js';
import type { StreamSource } from '../../tuners/channelSourceMap.js';
import { otaFallbackSource } from '../../tuners/channelSourceMap.js';
import { getPrimaryDevice } from '../../tuners/deviceCache.js';
import { hasUsableSound, isMpeg2Channel } from '../../tuners/deviceClient.js';
import { bypassProxy } from '../../tuners/proxyBypass.js';
import type { Occupancy } from '../../tuners/tunerChoice.js';
import { describeTune } from '../../tuners/tunerChoice.js';
import { tunerStreamUrl } from '../../tuners/tunerUrl.js';
import { getMaxConcurrentStreams, mayTakeFromOthers, TunerUse, tunerUses } from '../../tuners/tunerUse.js';
import { trackPossibleRelease } from '../possibleReleases.js';
import { isSpeculative, prewarmAfterJoin } from '../prewarm.js';
import type { ProbeKind } from '../probeCache.js';
import { probeKindFor } from '../probeCache.js';
import { feedEncoder, hasRawSession, rawFeedUrl } from '../rawPassthrough.js';
import { admitTuner, assertStartable, isTakingOver, shortageOf } from './admission.js';
import { buildLadderArgs, buildSingleArgs } from './encoderArgs.js';
import type { JoinDecision } from './joinRule.js';
import { decideJoin } from './joinRule.js';
import type { PreparedFolder } from './liveBuffer.js';
import { discardStreamFolder, inTurn, nextSegmentOf, prepareFolder } from './liveBuffer.js';
import { SINGLE_VARIANT_PLAYLIST_NAME, variantPlaylistName } from './playlists.js';
import type { QualityName } from './quality.js';
import { abrLadderEnabled, QUALITY_LADDER } from './quality.js';
import { ensureCleanupTimer, stopStream, tunerUserOf, WARM_STREAM_TTL_MS } from './release.js';
import type { SegmentCadence } from './segmentCadence.js';
import { cadenceFor, FAST_TUNE, HLS_SEGMENT_SEC, listSizeFor } from './segmentCadence.js';
import { cancelRetry, currentStream } from './startFailures.js';
import type { LiveStreamEntry, StereoReason } from './state.js';
import { activeStreams, isInterrupted, isWarm } from './state.js';
import { otherStreamConsumers } from './streamConsumers.js';
import { superviseStart } from './supervision.js';
import { streamWindowSec, timeshiftWindowSec } from './timeshiftWindow.js';

export interface StreamTuning {
  /** The device's busy tuners, read immediately before; null or missing when unknown. */
  deviceBusy?: Occupancy;
  /** True when the request's path may not carry `best`. */
  capped?: boolean;
  /** Set when a viewer asks for a lower quality because the connection is slow: the viewer's consumer key. */
  downshiftFor?: string | null;
  segmentSec?: number;
  /** True to start with short segments, for a quick first picture at home. */
  warmupStart?: boolean;
  /** True when no viewer has chosen the channel yet. */
  prewarm?: boolean;
  /** True when the player supports surround sound. */
  surround?: boolean;
  /** True when the device must choose the tuner, because it refused the one that was named. */
  forceAuto?: boolean;
  /** Returns false when the stream is no longer needed. Asked when the drive has answered, which can take long. */
  isWanted?(): boolean;
}

interface StartRequest {
  channel: string;
  deviceIp: string;
  quality: QualityName;
  source: StreamSource;
  tuning: StreamTuning;
  mayRaiseQuality: boolean;
}

interface StartOrder extends StartRequest {
  /** Set when a surround stream is restarted in stereo for a browser. */
  stereoWhy: StereoReason | null;
  /** When the encoder was stopped whose picture this one continues; null for a new stream. */
  replacedAt: number | null;
  /** Set when another encoder of the channel is replaced, also one without a picture yet. Its tuner is null if unknown. */
  replaces: { tuner: number | null } | null;
  handoverRetries: LiveStreamEntry['handoverRetries'];
  wasRefusedBesideFreeTuner: boolean;
}

bypassProxy(['127.0.0.1']); // ffmpeg reads raw sessions and provider channels from this computer

/** The segment length in each folder. All segments of a playlist must have the same length. */
const folderSegmentSec = new Map<string, number>();

/**
 * Returns the media playlist of the channel's stream and starts the stream if necessary, without waiting for
 * the first segment. Returns null when nobody wants the stream any more. Rejects when the stream is refused; nothing has
 * changed then.
 */
export async function startStream(
  channel: string,
  deviceIp: string,
  quality: QualityName = 'auto',
  mayRaiseQuality = true,
  source: StreamSource = otaFallbackSource(channel),
  tuning: StreamTuning = {},
): Promise<string | null> {
  const request: StartRequest = { channel, deviceIp, quality, source, tuning, mayRaiseQuality };
  const joined = joinStream(request);
  if (joined !== null) return joined;
  return inTurn(channel, async () => {
    assertStartable(channel, source);
    const folder = await prepareFolder(channel, rungsOf(quality)?.length ?? null);
    let playlist: string | null = null;
    try {
      // Another request may have started the channel in the meantime.
      if (tuning.isWanted?.() !== false)
        playlist = joinStream(request) ?? playlistOf(replaceStream(request, folder));
      return playlist;
    } finally {
      if (playlist === null && folder.continued === null) discardStreamFolder(channel, folder.hlsDir);
    }
  });
}

/** Joins the channel's running stream, and returns its playlist. Returns null when a new encoder is needed. */
function joinStream(request: StartRequest): string | null {
  const { channel, quality, tuning } = request;
  const running = currentStream(channel);
  if (!running || hasMoved(running, request)) return null;
  const decision = decide(running, request);
  if (decision.kind !== 'join') return null;
  if (quality !== running.quality) {
    console.log(`[streamer:${channel}] ${running.quality} serves a request for ${quality} — ${decision.why}`);
  }
  addViewer(channel, running, tuning.prewarm === true);
  return playlistOf(running);
}

/** Returns true when the stream has broken off and its channel has a new web address. The old one would be tried again in vain. */
function hasMoved(running: LiveStreamEntry, { channel, source }: StartRequest): boolean {
  const hasBrokenOff = !activeStreams.has(channel) || isInterrupted(running);
  return hasBrokenOff && !source.consumesTuner && source.url !== running.webUrl;
}

/** Starts an encoder, in place of the channel's running one if there is one. */
function replaceStream(request: StartRequest, folder: PreparedFolder): LiveStreamEntry {
  const { channel, tuning } = request;
  const running = currentStream(channel);
  const order: StartOrder = {
    ...request,
    ...replacing(running),
    stereoWhy: null,
    handoverRetries: null,
    wasRefusedBesideFreeTuner: false,
  };
  if (running) {
    const decision = decide(running, request);
    console.log(`[streamer:${channel}] ${decision.why}`);
    if (decision.kind === 'respawn') order.quality = decision.quality;
    if (running.surround && !tuning.surround) order.stereoWhy = 'browser_joined';
    // A start that waits for its retry is replaced, but its segments remain.
    if (activeStreams.has(channel)) stopForNext(channel, running);
  }
  const started = begin(order, folder);
  if (running) started.breakWatchUntil = running.breakWatchUntil;
  return started;
}

/** Stops the channel's encoder, so that another one can start. Throws when that one could not have the tuner at once. */
function stopForNext(channel: string, { tunerUse }: LiveStreamEntry): void {
  if (tunerUse?.tuner === null && mayTakeFromOthers(tunerUse.user)) throw shortageOf(channel);
  stopStream(channel);
}

/** Returns what a new encoder must know about the one that it replaces. */
function replacing(old: LiveStreamEntry | undefined): Pick<StartOrder, 'replacedAt' | 'replaces'> {
  return {
    // One that was itself replacing another has no segments yet, but the channel's viewers have had a picture.
    replacedAt: old && (old.hasSegments || old.replacedAt !== null) ? Date.now() : null,
    replaces: old ? { tuner: old.tunerUse?.tuner ?? null } : null,
  };
}

function decide(running: LiveStreamEntry, request: StartRequest): JoinDecision {
  const { channel, quality, tuning, mayRaiseQuality } = request;
  return decideJoin(
    { ...running, warm: isWarm(running) },
    {
      quality,
      mayRaise: mayRaiseQuality,
      capped: tuning.capped === true,
      surround: tuning.surround === true,
      prewarm: tuning.prewarm === true,
      others: tuning.downshiftFor ? otherStreamConsumers(channel, tuning.downshiftFor) : null,
    },
  );
}

/**
 * Adds a viewer to a running stream. A stream that was kept or pre-warmed becomes a normal one. A pre-warm proves no viewer, so
 * it does not prolong a normal stream, whose viewer may have vanished.
 */
function addViewer(channel: string, entry: LiveStreamEntry, requestIsPrewarm: boolean): void {
  if (requestIsPrewarm && !isSpeculative({ ...entry, warm: isWarm(entry) })) return;
  const now = Date.now();
  const since = (at: number | null) => Math.round((now - (at ?? now)) / 1000);
  const { prewarm, promoted } = prewarmAfterJoin({ ...entry, warm: isWarm(entry) }, requestIsPrewarm);
  if (isWarm(entry)) {
    console.log(`[streamer:${channel}] warm stream reused after ${since(entry.warmSince)}s — no cold tune`);
  }
  if (promoted) {
    console.log(
      `[streamer:${channel}] pre-warmed stream promoted by a real request after ${since(entry.prewarmSince)}s — analysed and counted from now`,
    );
  }
  entry.prewarmSince = prewarm ? (entry.prewarmSince ?? now) : null;
  entry.prewarm = prewarm;
  entry.warmSince = null;
  entry.warmPollLogged = false;
  entry.lastAccess = now;
}

/**
 * Starts an encoder and registers its stream. This function must not await anything: two starts could
 * otherwise count the same tuner as free.
 */
function begin(order: StartOrder, prepared: PreparedFolder): LiveStreamEntry {
  const { channel, deviceIp, quality, source, tuning } = order;
  assertStartable(channel, source);
  const input = chooseInput(order);
  const folder = describeFolder(order, prepared);
  const sound = chooseSound(order);
  const probe = folder.rungs === null ? probeKindFor(channel) : 'long';
  const args = encoderArgs(order, { ...input, ...folder, ...sound, probe });
  const child = startMediaProcess('ffmpeg', args, {
    logTag: '[streamer]',
    // When ffmpeg shortens a playlist that it continues, it looks for the old segments in its working folder.
    cwd: folder.hlsDir,
    isWebInput: !source.consumesTuner,
    onErrorLine: (line) => noteErrorLine(line),
  });

  const now = Date.now();
  const { tuner } = input;
  const prewarm = tuning.prewarm === true;
  const entry: LiveStreamEntry = {
    process: child,
    hlsDir: folder.hlsDir,
    rungCount: folder.rungs?.length ?? null,
    quality,
    firstSegment: prepared.continued?.next ?? folder.startNumber,
    hasSegments: prepared.continued !== null,
    segmentSec: folder.cadence.steadySec,
    windowSec: folder.windowSec,
    probe,
    ...sound,
    createdAt: now,
    replacedAt: order.replacedAt,
    isRestarting: false,
    resumedAt: null,
    lastAccess: now,
    warmSince: null,
    warmHoldMs: WARM_STREAM_TTL_MS,
    warmPollLogged: false,
    prewarm,
    prewarmSince: prewarm ? now : null,
    breakWatchUntil: null,
    handoverRetries: order.handoverRetries,
    wasRefusedBesideFreeTuner: order.wasRefusedBesideFreeTuner,
    startupWatchdog: null,
    lastProgressAt: null,
    lastProgressValue: -1,
    intentionalStop: false,
    consumesTuner: source.consumesTuner,
    webUrl: source.consumesTuner ? null : source.url,
    viaRaw: input.viaRaw,
    tunerUse: null,
    releaseTuner: () => {},
    restart: (isWanted, change) =>
      inTurn(channel, async () => {
        entry.isRestarting = true;
        const nextFolder = await prepareFolder(channel, entry.rungCount).finally(() => {
          entry.isRestarting = false;
        });
        if (!isWanted()) return;
        if (activeStreams.get(channel) === entry) stopForNext(channel, entry);
        const { prewarm, stereoWhy, handoverRetries, wasRefusedBesideFreeTuner } = entry;
        const { warmSince, warmHoldMs, breakWatchUntil } = entry;
        const nextTuning = { ...tuning, deviceBusy: null, prewarm, ...change };
        // An encoder that has received the channel leaves its tuner to the next one. One that was refused never had it.
        const replaced = entry.lastProgressAt === null ? {} : replacing(entry);
        const attempts = { handoverRetries, wasRefusedBesideFreeTuner };
        // The channel may have broken off because the device has another address now.
        const device = source.consumesTuner ? { deviceIp: getPrimaryDevice()?.ip ?? deviceIp } : {};
        const nextOrder = { ...order, ...replaced, ...attempts, ...device, stereoWhy, tuning: nextTuning };
        const next = begin(nextOrder, nextFolder);
        Object.assign(next, { warmSince, warmHoldMs, breakWatchUntil });
      }),
  };
  const user = tunerUserOf(channel, entry);
  if (input.viaRaw) feedEncoder(channel, user);
  else if (source.consumesTuner) {
    entry.tunerUse = new TunerUse(user);
    entry.releaseTuner = entry.tunerUse.hold(deviceIp, tuner);
  }
  const noteErrorLine = superviseStart({
    channel,
    deviceIp,
    entry,
    isOwnTuner: tuner !== null && tuner === order.replaces?.tuner,
  });
  activeStreams.set(channel, entry);
  cancelRetry(channel);
  trackPossibleRelease(() => !isTakingOver(channel));
  ensureCleanupTimer();
  const place = entry.tunerUse ? ` on ${describeTune(tuner)}` : '';
  console.log(
    `[streamer] Started stream for channel ${channel}${place} → ${folder.playlist} (${tunerUses('live').length}/${getMaxConcurrentStreams()} tuners)`,
  );
  return entry;
}

interface StreamInput {
  streamUrl: string;
  viaRaw: boolean;
  tuner: number | null;
}

/** Chooses the encoder's input: a web address, the channel's raw session, or a tuner of its own. */
function chooseInput(order: StartOrder): StreamInput {
  const { channel, deviceIp, source, tuning, replaces } = order;
  if (!source.consumesTuner) return { streamUrl: source.url ?? '', viaRaw: false, tuner: null };
  if (hasRawSession(channel)) {
    console.log(`[streamer:${channel}] reading the channel's raw session — no second tuner`);
    return { streamUrl: rawFeedUrl(channel), viaRaw: true, tuner: null };
  }
  const { deviceBusy = null, forceAuto = false } = tuning;
  const ownTuner = replaces?.tuner ?? null;
  const { tuner, reason } = admitTuner({ channel, deviceIp, deviceBusy, forceAuto, ownTuner });
  console.log(`[streamer:${channel}] ${describeTune(tuner)} — ${reason}`);
  return { streamUrl: tunerStreamUrl(deviceIp, channel, tuner), viaRaw: false, tuner };
}

function encoderArgs(
  { channel, quality, source }: StartOrder,
  how: StreamInput & StreamFolder & { surround: boolean; probe: ProbeKind },
): string[] {
  const { rungs, cadence, windowSec, hlsDir } = how;
  const encode = {
    ...how,
    webSource: !source.consumesTuner,
    // Hardware decodes only MPEG-2 reliably, and the codec of a web source is not known in advance.
    hw: source.consumesTuner && isMpeg2Channel(channel) ? activeHwPipeline() : null,
    audioFilter: liveAudioFilter(channel),
  };
  if (rungs === null) {
    const hasSound = !source.consumesTuner || hasUsableSound(channel);
    return buildSingleArgs({ ...encode, quality, hasSound });
  }
  return buildLadderArgs({
    ...encode,
    rungs,
    listSize: listSizeFor(windowSec, cadence),
    segmentSec: cadence.steadySec,
    outputPattern: join(hlsDir, 'stream_%v.m3u8'),
  });
}

interface StreamFolder {
  hlsDir: string;
  playlist: string;
  /** Null for a single rendition. */
  rungs: readonly QualityName[] | null;
  startNumber: number;
  cadence: SegmentCadence;
  windowSec: number;
}

function describeFolder({ channel, quality, tuning }: StartOrder, folder: PreparedFolder): StreamFolder {
  const { hlsDir, isTight, continued } = folder;
  const rungs = rungsOf(quality);
  const appending = continued !== null;
  const asked = FAST_TUNE ? HLS_SEGMENT_SEC : (tuning.segmentSec ?? HLS_SEGMENT_SEC);
  const steadySec = (appending ? folderSegmentSec.get(hlsDir) : undefined) ?? asked;
  folderSegmentSec.set(hlsDir, steadySec);
  const warmupStart = tuning.warmupStart === true;
  return {
    hlsDir,
    rungs,
    playlist: join(hlsDir, rungs === null ? SINGLE_VARIANT_PLAYLIST_NAME : variantPlaylistName(0)),
    startNumber: continued?.first ?? nextSegmentOf(channel),
    cadence: cadenceFor({ steadySec, warmupStart, appending, ladder: rungs !== null }),
    windowSec: streamWindowSec(isTight, configuredWindowSec()),
  };
}

/** Returns null for a single rendition. */
function rungsOf(quality: QualityName): readonly QualityName[] | null {
  return abrLadderEnabled() ? QUALITY_LADDER[quality] : null;
}

function configuredWindowSec(): number {
  return timeshiftWindowSec(config.timeshiftMinutes, getUserConfig().timeshiftMinutes);
}

/**
 * Decides between surround and stereo. Surround requires a player that supports it and the user's setting.
 */
function chooseSound({ tuning, stereoWhy }: StartOrder): Pick<LiveStreamEntry, 'surround' | 'stereoWhy'> {
  if (!tuning.surround) return { surround: false, stereoWhy: stereoWhy ?? 'not_asked' };
  if (getSurroundSound() || surroundAudioEnabled()) return { surround: true, stereoWhy: null };
  return { surround: false, stereoWhy: 'setting_off' };
}

function playlistOf({ hlsDir, rungCount }: LiveStreamEntry): string {
  return join(hlsDir, rungCount === null ? SINGLE_VARIANT_PLAYLIST_NAME : variantPlaylistName(0));
}
