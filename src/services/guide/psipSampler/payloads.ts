/** Splits the schedule of one capture into request bodies that the backend accepts. */
import { wellFormed } from '../../../util/wellFormed.js';
import type { PsipEvent } from '../psipParser.js';
import type { PsipCaptureOutcome } from './capture.js';

export interface PsipUpload {
  capturedAt: string;
  frequencyHz: number;
  status: PsipCaptureOutcome['status'];
  channels: { channel: string; name: string }[];
  events: UploadedEvent[];
  /** The same in every body of a capture. */
  stats: { seconds: number; eitTables: number; compressedStrings: number };
}

interface UploadedEvent {
  channel: string;
  start: string;
  durationSec: number;
  title: string;
  description: string | null;
}

/** The backend accepts up to 1 MiB. */
const MAX_POST_BYTES = 1_000_000;
/**
 * In UTF-16 code units, not bytes.
 */
const DESCRIPTION_MAX = 300;

/** Returns the request bodies of a capture. Each body has all events of the channels that it lists. */
export function buildPayloads(
  capturedAtMs: number,
  frequencyHz: number,
  { status, seconds, result }: PsipCaptureOutcome,
): PsipUpload[] {
  // A capture without a result yields zero counts, and the seconds are rounded to one decimal:
  // 12.34 becomes 12.3.
  const body = (channels: PsipUpload['channels'], events: UploadedEvent[]): PsipUpload => ({
    capturedAt: new Date(capturedAtMs).toISOString(),
    frequencyHz,
    status,
    channels,
    events,
    stats: {
      seconds: Number(seconds.toFixed(1)),
      eitTables: result?.eitTables ?? 0,
      compressedStrings: result?.compressedStrings ?? 0,
    },
  });
  // When a channel number occurs twice, its first name is kept, and its events are uploaded once.
  const names = new Map<string, string>();
  for (const { channel, name } of result?.channels ?? []) if (!names.has(channel)) names.set(channel, name);
  const bodies: PsipUpload[] = [];
  // Returned even if no channel is ever added, so a failed capture still reports its status in one
  // body.
  let current = body([], []);
  for (const [channel, name] of names) {
    // Events of a channel that is missing from the channel table are left out.
    const events = (result?.events ?? []).flatMap((event) =>
      event.channel === channel ? uploadedEvent(channel, event) : [],
    );
    // The start times are all UTC ISO strings of the same form, so text order is time order.
    events.sort((a, b) => a.start.localeCompare(b.start));
    const withChannel = body([...current.channels, { channel, name }], [...current.events, ...events]);
    // Measures the whole body in UTF-8 bytes. If the current body has 700,000 bytes and the next
    // channel brings it to 1,100,000, the current one is closed and the channel opens a new one. A
    // channel is never split, so one that exceeds the limit alone still gets a single, larger
    // body.
    if (current.channels.length > 0 && Buffer.byteLength(JSON.stringify(withChannel)) > MAX_POST_BYTES) {
      bodies.push(current);
      current = body([{ channel, name }], events);
    } else current = withChannel;
  }
  return [...bodies, current];
}

function uploadedEvent(
  channel: string,
  { startUnix, durationSec, title, description }: PsipEvent,
): UploadedEvent {
  // The description is cut before `wellFormed` runs, because the cut can split a surrogate pair.
  return {
    channel,
    start: new Date(startUnix * 1000).toISOString(),
    durationSec,
    title: wellFormed(title),
    description: description === null ? null : wellFormed(description.slice(0, DESCRIPTION_MAX)),
  };
}
