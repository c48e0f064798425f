/**
 * Gives picture and sound the same PIDs in all segments of a playlist. Adverts often have others. FFmpeg would go on waiting for those
 * of the first segment: a recording would get nothing more, and live TV would stand still.
 */
import type { ProgramStream } from '../../live/tsGop.js';
import { copyPacket, listStreams, PAT_PID, parsePat, readPid } from '../../live/tsGop.js';
import { changePackets } from './packets.js';

/** The tables of the first segment, which all others get, too. */
interface Program {
  pat: Buffer;
  pmt: Buffer;
  pmtPid: number;
  streams: ProgramStream[];
}

/** The program tables with which the playlists began. Null until a segment is read, and for formats without such tables. */
export interface Programs {
  video: Program | null;
  audio: Program | null;
}

/** Packets with this PID are ignored. */
const NO_STREAM = 0x1fff;

/** Yields a segment, but with the PIDs that the first segment of its playlist had. */
export function withSamePids(
  programs: Programs,
  kind: keyof Programs,
  data: AsyncIterable<Buffer>,
): AsyncGenerator<Buffer> {
  let pat: Buffer | null = null;
  let pmtPid: number | null = null;
  let pids = new Map<number, number>();
  return changePackets(data, (packets, packet) => {
    const first = programs[kind]; // another segment that is being read can become the first one at any time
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
      programs[kind] = { pat, pmt: copyPacket(packets, packet), pmtPid, streams };
    } else if (same !== undefined) {
      packets.writeUInt16BE((packets.readUInt16BE(packet + 1) & 0xe000) | same, packet + 1);
    }
  });
}

/** Maps the PIDs of this segment to those of the first one. Only contains PIDs that differ. */
function matchPids(own: readonly ProgramStream[], first: readonly ProgramStream[]): Map<number, number> {
  const without = (streams: readonly ProgramStream[], others: readonly ProgramStream[]) =>
    streams.filter(({ pid, type }) => !others.some((other) => other.pid === pid && other.type === type));
  const free = without(first, own);
  const pids = without(own, first).map(({ pid, type }): [number, number] => {
    const at = free.findIndex((stream) => stream.type === type);
    return [pid, at < 0 ? NO_STREAM : (free.splice(at, 1)[0]?.pid ?? NO_STREAM)];
  });
  return new Map(pids.some(([, pid]) => pid !== NO_STREAM) ? pids : []);
}

/** Leaves the packet its place in the count of packets, which is in the lower half of the fourth byte. */
function replacePacket(packets: Buffer, packet: number, by: Buffer): void {
  const counter = packets.readUInt8(packet + 3) & 0x0f;
  by.copy(packets, packet);
  packets.writeUInt8((by.readUInt8(3) & 0xf0) | counter, packet + 3);
}
