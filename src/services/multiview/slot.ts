/**
 * A tile of the multiview: the feeder that receives its channel, and the two relays that pass the feeder's video and
 * audio on to the composite.
 */
import type { ChildProcess } from 'node:child_process';
import { Readable } from 'node:stream';
import { isWebSourceUrl } from '../../util/webSource.js';
import { startMediaProcess } from '../media/mediaProcess.js';
import { stopProcess } from '../media/platform.js';
import { yieldBackgroundTuners } from '../tuners/backgroundTuners.js';
import { getPrimaryDevice, hasUsableSound, isAtsc3Channel } from '../tuners/deviceClient.js';
import {
  describeTune,
  HANDOVER_WAITS_MS,
  makeIdleTunerGiveWay,
  planTune,
  readTunerOccupancy,
  recentTunerOccupancy,
  TUNER_BUSY_STDERR,
} from '../tuners/tunerChoice.js';
import { isTunerChangingHands, mayTakeFromOthers, TunerUse } from '../tuners/tunerUse.js';
import type { FeederInput } from './feederArgs.js';
import { buildFeederArgs } from './feederArgs.js';
import type { SlotHealth } from './slotHealth.js';
import { deriveSlotHealth, HEALTH_THRESHOLDS, HEALTH_THRESHOLDS_M3U } from './slotHealth.js';
import type { CompositeSlotSource } from './sources.js';
import { AR, AUDIO_QUANTUM, FPS, FRAME_BYTES, TILE_H, TILE_W } from './tileFormat.js';
import { Relay } from './tileRelay.js';
import { VIDEO_HOLD_MIN_FRAMES, VideoHold } from './videoHold.js';

/**
 * A feeder that waits for a silent tuner ignores a polite signal. It keeps the tuner, which the next feeder may need.
 */
export const STOP_LIMITS = { gracefulMs: 500 };

/** An older reading of the device's busy tuners does not help to choose one. */
const FEEDER_OCCUPANCY_MAX_AGE_MS = 5000;
const FEEDER_RETRY_DELAY_MS = 3000;
const FEEDER_RAPID_WINDOW_MS = 10_000;
const FEEDER_MAX_RAPID_FAILURES = 3;
const FEEDER_MAX_STALL_RESTARTS = 2;
const FILL_EVERY_MS = 1000 / FPS;
const MISSING_STREAM = /Stream map '[^']*' matches no streams/;

const BLACK_FRAME = Buffer.alloc(FRAME_BYTES, 128).fill(16, 0, TILE_W * TILE_H);
const SILENCE = Buffer.alloc((AR / 10) * AUDIO_QUANTUM);

interface Feeder {
  process: ChildProcess;
  startedAt: number;
  /** Null when the device chooses the tuner, and without a tuner. */
  tuner: number | null;
  /** True when a tuner was given back a moment ago. The device may refuse the next stream for a short time. */
  isHandover: boolean;
  /** True when the device refused the request. */
  wasRefused: boolean;
  /** True when the source has no audio or no video. */
  missesStream: boolean;
}

export class Slot {
  /** Counted from 0. */
  readonly index: number;
  /** Null until a channel is assigned. */
  channel: string | null = null;
  /** False for channels of a playlist or a TV provider. */
  consumesTuner = true;
  /** Why the slot has given up on its channel; null while it has not. */
  failReason: string | null = null;
  /** False while the composite is opening its inputs. Their times cannot be compared before it has opened all. */
  gateOpen = false;
  readonly video = new Relay({
    quantum: FRAME_BYTES,
    quantaPerSec: FPS,
    backlogLimit: VIDEO_HOLD_MIN_FRAMES,
    blank: BLACK_FRAME,
    repeats: true,
  });
  readonly audio = new Relay({
    quantum: AUDIO_QUANTUM,
    quantaPerSec: AR,
    backlogLimit: AR / 4,
    blank: SILENCE,
    repeats: false,
  });

  readonly #videoHold = new VideoHold(this.video);
  readonly #filler: NodeJS.Timeout;
  #url: string | null = null;
  #noAudio = false;
  #tunerUse: TunerUse | null = null;
  #feeder: Feeder | null = null;
  #feederDownAt = 0;
  /** Since when the tile has been waiting for its first video, whichever feeder it comes from. */
  #waitingSince = 0;
  #retryTimer: NodeJS.Timeout | undefined;
  #rapidFailures = 0;
  #handoverRetries = 0;
  #stallRestarts = 0;
  /** True when the device must choose the tuner, because it refused the one that was named. */
  #forceAutoTune = false;

  constructor(index: number) {
    this.index = index;
    this.#filler = setInterval(() => this.#fill(), FILL_EVERY_MS).unref();
  }

  get feederAlive(): boolean {
    return this.#feeder !== null;
  }

  get failed(): boolean {
    return this.failReason !== null;
  }

  /** True while the slot counts as a user of a tuner, even if it has failed. False when a recording has taken the tuner. */
  get usesTuner(): boolean {
    return this.#tunerUse !== null && this.#tunerUse.state !== 'leaving';
  }

  /** For logs. */
  get tag(): string {
    return `[compositor:slot${this.index}:${this.channel}]`;
  }

  /** Gives the slot a channel and starts to receive it. */
  assign({ channel, consumesTuner, url }: CompositeSlotSource): void {
    this.#stopFeeder();
    this.#tunerUse?.leave();
    this.channel = channel;
    this.consumesTuner = consumesTuner;
    this.#url = url;
    this.#noAudio = consumesTuner && !hasUsableSound(channel);
    this.failReason = null;
    this.#waitingSince = Date.now();
    this.#feederDownAt = this.#waitingSince;
    this.#rapidFailures = 0;
    this.#handoverRetries = 0;
    this.#stallRestarts = 0;
    this.#forceAutoTune = false;
    this.#tunerUse = consumesTuner ? this.#useTuner(channel) : null;
    this.#startFeeder();
  }

  /** Ends the slot for good. */
  close(): void {
    this.#stopFeeder();
    this.#tunerUse?.leave();
    this.channel = null;
    clearInterval(this.#filler);
    this.video.detach();
    this.audio.detach();
  }

  health(now: number): SlotHealth {
    const { bytes, lastAtMs } = this.video;
    const since = bytes === 0 ? this.#waitingSince : (this.#feeder?.startedAt ?? now);
    return deriveSlotHealth({
      assigned: this.channel !== null,
      failed: this.failed,
      failReason: this.failReason,
      feederAlive: this.feederAlive,
      feederDownMs: now - this.#feederDownAt,
      ageMs: now - since,
      videoBytes: bytes,
      audioBytes: this.audio.bytes,
      sinceVideoMs: lastAtMs === 0 ? Infinity : now - lastAtMs,
      noAudio: this.#noAudio,
      ...(this.consumesTuner ? HEALTH_THRESHOLDS : HEALTH_THRESHOLDS_M3U),
    });
  }

  /** Replaces a feeder that delivers nothing. After a few times, gives up on the channel. */
  restartForStall(reason: string): void {
    if (this.channel === null) return;
    this.#stallRestarts += 1;
    if (this.#stallRestarts > FEEDER_MAX_STALL_RESTARTS) {
      this.#stopFeeder();
      this.#fail(`stalled ${FEEDER_MAX_STALL_RESTARTS} times and did not recover — ${reason}`);
      return;
    }
    const attempt = `attempt ${this.#stallRestarts}/${FEEDER_MAX_STALL_RESTARTS}`;
    console.error(`${this.tag} restarting stalled feeder (${attempt}) — ${reason}`);
    this.#startFeeder();
  }

  adaptVideoHold(now: number): void {
    const change = this.#videoHold.adapt(now);
    if (change !== null) console.log(`${this.tag} ${change}`);
  }

  /**
   * Makes the feeder's video and audio begin at the same time in the composite: the one that began earlier is delayed.
   * Returns the added seconds.
   */
  keepInStep(): { video: number; audio: number } {
    const [video, audio] = [this.video.originSec(), this.audio.originSec()];
    if (!this.gateOpen || video === null || audio === null) return { video: 0, audio: 0 };
    const added = { video: Math.max(0, audio - video), audio: Math.max(0, video - audio) };
    this.video.owe(added.video);
    this.audio.owe(added.audio);
    return added;
  }

  #fill(): void {
    const now = Date.now();
    this.video.fill(now);
    this.audio.fill(now);
  }

  #useTuner(channel: string): TunerUse {
    return new TunerUse({
      purpose: 'multiview',
      channel,
      label: `multiview slot${this.index + 1}`,
      tile: this.index + 1,
      demand: () => ({ by: 'viewer', since: -this.index }), // the first tile gives way last, because it is often the main one
      giveUp: () => {
        this.#stopFeeder();
        this.#fail('a recording needs its tuner');
      },
    });
  }

  /** Starts a feeder for the channel, in place of the present one. */
  #startFeeder(): void {
    const isReplacing = this.#stopFeeder();
    const input = this.#chooseInput();
    if (input === null) return;
    const isHandover = isReplacing || isTunerChangingHands();
    const tuner = 'url' in input ? null : input.tuner;
    this.video.startFeeder();
    this.audio.startFeeder();
    const process = startMediaProcess('ffmpeg', buildFeederArgs(input), {
      stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
      isWebInput: 'url' in input,
      onErrorLine: (line) => {
        if (MISSING_STREAM.test(line)) feeder.missesStream = true;
        if (this.consumesTuner && TUNER_BUSY_STDERR.test(line)) feeder.wasRefused = true;
        console.error(`${this.tag} ${line}`);
      },
    });
    const startedAt = Date.now();
    const feeder: Feeder = { process, startedAt, tuner, isHandover, wasRefused: false, missesStream: false };
    this.#feeder = feeder;
    // Without an `await` since the choice, so that tiles that start together never choose the same tuner.
    const releaseTuner = 'url' in input ? undefined : this.#tunerUse?.hold(input.deviceIp, tuner);
    process.on('close', (code, signal) => {
      releaseTuner?.({ wasRefused: feeder.wasRefused });
      if (process.pid !== undefined) this.#onExit(feeder, code, signal);
    });
    process.on('error', (error) => {
      if (process.pid !== undefined) return; // it runs; only a signal could not be sent
      releaseTuner?.();
      if (this.#forget(feeder)) this.#fail(`feeder could not be started: ${error.message}`);
    });
    this.#readOutput(feeder, process.stdout, this.video);
    this.#readOutput(feeder, process.stdio[3], this.audio);
  }

  /** Reads everything at once. A feeder of which one output is not read stops completely, and keeps its tuner. */
  #readOutput(feeder: Feeder, output: unknown, relay: Relay): void {
    if (!(output instanceof Readable)) return; // the process could not be started
    output.on('data', (chunk: Buffer) => {
      if (this.#feeder !== feeder) return;
      const isFirst = relay.bytes === 0;
      relay.push(chunk);
      if (isFirst) this.keepInStep();
    });
  }

  /** Returns what the next feeder reads; null when there is nothing to read. */
  #chooseInput(): FeederInput | null {
    const { channel } = this;
    if (channel === null) return null;
    if (!this.consumesTuner) {
      if (!isWebSourceUrl(this.#url)) {
        const isNoAddress = 'is not a web address (playlist channels must be http:// or https://)';
        this.#fail(`channel ${channel} ${this.#url ? isNoAddress : 'has no stream URL in the lineup'}`);
        return null;
      }
      const silence = this.#noAudio ? ' — source has no audio, feeding silence' : '';
      console.log(`${this.tag} M3U feeder (no tuner)${silence}`);
      return { url: this.#url, noAudio: this.#noAudio };
    }
    const ip = getPrimaryDevice()?.ip; // the address may have changed since the last feeder
    if (ip === undefined) {
      this.#retryIn(FEEDER_RETRY_DELAY_MS);
      return null;
    }
    yieldBackgroundTuners(`multiview feeder for ${channel}`);
    const deviceBusy = recentTunerOccupancy(ip, FEEDER_OCCUPANCY_MAX_AGE_MS);
    const choice = this.#forceAutoTune
      ? ({ kind: 'auto', reason: 'retrying after the chosen tuner failed fast' } as const)
      : planTune({ ip, needsAtsc3: isAtsc3Channel(channel), deviceBusy });
    if (choice.kind !== 'tuner' && this.#tunerUse && mayTakeFromOthers(this.#tunerUse.user)) {
      void readTunerOccupancy(ip); // for the next choice
      this.#retryIn(HANDOVER_WAITS_MS[0]);
      return null;
    }
    if (choice.kind === 'none') this.#makeRoom();
    const tuner = choice.kind === 'tuner' ? choice.index : null;
    console.log(`${this.tag} feeder tuning ${describeTune(tuner)} — ${choice.reason}`);
    return { channel, deviceIp: ip, tuner, noAudio: this.#noAudio };
  }

  /** Called when the device has no free tuner. Returns true when one becomes free soon. */
  #makeRoom(): boolean {
    const ip = getPrimaryDevice()?.ip ?? '';
    const needsAtsc3 = this.channel !== null && isAtsc3Channel(this.channel);
    return makeIdleTunerGiveWay({ ip, needsAtsc3 }, this.#tunerUse?.user);
  }

  #onExit(feeder: Feeder, code: number | null, signal: NodeJS.Signals | null): void {
    if (!this.#forget(feeder)) return;
    const how = `code=${code} signal=${signal}`;
    console.error(`${this.tag} feeder exited ${how}`);
    if (!this.consumesTuner && feeder.missesStream) {
      // ffmpeg refuses a missing audio stream first. If it refuses again without audio, the video is missing.
      if (this.#noAudio) this.#fail(`channel ${this.channel} has no video stream`);
      else this.#noAudio = true;
      if (!this.failed) this.#startFeeder();
      return;
    }
    const isRapid = Date.now() - feeder.startedAt < FEEDER_RAPID_WINDOW_MS;
    if (isRapid && feeder.tuner !== null) this.#forceAutoTune = true;
    const handoverWait = HANDOVER_WAITS_MS[this.#handoverRetries];
    const isTunerComing = feeder.isHandover || (feeder.wasRefused && this.#makeRoom());
    if (isRapid && this.consumesTuner && isTunerComing && handoverWait !== undefined) {
      this.#handoverRetries += 1;
      this.#retryIn(handoverWait);
      return;
    }
    this.#handoverRetries = 0;
    this.#rapidFailures = isRapid ? this.#rapidFailures + 1 : 0;
    if (this.#rapidFailures < FEEDER_MAX_RAPID_FAILURES) {
      this.#retryIn(FEEDER_RETRY_DELAY_MS);
      return;
    }
    const within = `${FEEDER_MAX_RAPID_FAILURES} times within ${FEEDER_RAPID_WINDOW_MS / 1000}s`;
    this.#fail(`feeder exited ${within} (last: ${how}) — channel ${this.channel} is not playable`);
  }

  #retryIn(ms: number): void {
    this.#retryTimer = setTimeout(() => this.#startFeeder(), ms).unref();
  }

  /** Gives up until the slot is assigned again. It shows black. */
  #fail(reason: string): void {
    this.failReason = reason;
    console.error(`${this.tag} giving up — ${reason}`);
  }

  /** Stops the feeder, and does not start another one. Returns whether there was one. */
  #stopFeeder(): boolean {
    clearTimeout(this.#retryTimer);
    const feeder = this.#feeder;
    if (feeder === null) return false;
    this.#forget(feeder);
    void stopProcess(feeder.process, STOP_LIMITS);
    return true;
  }

  /** Returns false when the feeder has been replaced before. */
  #forget(feeder: Feeder): boolean {
    if (this.#feeder !== feeder) return false;
    this.#feeder = null;
    this.#feederDownAt = Date.now();
    if (this.video.bytes > 0) this.#waitingSince = this.#feederDownAt;
    return true;
  }
}
