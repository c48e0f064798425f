/** Creates the tables that a station sends in addition to its programmes: channels, schedule and time (ATSC A/65). */
import {
  crc32Mpeg2,
  DEFAULT_GPS_UTC_OFFSET,
  GPS_EPOCH_UNIX,
  PSIP_BASE_PID,
  TID_EIT,
  TID_ETT,
  TID_MGT,
  TID_STT,
  TID_TVCT,
} from '../../src/services/guide/psipParser.js';
import { airings } from '../airings.js';
import type { BoxChannel } from './channels.js';

/**
 * The `id` has to stay below 0x4000, because it gets 14 bits in the event row and again in the
 * identifier of the description.
 */
export interface StationEvent {
  id: number;
  startUnix: number;
  durationSec: number;
  title: string;
  description?: string;
}

/**
 * The `sourceId` links the channel row to its schedule and descriptions, so it must be unique
 * within a round and fit in 16 bits.
 */
export interface StationChannel {
  /** "5.1" */
  number: string;
  name: string;
  sourceId: number;
  events: readonly StationEvent[];
}

const PACKET = 188;
const EIT_PID = 0x1d00;
const ETT_PID = 0x1e00;
/** Each event table covers three hours of the day, counted in GPS time. */
const EIT_SPAN_SEC = 3 * 3600;
const TSID = 0x0999;
const SCHEDULE_HOURS = 12;

/** Returns a function that gives the next round of tables for the channels of one frequency. */
export function announce(channels: readonly BoxChannel[]): () => Buffer {
  // The counters outlive a single round, so the packets of the next round continue the count where
  // the last one stopped.
  const counters: PacketCounters = new Map();
  return () => {
    const now = Date.now() / 1000;
    const stations = channels.map(({ number, name }, index) => ({
      number,
      name,
      sourceId: 0x9001 + index,
      events: airings(number, now, SCHEDULE_HOURS),
    }));
    return stationTables(stations, Math.floor(now), counters);
  };
}

/** Returns one round of all tables, as packets. A station repeats them without end. */
export function stationTables(
  channels: readonly StationChannel[],
  nowUnix: number,
  counters: PacketCounters,
  gpsUtcOffset = DEFAULT_GPS_UTC_OFFSET,
): Buffer {
  const gps = (unix: number) => unix - GPS_EPOCH_UNIX + gpsUtcOffset;
  // Numbers the tables from the current three-hour span. At GPS second 25,000 (span 2), an event
  // at 33,000 (span 3) goes into table 1. One that began at 21,000 (span 1) would give -1, and is
  // kept in table 0.
  const tableOf = ({ startUnix }: StationEvent) =>
    Math.max(0, Math.floor(gps(startUnix) / EIT_SPAN_SEC) - Math.floor(gps(nowUnix) / EIT_SPAN_SEC));
  // Without the comparison function, numbers would be sorted as strings. Spans in which no channel
  // has an event get no table.
  const tables = [...new Set(channels.flatMap(({ events }) => events.map(tableOf)))].sort((a, b) => a - b);
  const list: [type: number, pid: number][] = [[0x0000, PSIP_BASE_PID]];
  for (const table of tables) list.push([0x0100 + table, EIT_PID + table], [0x0200 + table, ETT_PID + table]);
  const base = [
    section(TID_MGT, 0, [uint(2, list.length), ...list.map(tableRow), uint(2, 0xf000)]),
    section(TID_TVCT, TSID, [uint(1, channels.length), ...channels.map(channelRow), uint(2, 0xfc00)]),
    section(TID_STT, 0, [uint(4, gps(nowUnix)), uint(1, gpsUtcOffset), uint(2, 0x6000)]),
  ];
  const schedules = tables.flatMap((table) => {
    const rows = channels.map(({ sourceId, events }) => ({
      sourceId,
      events: events.filter((event) => tableOf(event) === table),
    }));
    // A channel without events in this span still gets a section, with a count of zero.
    const eits = rows.map(({ sourceId, events }) =>
      section(TID_EIT, sourceId, [uint(1, events.length), ...events.map((event) => eventRow(event, gps))]),
    );
    const descriptions = rows.flatMap(({ sourceId, events }) =>
      events.flatMap(({ id, description }) => (description ? [{ sourceId, id, description }] : [])),
    );
    // The identifier holds the source in its upper 16 bits, then the event, then 2 for an event
    // text: source 0x9001 and event 5 give 0x90010016. It is multiplied because a 32-bit shift
    // would turn negative, which `uint` rejects.
    const etts = descriptions.map(({ sourceId, id, description }, index) =>
      section(TID_ETT, index, [uint(4, sourceId * 0x10000 + id * 4 + 2), text(description)]),
    );
    return [packets(EIT_PID + table, eits, counters), packets(ETT_PID + table, etts, counters)];
  });
  return Buffer.concat([packets(PSIP_BASE_PID, base, counters), ...schedules]);
}

/** Returns a whole section with its checksum. */
export function section(tableId: number, extension: number, body: readonly Buffer[], version = 0): Buffer {
  const content = Buffer.concat([
    uint(2, extension),
    uint(1, 0xc1 | (version << 1)),
    Buffer.alloc(3),
    ...body,
  ]);
  // The length counts what follows it, including the four checksum bytes: 100 bytes of content
  // give 104, written as 0xf068. It has 12 bits, below the four fixed ones. The checksum covers
  // this header too.
  const withoutCrc = Buffer.concat([uint(1, tableId), uint(2, 0xf000 | (content.length + 4)), content]);
  return Buffer.concat([withoutCrc, uint(4, crc32Mpeg2(withoutCrc))]);
}

/** Returns a text in one or more languages. Each part of a text holds 255 bytes at the most. */
export function text(words: string, language = 'eng'): Buffer {
  // One byte per character lets the text be cut anywhere: 600 characters become parts of 255, 255
  // and 90 bytes. Characters above U+00FF do not survive.
  const bytes = Buffer.from(words, 'latin1');
  const parts = Array.from({ length: Math.ceil(bytes.length / 255) }, (_, part) =>
    bytes.subarray(part * 255, (part + 1) * 255),
  );
  const segments = parts.flatMap((part) => [uint(3, part.length), part]);
  return Buffer.concat([uint(1, 1), Buffer.from(language), uint(1, parts.length), ...segments]);
}

/** Counts the packets of each PID, so that a receiver sees a stream without losses. */
export type PacketCounters = Map<number, number>;

/** Packs sections one after the other into packets; a new one begins in the packet in which the last one ends. */
export function packets(pid: number, sections: readonly Buffer[], counters: PacketCounters): Buffer {
  const all = Buffer.concat(sections);
  const starts = sections.map((_, index) => Buffer.concat(sections.slice(0, index)).length);
  const result: Buffer[] = [];
  for (let at = 0; at < all.length; ) {
    // Only the first section that starts in a packet gets a pointer. With sections of 200 and 50
    // bytes, the first packet takes 183 bytes. The second starts at 183 with pointer 17, and
    // carries the last 17 bytes and the whole next section.
    const nextStart = starts.find((start) => start >= at) ?? all.length;
    const startsHere = nextStart < Math.min(at + PACKET - 5, all.length);
    // The pointer takes one byte of the payload. Without one, the packet stops before the next
    // section, even if a byte stays unused, since a start must be announced. An `end` beyond the
    // data is harmless, as `copy` stops there and the 0xff filling remains.
    const end = startsHere ? at + PACKET - 5 : Math.min(at + PACKET - 4, nextStart);
    const count = counters.get(pid) ?? 0;
    counters.set(pid, count + 1);
    const packet = Buffer.alloc(PACKET, 0xff);
    packet.writeUInt8(0x47, 0);
    packet.writeUInt16BE((startsHere ? 0x4000 : 0) | pid, 1);
    packet.writeUInt8(0x10 | (count & 15), 3);
    if (startsHere) packet.writeUInt8(nextStart - at, 4);
    all.copy(packet, startsHere ? 5 : 4, at, end);
    result.push(packet);
    at = end;
  }
  return Buffer.concat(result);
}

/**
 * Throws if the value is negative or too large for the field, so an oversized input fails here
 * instead of spilling into its neighbours.
 */
export function uint(bytes: number, value: number): Buffer {
  const field = Buffer.alloc(bytes);
  field.writeUIntBE(value, 0, bytes);
  return field;
}

function tableRow([type, pid]: [number, number]): Buffer {
  return Buffer.concat([uint(2, type), uint(2, 0xe000 | pid), uint(1, 0xe0), uint(4, 0), uint(2, 0xf000)]);
}

function channelRow({ number, name, sourceId }: StationChannel, index: number): Buffer {
  const [major = 0, minor = 0] = number.split('.').map(Number);
  const shortName = Buffer.alloc(14);
  // The name field holds seven 16-bit units, padded with zeros: "LAKE-NEXT" is sent as "LAKE-NE".
  for (const [at, unit] of [...name.slice(0, 7)].entries())
    shortName.writeUInt16BE(unit.charCodeAt(0), at * 2);
  // Major and minor have ten bits each, so "5.1" becomes 0xf01401.
  const numbers = uint(3, 0xf00000 | (major << 10) | minor);
  const tuning = [uint(1, 4), uint(4, 0), uint(2, TSID)]; // 8VSB
  const program = [uint(2, index + 1), uint(2, 0x0dc2), uint(2, sourceId), uint(2, 0xfc00)];
  return Buffer.concat([shortName, numbers, ...tuning, ...program]);
}

function eventRow(
  { id, startUnix, durationSec, title }: StationEvent,
  gps: (unix: number) => number,
): Buffer {
  // The length of the title has one byte and includes 8 bytes of text header, so a title can have
  // 247 characters at the most.
  const words = text(title);
  const times = [uint(2, 0xc000 | id), uint(4, gps(startUnix)), uint(3, 0xd00000 | durationSec)];
  return Buffer.concat([...times, uint(1, words.length), words, uint(2, 0xf000)]);
}
