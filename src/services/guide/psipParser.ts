/**
 * Reads a station's own schedule from its broadcast: the PSIP tables (ATSC A/65) that an ATSC 1.0 transmission carries
 * beside video and audio.
 */
import { payloadStart, readPid, SYNC_BYTE, startsUnit, TS_PACKET } from '../live/tsGop.js';

/** One virtual channel of the transmission. */
export interface PsipChannel {
  /** The id by which events refer to their channel. */
  sourceId: number;
  /** The channel number that viewers know, such as "5.1". */
  channel: string;
  name: string;
  program: number;
  hidden: boolean;
  serviceType: number;
  tsid: number;
}

export interface PsipEvent {
  sourceId: number;
  eventId: number;
  /** Null when the transmission lists no channel with this source id. */
  channel: string | null;
  startUnix: number;
  durationSec: number;
  title: string;
  description: string | null;
  /** The number of the event table that listed the event. Table 0 covers the current three hours. */
  eitTable: number | null;
}

export interface PsipResult {
  channels: PsipChannel[];
  events: PsipEvent[];
  gpsUtcOffset: number;
  /** The station's clock in Unix seconds; null when the station sent none. */
  sttUnix: number | null;
  /** How many event tables arrived. */
  eitTables: number;
  compressedStrings: number;
  ettCount: number;
  crcFailures: number;
}

/** The PID of the table list, the channel table and the clock. The table list names the PIDs of the other tables. */
export const PSIP_BASE_PID = 0x1ffb;
export const TID_MGT = 0xc7;
export const TID_TVCT = 0xc8;
export const TID_CVCT = 0xc9;
export const TID_EIT = 0xcb;
export const TID_ETT = 0xcc;
export const TID_STT = 0xcd;
const PSIP_TABLES: readonly (number | undefined)[] = [TID_MGT, TID_TVCT, TID_CVCT, TID_EIT, TID_ETT, TID_STT];

/** The start of GPS time, 6 January 1980, in Unix seconds. */
export const GPS_EPOCH_UNIX = 315_964_800;
/** The leap seconds between GPS time and UTC, used until the station sends the current number. */
export const DEFAULT_GPS_UTC_OFFSET = 18;

const STUFFING = 0xff;
const CRC_BYTES = 4;
const NOT_COMPRESSED = 0;
const UTF_16 = 0x3f;

type StoredEvent = Omit<PsipEvent, 'channel' | 'startUnix' | 'description'> & { startGps: number };

/** Collects the PSIP tables of one transmission from a tuner's stream. */
export class PsipCollector {
  readonly #now: () => number;
  /** The first bytes of a packet that has not fully arrived. */
  #carry = Buffer.alloc(0);
  /** The first bytes of an incomplete section, by PID. A PID without an entry waits for the start of a section. */
  readonly #unfinished = new Map<number, Buffer>();
  readonly #psipPids = new Set([PSIP_BASE_PID]);
  readonly #eitNumbers = new Map<number, number>();
  readonly #seen = new Set<string>();
  readonly #channels = new Map<number, PsipChannel>();
  /** Events, by the id under which `#descriptions` holds their descriptions. */
  readonly #events = new Map<number, StoredEvent>();
  readonly #descriptions = new Map<number, string>();
  readonly #eitTables = new Set<number>();
  #gpsOffset = DEFAULT_GPS_UTC_OFFSET;
  #clockGps: number | null = null;
  #compressedStrings = 0;
  #crcFailures = 0;
  #lastNewSectionAt: number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
    this.#lastNewSectionAt = now();
  }

  /** When the last new section arrived, in ms since 1970. Repeated sections don't count. */
  get lastNewSectionAt(): number {
    return this.#lastNewSectionAt;
  }

  get eventCount(): number {
    return this.#events.size;
  }

  isPsipPid(pid: number): boolean {
    return this.#psipPids.has(pid);
  }

  /** Parses the next bytes of the stream. A chunk may end in the middle of a packet. */
  push(chunk: Buffer): void {
    const bytes = this.#carry.length === 0 ? chunk : Buffer.concat([this.#carry, chunk]);
    let at = 0;
    while (at + TS_PACKET <= bytes.length) {
      if (bytes[at] === SYNC_BYTE) {
        if (this.isPsipPid(readPid(bytes, at + 1))) this.#readPacket(bytes, at);
        at += TS_PACKET;
      } else {
        const next = bytes.indexOf(SYNC_BYTE, at);
        at = next === -1 ? bytes.length : next;
      }
    }
    this.#carry = Buffer.from(bytes.subarray(at)); // copied, because the stream may reuse the chunk's memory
  }

  result(): PsipResult {
    const toUnix = (gps: number) => gps + GPS_EPOCH_UNIX - this.#gpsOffset;
    return {
      channels: [...this.#channels.values()],
      events: [...this.#events].map(([id, { startGps, ...event }]) => ({
        ...event,
        channel: this.#channels.get(event.sourceId)?.channel ?? null,
        startUnix: toUnix(startGps),
        description: this.#descriptions.get(id) || null,
      })),
      gpsUtcOffset: this.#gpsOffset,
      sttUnix: this.#clockGps === null ? null : toUnix(this.#clockGps),
      eitTables: this.#eitTables.size,
      compressedStrings: this.#compressedStrings,
      ettCount: this.#descriptions.size,
      crcFailures: this.#crcFailures,
    };
  }

  #readPacket(bytes: Buffer, packet: number): void {
    const start = payloadStart(bytes, packet);
    if (start === null) return;
    const pid = readPid(bytes, packet + 1);
    const payload = bytes.subarray(start, packet + TS_PACKET);
    const unfinished = this.#unfinished.get(pid);
    if (!startsUnit(bytes, packet)) {
      if (unfinished) this.#readSections(pid, Buffer.concat([unfinished, payload]));
      return;
    }
    const newSectionAt = 1 + payload.readUInt8();
    if (unfinished) this.#readSections(pid, Buffer.concat([unfinished, payload.subarray(1, newSectionAt)]));
    this.#readSections(pid, payload.subarray(newSectionAt));
  }

  #readSections(pid: number, bytes: Buffer): void {
    let at = 0;
    while (at + 3 <= bytes.length) {
      if (bytes[at] === STUFFING) {
        this.#unfinished.delete(pid);
        return;
      }
      const end = at + 3 + (bytes.readUInt16BE(at + 1) & 0xfff);
      if (end > bytes.length) break;
      this.#readSection(pid, bytes.subarray(at, end));
      at = end;
    }
    this.#unfinished.set(pid, Buffer.from(bytes.subarray(at)));
  }

  #readSection(pid: number, section: Buffer): void {
    if (!PSIP_TABLES.includes(section[0])) return;
    if (crc32Mpeg2(section) !== 0) {
      this.#crcFailures += 1;
      return;
    }
    try {
      this.#readTable(pid, section.subarray(0, -CRC_BYTES));
    } catch {
      // The station sent a table with a wrong length. The entries read before the error are kept.
    }
  }

  #readTable(pid: number, table: Buffer): void {
    const tableId = table.readUInt8();
    const extension = table.readUInt16BE(3);
    const version = (table.readUInt8(5) >> 1) & 0x1f;
    const sectionNumber = table.readUInt8(6);
    const fields = new Fields(table, 9);
    if (tableId === TID_STT) {
      // Returns before updating `#lastNewSectionAt`: every clock table is new, so the capture would never look complete.
      this.#clockGps = fields.uint(4);
      this.#gpsOffset = fields.uint(1);
      return;
    }
    const etmId = tableId === TID_ETT ? fields.uint(4) : '';
    const key = `${pid}/${tableId}/${extension}/${version}/${sectionNumber}/${etmId}`;
    if (this.#seen.has(key)) return;
    this.#seen.add(key);
    this.#lastNewSectionAt = this.#now();
    if (etmId !== '') this.#descriptions.set(etmId, this.#readText(fields));
    else if (tableId === TID_MGT) this.#readTableList(fields);
    else if (tableId === TID_EIT) this.#readEvents(fields, extension, this.#eitNumbers.get(pid) ?? null);
    else this.#readChannels(fields, extension);
  }

  /** Reads the master guide table, which names the PID of every other table. */
  #readTableList(fields: Fields): void {
    for (let left = fields.uint(2); left > 0; left--) {
      const type = fields.uint(2);
      const pid = fields.uint(2) & 0x1fff;
      fields.advance(5);
      fields.advance(fields.uint(2) & 0xfff);
      const isEit = type >= 0x100 && type < 0x180;
      const isEtt = type >= 0x200 && type < 0x280;
      const isChannelTable = type < 4;
      if (isEit) this.#eitNumbers.set(pid, type - 0x100);
      if (isEit || isEtt || isChannelTable) this.#psipPids.add(pid);
    }
  }

  #readChannels(fields: Fields, tsid: number): void {
    for (let left = fields.uint(1); left > 0; left--) {
      const name = clean(utf16(fields.take(14)));
      const numbers = fields.uint(3);
      fields.advance(7);
      const program = fields.uint(2);
      const flags = fields.uint(2);
      const sourceId = fields.uint(2);
      this.#channels.set(sourceId, {
        sourceId,
        channel: `${(numbers >> 10) & 0x3ff}.${numbers & 0x3ff}`,
        name,
        program,
        hidden: (flags & 0x1000) !== 0,
        serviceType: flags & 0x3f,
        tsid,
      });
      fields.advance(fields.uint(2) & 0x3ff);
    }
  }

  #readEvents(fields: Fields, sourceId: number, eitTable: number | null): void {
    if (eitTable !== null) this.#eitTables.add(eitTable);
    for (let left = fields.uint(1); left > 0; left--) {
      const eventId = fields.uint(2) & 0x3fff;
      const startGps = fields.uint(4);
      const durationSec = fields.uint(3) & 0xfffff;
      const titleBytes = fields.take(fields.uint(1));
      const title = titleBytes.length === 0 ? '' : this.#readText(new Fields(titleBytes));
      // The id by which a description refers to its event.
      const etmId = sourceId * 0x10000 + eventId * 4 + 2;
      this.#events.set(etmId, { sourceId, eventId, startGps, durationSec, title, eitTable });
      fields.advance(fields.uint(2) & 0xfff);
    }
  }

  /** Returns the English translation of a text, else its first one. Compressed parts are counted, not decoded. */
  #readText(fields: Fields): string {
    const translations: { language: string; text: string }[] = [];
    for (let left = fields.uint(1); left > 0; left--) {
      const language = fields.take(3).toString('latin1');
      let text = '';
      for (let segments = fields.uint(1); segments > 0; segments--) {
        const compression = fields.uint(1);
        const mode = fields.uint(1);
        const bytes = fields.take(fields.uint(1));
        if (compression !== NOT_COMPRESSED) {
          this.#compressedStrings += 1;
          text += `[huffman${compression}]`;
        } else text += mode === UTF_16 ? utf16(bytes) : bytes.toString('latin1');
      }
      translations.push({ language, text });
    }
    const chosen = translations.find(({ language }) => language === 'eng') ?? translations[0];
    return clean(chosen?.text ?? '');
  }
}

/** Reads a table field by field, and throws when a field lies beyond the table's end. */
class Fields {
  readonly #table: Buffer;
  #at: number;

  constructor(table: Buffer, at = 0) {
    this.#table = table;
    this.#at = at;
  }

  uint(bytes: number): number {
    const value = this.#table.readUIntBE(this.#at, bytes);
    this.#at += bytes;
    return value;
  }

  take(bytes: number): Buffer {
    this.advance(bytes);
    return this.#table.subarray(this.#at - bytes, this.#at);
  }

  advance(bytes: number): void {
    this.#at += bytes;
    if (this.#at > this.#table.length) throw new RangeError('the table is shorter than it says');
  }
}

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, index) => {
  let crc = index << 24;
  for (let bit = 0; bit < 8; bit++) crc = (crc << 1) ^ (crc < 0 ? 0x04c11db7 : 0);
  return crc;
});

/** Returns the CRC-32/MPEG-2 of the bytes: 0 for an intact section, because a section ends with its own checksum. */
export function crc32Mpeg2(bytes: Buffer): number {
  let crc = -1;
  for (const byte of bytes) crc = (crc << 8) ^ (CRC_TABLE[(crc >>> 24) ^ byte] ?? 0);
  return crc >>> 0;
}

function utf16(bigEndian: Buffer): string {
  const wholeUnits = bigEndian.subarray(0, bigEndian.length - (bigEndian.length % 2));
  return Buffer.from(wholeUnits).swap16().toString('utf16le');
}

/** Removes zero characters: names are padded with them, and some stations also send them inside texts. */
function clean(text: string): string {
  return text.replaceAll('\0', '').trim();
}
