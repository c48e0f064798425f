/**
 * Remembers how loud each channel is and levels its live sound. None of the filters looks ahead, so the first
 * segment does not wait for audio.
 */
import { median } from '../../util/median.js';
import { asRecord, errorText } from '../../util/records.js';
import { createJournalFile } from '../core/journal.js';

export const TARGET_LUFS = -16;

const MAX_SAMPLES = 9;
const MIN_GAIN_DB = -6;
const MAX_GAIN_DB = 15;
const QUIETEST_LUFS = -45;
const LIMITER = 'alimiter=limit=0.84:attack=2:release=50:level=disabled';
/** Used for a channel whose loudness has not been measured yet. */
export const UNLEARNED_LIVE_FILTER = `acompressor=threshold=-26dB:ratio=4:attack=10:release=400:makeup=9dB,${LIMITER}`;

/** The last measurements of each channel, oldest first. */
const samples = createJournalFile({
  name: 'channel-loudness.json',
  parse: parseSamples,
  toText: (known) => JSON.stringify(Object.fromEntries(known)),
  onWriteError: (error) => console.warn(`[channelLoudness] could not save: ${errorText(error)}`),
});

/** Stores the integrated loudness of a finished recording. Values that no broadcast has are ignored. */
export function recordChannelLoudness(channel: string, lufs: number): void {
  if (channel === '' || !isPlausible(lufs)) return;
  samples.set(channel, [...(samples.entries.get(channel) ?? []), toTenth(lufs)].slice(-MAX_SAMPLES));
}

/** Returns the median, so that a single unusual programme does not change the channel's level. */
export function learnedLufs(channel: string): number | null {
  return median(samples.entries.get(channel) ?? []);
}

/** Returns the gain in dB, to one decimal. */
export function gainFor(lufs: number): number {
  return toTenth(Math.min(MAX_GAIN_DB, Math.max(MIN_GAIN_DB, TARGET_LUFS - lufs)));
}

/**
 * Returns the audio filter for a live stream. The output must be at 48 kHz: `buildAudioArgs` sets that rate.
 */
export function liveAudioFilter(channel: string): string {
  const lufs = learnedLufs(channel);
  return lufs === null ? UNLEARNED_LIVE_FILTER : `volume=${gainFor(lufs)}dB,${LIMITER}`;
}

function parseSamples(content: unknown): Map<string, number[]> {
  return new Map(
    Object.entries(asRecord(content)).map(([channel, stored]) => [
      channel,
      Array.isArray(stored) ? stored.filter(isPlausible) : [],
    ]),
  );
}

function isPlausible(lufs: unknown): lufs is number {
  return typeof lufs === 'number' && lufs >= QUIETEST_LUFS && lufs <= 0;
}

function toTenth(value: number): number {
  return Math.round(value * 10) / 10;
}
