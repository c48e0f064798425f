/** Supervises a starting encoder until its first segment exists, and decides what happens when it fails. */
import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../util/records.js';
import { utimes } from '../../core/drives.js';
import { activeHwPipeline, hasHardwareFailed } from '../../media/hwPipeline.js';
import { describeCommand, TROUBLE } from '../../media/mediaProcess.js';
import { isAtsc3Channel } from '../../tuners/deviceClient.js';
import type { TunerNeed } from '../../tuners/tunerChoice.js';
import {
  describeTune,
  HANDOVER_WAITS_MS,
  planTune,
  readTunerOccupancy,
  STATUS_LAG_MS,
  TUNER_BUSY_STDERR,
} from '../../tuners/tunerChoice.js';
import { isTunerChangingHands } from '../../tuners/tunerUse.js';
import { awaitIdleTuner, nextPossibleRelease } from '../possibleReleases.js';
import type { VideoGeometry } from '../probeCache.js';
import { dropProbeEntry, onStartFailed, parseVideoGeometry, recordProbeSuccess } from '../probeCache.js';
import { isTunerShortage, shortageOf } from './admission.js';
import {
  alignRungs,
  discardStreamFolder,
  highestSegmentOnDisk,
  ORPHAN_FOLDER_MS,
  rememberStream,
} from './liveBuffer.js';
import { clearStartupWatchdog, stopStream } from './release.js';
import { cancelRetry, getPendingRetry, recordStartFailure, scheduleRetry } from './startFailures.js';
import type { LiveStreamEntry } from './state.js';
import { activeStreams, isWarm, whenEncodersClosed } from './state.js';
import { isBufferPlayed, isRequested, whoRemains } from './streamConsumers.js';

export interface LiveStart {
  channel: string;
  /** The address of the tuner device; empty when the stream uses none. */
  deviceIp: string;
  entry: LiveStreamEntry;
  /** True for the tuner of the encoder that this one replaces. The device frees it soon. */
  isOwnTuner: boolean;
}

interface SupervisedStart extends LiveStart {
  /**
   * True when the tuner was in use a moment ago. A refusal then may only mean that the device has not freed
   * it yet.
   */
  handover: boolean;
  /**
   * The newest segment from before this encoder; null while an older encoder still writes into the folder.
   */
  highestBefore: number | null;
  /** When the drive last answered after a long wait. The encoder, which writes to it, has been waiting as long. */
  driveAwakeAt: number;
  tunerBusy: boolean;
  geometry: VideoGeometry | null;
  stderrTail: string[];
  /** The time of the last error line in the log, not counting the first lines of the encoder. */
  errorLoggedAt: number;
}

const FIRST_PROGRESS_GRACE_MS = 25_000;
const NO_PROGRESS_TIMEOUT_MS = 10_000;
const ABSOLUTE_STARTUP_CEILING_MS = 120_000;
const PROGRESS_CHECK_INTERVAL_MS = 1000;
/** ffmpeg reports progress at least with each segment, and gives up a silent source after 10 s. */
const SILENT_SOURCE_MS = 5000;
/** How long a channel that has broken off and cannot be received waits for its next attempt. */
const RECEPTION_RETRY_MS = 5000;
/** How long it is tried again for players that are paused or wait. After that, they hear that there is no signal. */
const LONGEST_RECEPTION_LOSS_MS = 120_000;
/** A provider that ends its stream sooner has sent a short film, for example one that says that the account has expired. */
const SHORT_FILM_MS = 10_000;
const STDERR_TAIL_LINES = 12;
const STDERR_LOGGED_LINES = 5;
/** While the signal is weak, an encoder reports many errors per second. They would soon replace the rest of the log. */
const ERROR_LOG_INTERVAL_MS = 10_000;
const LOG_CHUNK_CHARS = 320;

/**
 * Starts the supervision. Must be called before the stream is registered and before anything is awaited.
 * Returns the function that takes each line of the encoder's error output.
 */
export function superviseStart(live: LiveStart): (errorLine: string) => void {
  const { entry } = live;
  const { process: child } = entry;
  const start: SupervisedStart = {
    ...live,
    handover: entry.hasSegments || isTunerChangingHands() || entry.handoverRetries !== null,
    highestBefore: null,
    driveAwakeAt: 0,
    tunerBusy: false,
    geometry: null,
    stderrTail: [],
    errorLoggedAt: Number.NEGATIVE_INFINITY,
  };
  void takeOverFolder(start);

  // The output must be read in any case, because an encoder with a full pipe stops.
  child.stdout?.setEncoding('utf8').on('data', (chunk: string) => noteFfmpegProgress(entry, chunk));
  // `close` comes after the last error line; `exit` may come before it.
  child.on('close', (code, signal) => onEnd(start, code, signal));
  child.on('error', (error) => onSpawnError(start, error));
  entry.startupWatchdog = setInterval(() => checkStart(start), PROGRESS_CHECK_INTERVAL_MS).unref();
  let lineCount = 0;
  return (line) => noteErrorLine(start, line, ++lineCount);
}

/** Reads ffmpeg's progress report. Only a new maximum counts as progress. */
export function noteFfmpegProgress(
  stream: Pick<LiveStreamEntry, 'lastProgressAt' | 'lastProgressValue'>,
  chunk: string,
): void {
  const values = chunk
    .split('\n')
    .map((line) => Number(/^(?:out_time_ms|frame)= *(\d+)/.exec(line.trim())?.[1] ?? -1));
  const highest = Math.max(...values);
  if (highest <= stream.lastProgressValue) return;
  stream.lastProgressValue = highest;
  stream.lastProgressAt = Date.now();
}

/** Splits a text into pieces, because the log shortens long lines and command lines should be complete. */
export function chunkForLog(text: string, maxChars: number): string[] {
  if (!Number.isInteger(maxChars) || maxChars < 1) {
    throw new RangeError(`chunkForLog needs a positive integer maxChars, got ${maxChars}`);
  }
  const pieces = Math.max(1, Math.ceil(text.length / maxChars));
  return Array.from({ length: pieces }, (_, i) => text.slice(i * maxChars, (i + 1) * maxChars));
}

async function takeOverFolder(start: SupervisedStart): Promise<void> {
  const { entry } = start;
  const { hlsDir, rungCount } = entry;
  const olderClosed = whenEncodersClosed(hlsDir);
  await olderClosed;
  // The older encoder may have left its renditions at different segments. The new encoder reads their
  // playlists with its first output.
  if (olderClosed !== null && entry.lastProgressAt === null)
    await alignRungs(hlsDir, rungCount).catch((error) => console.warn(`[streamer] ${hlsDir}`, error));
  start.highestBefore = await highestSegmentOnDisk(hlsDir);
}

function noteErrorLine(start: SupervisedStart, line: string, count: number): void {
  const { channel, stderrTail } = start;
  if (start.entry.consumesTuner && TUNER_BUSY_STDERR.test(line)) start.tunerBusy = true;
  start.geometry ??= parseVideoGeometry(line);
  stderrTail.push(line);
  if (stderrTail.length > STDERR_TAIL_LINES) stderrTail.shift();
  if (count <= STDERR_LOGGED_LINES) {
    console.log(`[streamer:${channel}] ${line}`);
    return;
  }
  const now = Date.now();
  if (now - start.errorLoggedAt < ERROR_LOG_INTERVAL_MS || !TROUBLE.test(line)) return;
  start.errorLoggedAt = now;
  console.error(`[streamer:${channel}] ${line}`);
}

/** Resolves with true when the encoder has written a segment of its own. */
async function isPublished(start: SupervisedStart): Promise<boolean> {
  const { entry, highestBefore } = start;
  if (highestBefore === null) return false;
  return (await askDrive(start, highestSegmentOnDisk(entry.hlsDir))) > highestBefore;
}

/** Resolves when the encoder can write. A sleeping drive may answer questions from memory, but every change has to wait. */
async function waitForDrive(start: SupervisedStart): Promise<void> {
  const now = new Date();
  await askDrive(start, utimes(start.entry.hlsDir, now, now)).catch(() => {});
}

async function askDrive<Answer>(start: SupervisedStart, answer: Promise<Answer>): Promise<Answer> {
  const askedAt = Date.now();
  try {
    return await answer;
  } finally {
    if (Date.now() - askedAt >= PROGRESS_CHECK_INTERVAL_MS) start.driveAwakeAt = Date.now();
  }
}

async function checkStart(start: SupervisedStart): Promise<void> {
  const { channel, entry } = start;
  const stalledSince = () => Math.max(entry.lastProgressAt ?? Date.now(), start.driveAwakeAt);
  const isPlayed = entry.lastProgressAt !== null && (await isPublished(start));
  if (!isPlayed && Date.now() - stalledSince() >= NO_PROGRESS_TIMEOUT_MS) await waitForDrive(start);
  if (entry.startupWatchdog === null) return; // it has ended in the meantime
  const now = Date.now();
  if (isPlayed) {
    clearStartupWatchdog(entry);
    entry.hasSegments = true;
    if (entry.replacedAt !== null) entry.resumedAt = now;
    // The viewer has been waiting all this time, so the idle time starts only now.
    entry.lastAccess = now;
    if (isWarm(entry)) entry.warmSince = now;
    entry.handoverRetries = null;
    entry.wasRefusedBesideFreeTuner = false;
    recordProbeSuccess(channel, entry.probe, start.geometry);
    return;
  }
  const elapsed = now - entry.createdAt;
  const stalled = now - stalledSince();
  const seconds = (ms: number) => Math.round(ms / 1000);
  if (entry.lastProgressAt === null) {
    if (elapsed < FIRST_PROGRESS_GRACE_MS) return;
    failStart(start, `no output after ${seconds(elapsed)}s (no signal on mux?)`);
  } else if (stalled >= NO_PROGRESS_TIMEOUT_MS) {
    failStart(start, `output stalled for ${seconds(stalled)}s after ${seconds(elapsed)}s`);
  } else if (elapsed >= ABSOLUTE_STARTUP_CEILING_MS) {
    const reason = `Channel ${channel} did not publish a playlist within ${seconds(elapsed)}s despite producing output`;
    killStalledStart(start, reason, false);
  }
}

function failStart(start: SupervisedStart, what: string): void {
  const { channel, entry } = start;
  const reason = `Channel ${channel} unavailable — ${what}`;
  if (!isProbeAtFault(start, 'killed')) {
    killStalledStart(start, reason, true);
    return;
  }
  console.error(`[streamer:${channel}] ${reason} — killing FFmpeg`);
  stopStream(channel);
  void whenEncodersClosed(entry.hlsDir)?.then(retryWithLongProbe(start, reason));
}

/** Records the failure and stops the stream. The order matters, because a stop on request records nothing. */
function killStalledStart(start: SupervisedStart, reason: string, countTowardCooldown: boolean): void {
  const { channel, entry } = start;
  console.error(`[streamer:${channel}] ${reason} — killing FFmpeg`);
  if (isBufferNeeded(start)) {
    entry.process.kill('SIGKILL'); // the next attempt follows when it has ended
    return;
  }
  void hasHardwareFailed(); // for the next start
  recordStartFailure(channel, reason, countTowardCooldown);
  stopStream(channel);
}

function onEnd(start: SupervisedStart, code: number | null, signal: NodeJS.Signals | null): void {
  const { channel, entry } = start;
  if (entry.process.pid === undefined) return; // it was never started
  console.log(`[streamer:${channel}] FFmpeg exited — code=${code} signal=${signal}`);
  if (code !== 0 && !entry.intentionalStop) reportDeath(start);
  const wasStarting = entry.startupWatchdog !== null;
  forgetEncoder(start);
  if (entry.intentionalStop) return;
  rememberStream(channel, entry);
  const how = `FFmpeg exited (code=${code} signal=${signal})`;
  if (!wasStarting) continueForViewers(start);
  else if (entry.lastProgressAt === null) retryOrFail(start, how);
  else void retryUnlessPublished(start, how);
}

/** Retries a start that has failed, unless its first segments are there. The viewers wait while the drive is asked. */
async function retryUnlessPublished(start: SupervisedStart, how: string): Promise<void> {
  const { channel, entry } = start;
  let isPlayed = false;
  const settle = scheduleRetry(channel, entry, () => {
    cancelRetry(channel);
    if (isPlayed) continueForViewers(start);
    else retryOrFail(start, how);
  });
  isPlayed = await isPublished(start);
  settle();
}

/**
 * Keeps the segments of a stream that has broken off, for players that ask for the channel again. The encoder is also restarted
 * at once unless nobody is watching, because another channel could take the tuner before they ask.
 */
function continueForViewers(start: SupervisedStart): void {
  const { channel, entry } = start;
  setTimeout(() => discardStreamFolder(channel, entry.hlsDir), ORPHAN_FOLDER_MS).unref();
  const wasReceiving = Date.now() - (entry.lastProgressAt ?? 0) < SILENT_SOURCE_MS;
  const isMissed = isBufferNeeded(start) || (wasReceiving && whoRemains(channel) !== 'nobody');
  const isChannel = entry.consumesTuner || Date.now() - entry.createdAt > SHORT_FILM_MS;
  if (isMissed && isChannel) retryLater(start, 'restart for its viewers')();
}

function onSpawnError(start: SupervisedStart, error: Error): void {
  const { channel, entry } = start;
  console.error(`[streamer:${channel}] FFmpeg spawn error`, error);
  if (entry.process.pid !== undefined) return; // the encoder is running; only a signal could not be sent
  forgetEncoder(start);
  recordStartFailure(channel, `FFmpeg failed to spawn: ${error.message}`);
}

/**
 * Releases the tuner of an encoder that has ended, and removes its stream unless a newer encoder has replaced
 * it.
 */
function forgetEncoder({ channel, entry, tunerBusy }: SupervisedStart): void {
  clearStartupWatchdog(entry);
  entry.releaseTuner({ wasRefused: tunerBusy });
  entry.tunerUse?.leave();
  const current = activeStreams.get(channel);
  if (current === entry) activeStreams.delete(channel);
  else if (current) {
    console.warn(`[streamer:${channel}] exit from superseded FFmpeg — keeping successor's registry entry`);
  }
}

function retryOrFail(start: SupervisedStart, how: string): void {
  const { channel, entry, tunerBusy, handover } = start;
  const attempt = entry.handoverRetries ?? 0;
  const tuner = entry.tunerUse?.tuner ?? null;
  const delay = HANDOVER_WAITS_MS[attempt];
  const isFreedSoon = handover && delay !== undefined;
  if (tunerBusy && tuner !== null && !(start.isOwnTuner && isFreedSoon)) {
    console.warn(
      `[streamer:${channel}] ${describeTune(tuner)} refused the tune (busy) — retrying on /auto so the device can place it`,
    );
    entry.handoverRetries = handover ? attempt : null;
    const retry = retryLater(start, '/auto retry after a refused tuner', { forceAuto: true });
    setTimeout(retry, 0).unref();
  } else if (tunerBusy && isFreedSoon) {
    console.warn(
      `[streamer:${channel}] tuner still busy right after a reclaim — retrying in ${delay}ms (${attempt + 1}/${HANDOVER_WAITS_MS.length})`,
    );
    entry.handoverRetries = attempt + 1;
    setTimeout(retryLater(start, 'retry after reclaim'), delay).unref();
  } else if (tunerBusy && entry.viaRaw) {
    // The channel's raw session has ended in the meantime, so the encoder needs a tuner of its own.
    setTimeout(retryLater(start, 'retry without the raw session'), 0).unref();
  } else if (isProbeAtFault(start, 'exited')) {
    setTimeout(retryWithLongProbe(start, `${how} before a playlist`), 0).unref();
  } else if (tunerBusy) {
    void failRefusedStart(start, how);
  } else if (entry.consumesTuner && activeHwPipeline() !== null) {
    void retryInSoftwareOrFail(start, how);
  } else {
    failForGood(start, how);
  }
}

/** The viewers keep waiting while the hardware is tried. */
async function retryInSoftwareOrFail(start: SupervisedStart, how: string): Promise<void> {
  const { channel, entry } = start;
  const fail = scheduleRetry(channel, entry, () => {
    cancelRetry(channel);
    failForGood(start, how);
  });
  const canRetry = await hasHardwareFailed();
  if (canRetry && getPendingRetry(channel)?.entry === entry) retryLater(start, 'retry in software')();
  else fail();
}

/**
 * The device has refused the start. If it had a free tuner, the channel has no reception. Otherwise other programs at home use
 * tuners that the agent has counted as free. Then a stream that nobody watches gives way, or the channel fails without a
 * cooldown, so that it plays as soon as a tuner is free. Its viewers keep waiting meanwhile.
 */
async function failRefusedStart(start: SupervisedStart, how: string): Promise<void> {
  const { channel, entry, deviceIp } = start;
  let isFull = false;
  const fail = scheduleRetry(channel, entry, () => {
    cancelRetry(channel);
    if (!isFull) return failForGood(start, how);
    console.warn(`[streamer:${channel}] the device has no free tuner`);
    recordStartFailure(channel, shortageOf(channel).message, false);
    discardStreamFolder(channel, entry.hlsDir);
  });
  const need = { ip: deviceIp, needsAtsc3: isAtsc3Channel(channel) };
  const freeTuner = await findFreeTuner(need);
  if (freeTuner !== 'none' && !isTunerChangingHands()) {
    if (freeTuner === 'before' || entry.wasRefusedBesideFreeTuner) return fail();
    entry.wasRefusedBesideFreeTuner = true;
    return retryLater(start, 'retry with the tuner that is free now', { forceAuto: true })();
  }
  const isPending = () => getPendingRetry(channel)?.entry === entry;
  if (await awaitIdleTuner(need, { purpose: 'live', channel }, isPending)) {
    entry.handoverRetries = 0;
    return retryLater(start, 'retry with a tuner that becomes free', { forceAuto: true })();
  }
  isFull = true;
  fail();
}

/**
 * Returns whether the device had a free tuner already before it refused a request, or has one now. The status page is late: at
 * first, it still shows the refused request itself, and not yet who else has just received a tuner.
 */
async function findFreeTuner(need: TunerNeed): Promise<'before' | 'now' | 'none'> {
  const look = async () => planTune({ ...need, deviceBusy: await readTunerOccupancy(need.ip) }).kind;
  const before = await look();
  if (before === 'auto') return 'none'; // the page cannot be read, and the viewer should not wait for a second look
  await sleep(STATUS_LAG_MS, undefined, { ref: false });
  if ((await look()) !== 'tuner') return 'none';
  return before === 'tuner' ? 'before' : 'now';
}

function failForGood(start: SupervisedStart, how: string): void {
  const { channel, entry } = start;
  if (isBufferNeeded(start)) {
    setTimeout(retryLater(start, 'restart after a loss of reception'), RECEPTION_RETRY_MS).unref();
    return;
  }
  const reason = `Channel ${channel} unavailable — ${how} before producing any output (no signal on mux?)`;
  console.error(`[streamer:${channel}] ${reason}`);
  recordStartFailure(channel, reason);
  discardStreamFolder(channel, entry.hlsDir);
}

/**
 * Returns whether a channel that has broken off still has viewers: somebody plays its buffer, or is paused or waits and has not
 * done so for too long.
 */
function isBufferNeeded({ channel, entry }: SupervisedStart): boolean {
  if (isBufferPlayed(channel)) return true;
  const lostForMs = entry.lastProgressAt === null ? Date.now() - (entry.replacedAt ?? 0) : 0;
  return entry.hasSegments && !isWarm(entry) && lostForMs < LONGEST_RECEPTION_LOSS_MS && isRequested(channel);
}

function isProbeAtFault(start: SupervisedStart, ended: 'killed' | 'exited'): boolean {
  const { entry, tunerBusy, stderrTail } = start;
  return onStartFailed({ kind: entry.probe, tunerRefused: tunerBusy, ended, stderrTail });
}

/** Retries with the long probe. The cache entry is deleted, so this cannot happen twice in a row. */
function retryWithLongProbe(start: SupervisedStart, why: string): () => void {
  const { channel, entry } = start;
  dropProbeEntry(channel);
  console.warn(
    `[streamer:${channel}] short-probe start failed (${why}) — cached probe dropped, retrying once with the long probe`,
  );
  entry.handoverRetries = 0;
  return retryLater(start, 'long-probe retry');
}

function retryLater(start: SupervisedStart, what: string, change?: { forceAuto: true }): () => void {
  const { channel, entry } = start;
  return scheduleRetry(channel, entry, (isWanted) => {
    entry.restart(isWanted, change).catch((error: unknown) => {
      if (!isWanted()) return;
      // Other streams took the tuner first. That is not the channel's fault, so it causes no cooldown.
      const isShortage = isTunerShortage(error);
      const release = isShortage ? nextPossibleRelease() : null;
      if (release !== null) return void release.then(retryLater(start, what, change));
      cancelRetry(channel);
      console.error(`[streamer:${channel}] ${what} failed: ${errorText(error)}`);
      recordStartFailure(channel, `Channel ${channel} unavailable — ${errorText(error)}`, !isShortage);
      discardStreamFolder(channel, entry.hlsDir);
    });
  });
}

function reportDeath({ channel, entry, stderrTail }: SupervisedStart): void {
  const tag = `[streamer:${channel}]`;
  if (stderrTail.length === 0) console.error(`${tag} no stderr was produced before exit`);
  else console.error(`${tag} last ${stderrTail.length} stderr line(s) before exit:`);
  for (const line of stderrTail) console.error(`${tag}   ${line}`);
  const command = describeCommand(entry.process, !entry.consumesTuner);
  const pieces = chunkForLog(command, LOG_CHUNK_CHARS);
  for (const [i, piece] of pieces.entries()) console.error(`${tag} cmd ${i + 1}/${pieces.length}: ${piece}`);
}
