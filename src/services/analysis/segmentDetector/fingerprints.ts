/** Describes the sound of the start and the end of files, and keeps the results on disk. */
import { once } from 'node:events';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { orNull } from '../../../util/orNull.js';
import { asRecord, errorText } from '../../../util/records.js';
import { stat } from '../../core/drives.js';
import { readCacheFile, writeCacheFile } from '../../core/journal.js';
import { getMediaCacheDir } from '../../core/paths.js';
import { startMediaProcess } from '../../media/mediaProcess.js';
import { decodeHashes, encodeHashes, Fingerprinter, SAMPLE_RATE } from '../fingerprint.js';
import { BACKGROUND_NICENESS } from '../houseBusy.js';
import type { EpisodeFingerprints, FingerprintWindow } from '../segmentDecision.js';

type Fingerprints = Pick<EpisodeFingerprints, 'head' | 'tail'>;

/** Increase it when the words or the windows change, so that all files are read again. */
const FP_CACHE_VERSION = 1;
const HEAD_MAX_S = 900;
const HEAD_MAX_FRACTION = 0.4;
const TAIL_MAX_S = 600;
const TAIL_MAX_FRACTION = 0.3;
const DECODE_TIMEOUT_MS = 180_000;
const MAX_ERROR_CHARS = 200;

/** Rejects when the file cannot be read. */
export async function fingerprintsFor(id: string, file: string, durationSec: number): Promise<Fingerprints> {
  // The modification time is part of the cache check, so the file must be reachable even when its
  // fingerprints are already stored.
  const { mtimeMs } = await stat(file);
  const path = join(getMediaCacheDir(), 'fingerprints', `${id}.json`);
  const text = await readCacheFile(path).catch(() => null);
  const known = text === null ? null : parseCached(text, mtimeMs, durationSec);
  if (known) return known;
  const [headWindow, tailWindow] = windowsFor(durationSec);
  const head = await fingerprintWindow(file, headWindow);
  const tail = await fingerprintWindow(file, tailWindow);
  const stored = ({ startSec, hashes }: FingerprintWindow) => ({ startSec, b64: encodeHashes(hashes) });
  // A failed write only costs time: the fingerprints are returned anyway, and the file is read
  // again next time.
  try {
    const entry = { v: FP_CACHE_VERSION, durationSec, mtimeMs, head: stored(head), tail: stored(tail) };
    await writeCacheFile(path, JSON.stringify(entry));
  } catch (error) {
    console.warn(`[segmentDetector] could not cache fingerprints for ${id}: ${errorText(error)}`);
  }
  return { head, tail };
}

/** Returns where the head and the tail of a file start, and how long they are. In a short file they overlap. */
export function windowsFor(durationSec: number): [head: [number, number], tail: [number, number]] {
  // The limit is 1350 s. A file of 1000 s has a head of 900 s and a tail of 300 s that starts at
  // 700 s, so they share 200 s. At 1500 s the head is 600 s and the tail is the last 450 s.
  const isShort = durationSec <= 1.5 * HEAD_MAX_S;
  const head = Math.min(HEAD_MAX_S, isShort ? durationSec : HEAD_MAX_FRACTION * durationSec);
  const tail = Math.min(TAIL_MAX_S, TAIL_MAX_FRACTION * durationSec);
  return [
    [0, head],
    [durationSec - tail, tail],
  ];
}

function parseCached(text: string, mtimeMs: number, durationSec: number): Fingerprints | null {
  const entry = asRecord(orNull(() => JSON.parse(text)));
  // The modification time must match exactly, but the duration may differ by less than a second. A
  // missing duration becomes NaN, which fails the comparison.
  const isCurrent =
    entry.v === FP_CACHE_VERSION &&
    entry.mtimeMs === mtimeMs &&
    Math.abs(Number(entry.durationSec) - durationSec) < 1;
  const parse = (value: unknown) => {
    const { startSec, b64 } = asRecord(value);
    return typeof startSec === 'number' && typeof b64 === 'string'
      ? { startSec, hashes: decodeHashes(b64) }
      : null;
  };
  const [head, tail] = [parse(entry.head), parse(entry.tail)];
  return isCurrent && head && tail ? { head, tail } : null;
}

async function fingerprintWindow(
  file: string,
  [startSec, lengthSec]: [number, number],
): Promise<FingerprintWindow> {
  const fingerprinter = new Fingerprinter();
  let errors = '';
  // `-ss` before `-i` makes ffmpeg seek in the input instead of decoding from the beginning. The
  // output is one channel of raw 16-bit samples without a header, as `readSamples` expects.
  const args = [
    ...['-nostdin', '-v', 'error', '-ss', startSec.toFixed(3), '-t', lengthSec.toFixed(3), '-i', file],
    ...['-vn', '-sn', '-dn', '-ac', '1', '-ar', String(SAMPLE_RATE), '-f', 's16le', 'pipe:1'],
  ];
  const child = startMediaProcess('ffmpeg', args, {
    niceness: BACKGROUND_NICENESS,
    timeLimitMs: DECODE_TIMEOUT_MS,
    onErrorLine: (line) => {
      if (errors.length < MAX_ERROR_CHARS) errors += `${line}\n`;
    },
  });
  const readSamples = async () => {
    let rest = Buffer.alloc(0);
    for await (const chunk of child.stdout ?? []) {
      // A chunk may end in the middle of a sample. Of 4097 bytes, 4096 become 2048 samples, and
      // the last byte waits in `rest` to be put before the next chunk.
      const bytes = Buffer.concat([rest, chunk]);
      const samples = new Int16Array(bytes.length >> 1);
      bytes.copy(Buffer.from(samples.buffer)); // every computer that runs the agent is little-endian, too
      fingerprinter.push(samples);
      rest = bytes.subarray(samples.byteLength);
      await nextTurn(); // other work runs between the parts
    }
  };
  // Both have to run together: ffmpeg stalls when its pipe is not emptied, and the listener for
  // `close` must be in place before the output ends, or the event could be missed.
  const [[code]] = await Promise.all([once(child, 'close'), readSamples()]);
  // A process ended by a signal has the code null and is rejected, too. The error comes before the
  // return, so the hashes of a partly read window do not reach the cache.
  if (code !== 0) throw new Error(`ffmpeg exit ${code}: ${errors.trim().slice(0, MAX_ERROR_CHARS)}`);
  return { startSec, hashes: fingerprinter.words() };
}
