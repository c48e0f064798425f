/** Joins a request to the channel's running stream, or starts the one encoder that every viewer of it will share. */
import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { surroundAudioEnabled } from '../../core/audioArgs.js';
import { activeHwPipeline } from '../../core/hwPipeline.js';
import { resolveFfmpegBin } from '../../core/platform.js';
import { getSurroundSound, getUserConfig } from '../../core/userConfig.js';
import { liveAudioFilter } from '../../tuners/channelLoudness.js';
import type { StreamSource } from '../../tuners/channelSourceMap.js';
import { otaFallbackSource } from '../../tuners/channelSourceMap.js';
import type { Occupancy } from '../../tuners/tunerChoice.js';
import { describeTune, holdTuner } from '../../tuners/tunerChoice.js';
import { probeKindFor } from '../probeCache.js';
import { tunerStreamUrl } from '../tunerUrl.js';
import { getMaxConcurrentStreams, tunerStreamCount } from './accounting.js';
import { admitTuner, assertStartable } from './admission.js';
import { buildLadderArgs, buildSingleArgs } from './encoderArgs.js';
import { decideJoin } from './joinRule.js';
import {
  continuedStartNumber,
  getStreamOutputDir,
  reserveStartNumber,
  resolveStreamBase,
} from './liveBuffer.js';
import { SINGLE_VARIANT_PLAYLIST_NAME, variantPlaylistName } from './playlists.js';
import { prewarmAfterJoin } from './prewarm.js';
import { providers } from './providers.js';
import type { QualityName } from './quality.js';
import { abrLadderEnabled, QUALITY_LADDER } from './quality.js';
import { ensureCleanupTimer, stopStream, WARM_STREAM_TTL_MS } from './release.js';
import { cadenceFor, FAST_TUNE, HLS_SEGMENT_SEC, listSizeFor } from './segmentCadence.js';
import { disarmRetry } from './startFailures.js';
import type { LiveStreamEntry, StereoReason } from './state.js';
import { activeStreams, isWarm } from './state.js';
import { otherStreamConsumers } from './streamConsumers.js';
import { redactFor, superviseStart } from './supervision.js';
import { streamWindowSec, timeshiftWindowSec } from './timeshiftWindow.js';

export interface StreamTuning {
  /** The device's busy tuners, read just before; null or absent when unknown. */
  deviceBusy?: Occupancy;
  /** The request's path may not carry `best`. */
  capped?: boolean;
  /** The consumer key of a viewer whose path became slow. */
  downshiftFor?: string | null;
  segmentSec?: number;
  /** Begin with short segments, for a quick first picture at home. */
  warmupStart?: boolean;
  /** Nobody has chosen the channel yet. */
  prewarm?: boolean;
  /** The player can take surround sound. */
  surround?: boolean;
  /** The device shall choose the tuner: a named one refused. */
  forceAuto?: boolean;
}

interface StartOrder {
  channel: string;
  deviceIp: string;
  quality: QualityName;
  source: StreamSource;
  tuning: StreamTuning;
  /** Known already when a surround stream was restarted for a browser. */
  stereoWhy: StereoReason | null;
}

/** The length of a folder's segments: one playlist never mixes two. */
const folderSegmentSec = new Map<string, number>();

/**
 * The media playlist of the channel's stream, running or just started; the encoder works on in the background.
 * Throws the refusals of admission before anything is taken.
 */
export function startStream(
  channel: string,
  deviceIp: string,
  quality: QualityName = 'auto',
  mayRaiseQuality = true,
  source: StreamSource = otaFallbackSource(channel),
  tuning: StreamTuning = {},
): string {
  const order: StartOrder = { channel, deviceIp, quality, source, tuning, stereoWhy: null };
  const running = activeStreams.get(channel);
  if (running) {
    const decision = decideJoin(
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
    if (decision.kind === 'join') {
      if (quality !== running.quality) {
        console.log(
          `[streamer:${channel}] ${running.quality} serves a request for ${quality} — ${decision.why}`,
        );
      }
      joinStream(channel, running, tuning.prewarm === true);
      return playlistOf(running);
    }
    console.log(`[streamer:${channel}] ${decision.why}`);
    order.quality = decision.quality;
    if (running.surround && !tuning.surround) order.stereoWhy = 'browser_joined';
    stopStream(channel);
  }
  return playlistOf(begin(order));
}

/** Whoever asks for a stream takes it up: it is no longer held for a return, and no longer nobody's. */
function joinStream(channel: string, entry: LiveStreamEntry, requestIsPrewarm: boolean): void {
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
  Object.assign(entry, { prewarm, warmSince: null, warmPollLogged: false, lastAccess: now });
}

/**
 * Admits, spawns and registers a stream. Nothing here waits: two starts can never count the same tuner as free
 * nor be handed the same one.
 */
function begin(order: StartOrder): LiveStreamEntry {
  const { channel, deviceIp, quality, source, tuning } = order;
  assertStartable(channel, source);
  const viaRaw = source.consumesTuner && providers.rawFeed.has(channel);
  if (viaRaw) console.log(`[streamer:${channel}] reading the channel's raw session — no second tuner`);
  const takesTuner = source.consumesTuner && !viaRaw;
  let tuner: number | null = null;
  if (takesTuner) {
    const { deviceBusy = null, forceAuto = false } = tuning;
    const grant = admitTuner({ channel, deviceIp, deviceBusy, forceAuto });
    tuner = grant.tuner;
    console.log(`[streamer:${channel}] ${describeTune(tuner)} — ${grant.reason}`);
  }

  const folder = prepareFolder(order);
  const sound = chooseSound(order);
  const streamUrl = viaRaw
    ? providers.rawFeed.url(channel)
    : takesTuner
      ? tunerStreamUrl(deviceIp, channel, tuner)
      : (source.url ?? '');
  const encode = {
    streamUrl,
    webSource: !source.consumesTuner,
    hw: source.consumesTuner ? activeHwPipeline() : null, // what else a web source sends is not known in advance
    audioFilter: liveAudioFilter(channel),
    surround: sound.surround,
    startNumber: folder.startNumber,
  };
  const { hlsDir, cadence, windowSec, rungs } = folder;
  const probe = rungs === null ? probeKindFor(channel) : 'long';
  const args =
    rungs === null
      ? buildSingleArgs({ ...encode, quality, probe, cadence, windowSec, playlist: folder.playlist })
      : buildLadderArgs({
          ...encode,
          rungs,
          listSize: listSizeFor(windowSec, cadence),
          segmentSec: cadence.steadySec,
          outputPattern: join(hlsDir, 'stream_%v.m3u8'),
        });
  console.log(`[streamer] CMD: ${redactFor(source, [resolveFfmpegBin(), ...args].join(' '))}`);
  const child = spawn(resolveFfmpegBin(), args, { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });

  const now = Date.now();
  const prewarm = tuning.prewarm === true;
  const entry: LiveStreamEntry = {
    process: child,
    hlsDir,
    rungCount: rungs?.length ?? null,
    quality,
    cadence,
    segmentSec: cadence.steadySec,
    windowSec,
    probe,
    ...sound,
    createdAt: now,
    lastAccess: now,
    warmSince: null,
    warmHoldMs: WARM_STREAM_TTL_MS,
    warmPollLogged: false,
    prewarm,
    prewarmSince: prewarm ? now : null,
    breakWatchUntil: null,
    startupWatchdog: null,
    lastProgressAt: null,
    lastProgressValue: -1,
    intentionalStop: false,
    consumesTuner: source.consumesTuner,
    viaRaw,
    tuner,
    releaseTuner: tuner === null ? () => {} : holdTuner(deviceIp, tuner, `live ${channel}`),
  };
  const restart = (change = {}) => {
    const { prewarm, stereoWhy, warmSince, warmHoldMs, breakWatchUntil } = entry;
    const next = begin({ ...order, stereoWhy, tuning: { ...tuning, deviceBusy: null, prewarm, ...change } });
    Object.assign(next, { warmSince, warmHoldMs, breakWatchUntil });
  };
  superviseStart({ channel, entry, args, restart });
  activeStreams.set(channel, entry);
  disarmRetry(channel);
  ensureCleanupTimer();
  const place = takesTuner ? ` on ${describeTune(tuner)}` : '';
  console.log(
    `[streamer] Started stream for channel ${channel}${place} → ${folder.playlist} (${tunerStreamCount()}/${getMaxConcurrentStreams()} tuners)`,
  );
  return entry;
}

/** The channel's folder and how it will be written: on from where it stands when it holds a playlist. */
function prepareFolder({ channel, quality, tuning }: StartOrder) {
  const { fallback } = resolveStreamBase();
  const hlsDir = getStreamOutputDir(channel);
  mkdirSync(hlsDir, { recursive: true });
  const rungs = abrLadderEnabled() ? QUALITY_LADDER[quality] : null;
  const continued = continuedStartNumber(hlsDir, rungs?.length ?? null);
  const appending = continued !== null;
  const asked = FAST_TUNE ? HLS_SEGMENT_SEC : (tuning.segmentSec ?? HLS_SEGMENT_SEC);
  const steadySec = (appending ? folderSegmentSec.get(hlsDir) : undefined) ?? asked;
  folderSegmentSec.set(hlsDir, steadySec);
  const warmupStart = tuning.warmupStart === true;
  return {
    hlsDir,
    rungs,
    playlist: join(hlsDir, rungs === null ? SINGLE_VARIANT_PLAYLIST_NAME : variantPlaylistName(0)),
    startNumber: continued ?? reserveStartNumber(channel, hlsDir),
    cadence: cadenceFor({ steadySec, warmupStart, appending, ladder: rungs !== null }),
    windowSec: streamWindowSec(fallback, configuredWindowSec()),
  };
}

function configuredWindowSec(): number {
  return timeshiftWindowSec(process.env.TREVIK_TIMESHIFT_MIN, getUserConfig().timeshiftMinutes);
}

/** Surround sound needs a player that takes it and a household that wants it. */
function chooseSound({ tuning, stereoWhy }: StartOrder): Pick<LiveStreamEntry, 'surround' | 'stereoWhy'> {
  if (!tuning.surround) return { surround: false, stereoWhy: stereoWhy ?? 'not_asked' };
  if (getSurroundSound() || surroundAudioEnabled()) return { surround: true, stereoWhy: null };
  return { surround: false, stereoWhy: 'setting_off' };
}

function playlistOf({ hlsDir, rungCount }: LiveStreamEntry): string {
  return join(hlsDir, rungCount === null ? SINGLE_VARIANT_PLAYLIST_NAME : variantPlaylistName(0));
}
