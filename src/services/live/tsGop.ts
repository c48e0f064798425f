/**
 * Parses an MPEG transport stream (ISO/IEC 13818-1) as far as needed to find where a decoder can start: the
 * program tables, the video stream and the packets that start a group of pictures. Packets that cannot be
 * parsed are skipped.
 */

export interface StreamFacts {
  pmtPid: number | null;
  videoPid: number | null;
  videoType: number | null;
}

export interface ProgramStream {
  pid: number;
  /** The code of its format, as in the program map. */
  type: number;
}

export interface ChunkScan {
  /** The position of the last packet that starts a group of pictures; -1 when there is none. */
  lastGopAt: number;
  /** The packets of the last program association table and of the last program map with a video stream. */
  pat: Buffer | null;
  pmt: Buffer | null;
}

export const TS_PACKET = 188;
export const SYNC_BYTE = 0x47;
export const PAT_PID = 0;
const PAT_TABLE_ID = 0;
const PMT_TABLE_ID = 2;
const CRC_BYTES = 4;

const H264 = 0x1b;
/** The stream types of MPEG-1, MPEG-2, H.264 and HEVC in a program map. */
const VIDEO_TYPES = [0x01, 0x02, H264, 0x24];

const SEQUENCE_HEADER = 0xb3;
/** The H.264 units that only come with a picture that can be decoded on its own. */
const H264_STARTS = [5, 7];

/** Splits received bytes into complete packets. */
export class TsAligner {
  #carry: Buffer = Buffer.alloc(0);

  /** Adds bytes and returns the packets that are now complete; may be empty. */
  push(bytes: Buffer): Buffer {
    const joined = this.#carry.length === 0 ? bytes : Buffer.concat([this.#carry, bytes]);
    const aligned = joined.subarray(firstPacketAt(joined));
    const wholeBytes = aligned.length - (aligned.length % TS_PACKET);
    this.#carry = Buffer.from(aligned.subarray(wholeBytes)); // a view would keep the whole buffer in memory
    return aligned.subarray(0, wholeBytes);
  }
}

/** Scans complete packets. `facts` keeps what the program tables said between the calls. */
export function scanChunk(chunk: Buffer, facts: StreamFacts): ChunkScan {
  const scan: ChunkScan = { lastGopAt: -1, pat: null, pmt: null };
  for (let packet = 0; packet + TS_PACKET <= chunk.length; packet += TS_PACKET) {
    if (chunk[packet] !== SYNC_BYTE) continue;
    const pid = readPid(chunk, packet + 1);
    if (pid === PAT_PID) {
      const pmtPid = parsePat(chunk, packet);
      if (pmtPid === null) continue;
      if (pmtPid !== facts.pmtPid) {
        facts.pmtPid = pmtPid;
        facts.videoPid = null;
        facts.videoType = null;
      }
      scan.pat = copyPacket(chunk, packet);
    } else if (pid === facts.pmtPid) {
      const video = parsePmt(chunk, packet);
      if (video === null) continue;
      facts.videoPid = video.pid;
      facts.videoType = video.type;
      scan.pmt = copyPacket(chunk, packet);
    } else if (pid === facts.videoPid && startsGop(chunk, packet, facts.videoType)) {
      scan.lastGopAt = packet;
    }
  }
  return scan;
}

/** Returns the packet id of the first program's map; null when the packet holds no such table. */
export function parsePat(bytes: Buffer, packet: number): number | null {
  const section = findSection(bytes, packet, PAT_TABLE_ID);
  if (section === null) return null;
  for (let entry = section.start + 8; entry + 4 <= section.end; entry += 4) {
    const isProgram = bytes.readUInt16BE(entry) !== 0; // 0 stands for the network information table
    if (isProgram) return readPid(bytes, entry + 2);
  }
  return null;
}

/** Returns the first video stream of a program map. */
export function parsePmt(bytes: Buffer, packet: number): ProgramStream | null {
  return listStreams(bytes, packet)?.find(({ type }) => VIDEO_TYPES.includes(type)) ?? null;
}

/** Returns the streams of a program map; null when the packet holds no such table. */
export function listStreams(bytes: Buffer, packet: number): ProgramStream[] | null {
  const section = findSection(bytes, packet, PMT_TABLE_ID);
  if (section === null || section.start + 12 > section.end) return null;
  const streams: ProgramStream[] = [];
  let entry = section.start + 12 + readLength(bytes, section.start + 10);
  while (entry + 5 <= section.end) {
    streams.push({ pid: readPid(bytes, entry + 1), type: bytes.readUInt8(entry) });
    entry += 5 + readLength(bytes, entry + 3);
  }
  return streams;
}

/** Returns true when a decoder can start with this packet of the video stream. */
export function startsGop(bytes: Buffer, packet: number, videoType: number | null): boolean {
  if (!startsUnit(bytes, packet)) return false;
  if (isRandomAccess(bytes, packet)) return true;
  const end = packet + TS_PACKET;
  const unit = payloadStart(bytes, packet);
  if (unit === null || unit + 9 > end || !isStartCode(bytes, unit)) return false;
  for (let at = unit + 9 + bytes.readUInt8(unit + 8); at + 4 <= end; at += 1) {
    if (!isStartCode(bytes, at)) continue;
    const code = bytes.readUInt8(at + 3);
    if (videoType === H264 ? H264_STARTS.includes(code & 0x1f) : code === SEQUENCE_HEADER) return true;
  }
  return false;
}

/**
 * Returns the position of the first packet. A sync byte counts only when another one follows one packet
 * later, as far as the data reaches.
 */
function firstPacketAt(bytes: Buffer): number {
  for (let at = bytes.indexOf(SYNC_BYTE); at !== -1; at = bytes.indexOf(SYNC_BYTE, at + 1)) {
    const next = bytes[at + TS_PACKET];
    if (next === undefined || next === SYNC_BYTE) return at;
  }
  return bytes.length;
}

/** Returns a table's section within one packet, without its checksum. */
function findSection(bytes: Buffer, packet: number, tableId: number): { start: number; end: number } | null {
  const payload = payloadStart(bytes, packet);
  if (payload === null || !startsUnit(bytes, packet)) return null;
  const packetEnd = packet + TS_PACKET;
  const start = payload + 1 + bytes.readUInt8(payload);
  if (start + 3 > packetEnd || bytes.readUInt8(start) !== tableId) return null;
  return { start, end: Math.min(packetEnd, start + 3 + readLength(bytes, start + 1) - CRC_BYTES) };
}

export function startsUnit(bytes: Buffer, packet: number): boolean {
  return (bytes.readUInt8(packet + 1) & 0x40) !== 0;
}

export function payloadStart(bytes: Buffer, packet: number): number | null {
  const control = bytes.readUInt8(packet + 3);
  if ((control & 0x10) === 0) return null;
  const start = packet + 4 + (hasAdaptation(control) ? 1 + bytes.readUInt8(packet + 4) : 0);
  return start < packet + TS_PACKET ? start : null;
}

function isRandomAccess(bytes: Buffer, packet: number): boolean {
  const adapted = hasAdaptation(bytes.readUInt8(packet + 3)) && bytes.readUInt8(packet + 4) > 0;
  return adapted && (bytes.readUInt8(packet + 5) & 0x40) !== 0;
}

function hasAdaptation(control: number): boolean {
  return (control & 0x20) !== 0;
}

function isStartCode(bytes: Buffer, at: number): boolean {
  return bytes.readUIntBE(at, 3) === 1;
}

export function readPid(bytes: Buffer, at: number): number {
  return bytes.readUInt16BE(at) & 0x1fff;
}

function readLength(bytes: Buffer, at: number): number {
  return bytes.readUInt16BE(at) & 0xfff;
}

export function copyPacket(bytes: Buffer, packet: number): Buffer {
  return Buffer.from(bytes.subarray(packet, packet + TS_PACKET));
}
