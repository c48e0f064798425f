/**
 * Gives picture and sound the same PIDs in all segments of a playlist. Adverts often have others. FFmpeg would go on waiting for those
 * of the first segment: a recording would get nothing more, and live TV would stand still.
 */
import type { ProgramStream } from '../../live/tsGop.js';
import { copyPacket, listStreams, PAT_PID, parsePat, readPid } from '../../live/tsGop.js';
import { changePackets } from './packets.js';

/** The tables of the first segment, which all others get, too. */
export interface Program {
  pat: Buffer;
  pmt: Buffer;
  pmtPid: number;
  streams: ProgramStream[];
}

/** Packets with this PID are ignored. */
const NO_STREAM = 0x1fff;

/** Yields a segment with the PIDs of `first`. If that is null, the segment is the first one, and is passed to `remember`. */
export function withPidsOf(
  first: Program | null,
  data: AsyncIterable<Buffer>,
  remember: (program: Program) => void,
): AsyncGenerator<Buffer> {
  let pat: Buffer | null = null;
  let pmtPid: number | null = null;
  let pids = new Map<number, number>();
  return changePackets(data, (packets, packet) => {
    const pid = readPid(packets, packet + 1);
    const streams = pid === pmtPid ? listStreams(packets, packet) : null;
    const same = pids.get(pid);
    if (pid === PAT_PID) {
      pat = copyPacket(packets, packet);
      pmtPid = parsePat(packets, packet) ?? pmtPid;
      if (first !== null && pmtPid !== first.pmtPid) replacePacket(packets, packet, first.pat);
    } else if (streams !== null && pmtPid !== null && first !== null) {
      pids = matchPids(streams, first.streams);
      if (pids.size > 0 || pmtPid !== first.pmtPid) replacePacket(packets, packet, first.pmt);
    } else if (streams !== null && pmtPid !== null && pat !== null) {
      remember({ pat, pmt: copyPacket(packets, packet), pmtPid, streams });
    } else if (same !== undefined) {
      packets.writeUInt16BE((packets.readUInt16BE(packet + 1) & 0xe000) | same, packet + 1);
    }
  });
}

/** Returns the PID of the first segment for each PID of this one; nothing if they are the same already. */
function matchPids(own: readonly ProgramStream[], first: readonly ProgramStream[]): Map<number, number> {
  if (first.every(({ pid }) => own.some((stream) => stream.pid === pid))) return new Map();
  const free = [...first];
  return new Map(
    own.map(({ pid, type }) => {
      const at = free.findIndex((stream) => stream.type === type);
      return [pid, at < 0 ? NO_STREAM : (free.splice(at, 1)[0]?.pid ?? NO_STREAM)];
    }),
  );
}

/** Leaves the packet its place in the count of packets, which is in the lower half of the fourth byte. */
function replacePacket(packets: Buffer, packet: number, by: Buffer): void {
  const counter = packets.readUInt8(packet + 3) & 0x0f;
  by.copy(packets, packet);
  packets.writeUInt8((by.readUInt8(3) & 0xf0) | counter, packet + 3);
}
