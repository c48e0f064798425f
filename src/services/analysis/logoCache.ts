/** Remembers the logo that was last learned on each channel. */
import { join } from 'node:path';
import { shell } from '../../shell/index.js';
import { asRecord, errorText } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';
import type { LogoMask, LogoPart } from './stationLogo.js';
import { FRAME_H, FRAME_W } from './stationLogo.js';

/**
 * Keeps one logo per channel in a JSON file, so that a recording whose own logo gives no result
 * can be measured with an earlier one. Loading drops entries that do not fit the present frame
 * size, and saving writes the whole map.
 */
interface StoredLogo extends LogoMask {
  /** ISO 8601. */
  learnedAt: string;
}

const masks = createStateFile({
  path: () => join(shell().lifecycle.userDataDir, 'logo-masks.json'),
  parse: parseMasks,
  // A Map would become "{}" in JSON, so it is first turned into an object keyed by channel.
  toText: (known) => JSON.stringify(Object.fromEntries(known)),
  onWriteError: (error) =>
    console.warn(`[commercialDetector] could not persist logo cache: ${errorText(error)}`),
});

/** Returns null when no logo is known. The station may have changed its logo since then. */
export function readCachedLogoMask(channel: string): LogoMask | null {
  return masks.load().get(channel) ?? null;
}

export function rememberLogoMask(channel: string, { w, h, parts }: LogoMask): void {
  masks.save(masks.load().set(channel, { learnedAt: new Date().toISOString(), w, h, parts }));
}

function parseMasks(content: unknown): Map<string, StoredLogo> {
  const known = new Map<string, StoredLogo>();
  for (const [channel, entry] of Object.entries(asRecord(content))) {
    const { learnedAt, w, h, parts } = asRecord(entry);
    // `every` below is true for an empty list, so a logo without parts has to be refused here.
    if (w !== FRAME_W || h !== FRAME_H || !Array.isArray(parts) || parts.length === 0) continue;
    // One malformed part discards the channel's whole logo.
    if (parts.every(isLogoPart)) known.set(channel, { learnedAt: String(learnedAt), w, h, parts });
  }
  return known;
}

function isLogoPart(value: unknown): value is LogoPart {
  const { pixels, background, box } = asRecord(value);
  const { x0, y0, x1, y1 } = asRecord(box);
  const areNumbers = (values: unknown) =>
    Array.isArray(values) && values.every((entry) => typeof entry === 'number');
  // A missing corner is undefined and fails the check. An empty pixel list passes, and
  // `partPresence` then scores 0.
  return areNumbers(pixels) && areNumbers(background) && areNumbers([x0, y0, x1, y1]);
}
