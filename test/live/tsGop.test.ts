/** Tests the transport stream parser with streams from real encoders. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { beforeAll, expect, test } from 'vitest';
import type { Programme } from '../../household/tuner/programmes.js';
import { loadProgramme } from '../../household/tuner/programmes.js';
import type { StreamFacts } from '../../src/services/live/tsGop.js';
import {
  parsePat,
  parsePmt,
  scanChunk,
  startsGop,
  TS_PACKET,
  TsAligner,
} from '../../src/services/live/tsGop.js';

const PROGRAMMES: Programme[] = ['sd', 'hd', 'h264', 'hevc'];
const streams = new Map<Programme, Buffer>();
beforeAll(async () => {
  for (const name of PROGRAMMES) streams.set(name, (await loadProgramme(name)).between(0, 4));
});

/**
 * `scanChunk` fills this object and relies on it in later calls, so every independent scan needs a
 * new one.
 */
const nothing = (): StreamFacts => ({ pmtPid: null, videoPid: null, videoType: null });

/** Returns the positions of the packets in which key pictures begin, according to a decoder. */
async function keyPictures(ts: Buffer): Promise<number[]> {
  // ffprobe prints one line per picture, with its byte position and flags. A line such as
  // `564,K__` yields 564, the start of the fourth packet; lines without the K are ignored.
  const args = '-v error -select_streams v -show_entries packet=pos,flags -of csv=p=0 -'.split(' ');
  const probe = promisify(execFile)('ffprobe', args, { maxBuffer: 1e8 });
  probe.child.stdin?.end(ts);
  return [...(await probe).stdout.matchAll(/^(\d+),K/gm)].map(([, position]) => Number(position));
}

/** Removes the random access marks, which some stations do not send. */
function withoutMarks(ts: Buffer): Buffer {
  // The streams are shared by all tests, so the marks are removed from a copy.
  const copy = Buffer.from(ts);
  for (let packet = 0; packet < copy.length; packet += TS_PACKET) {
    // Bit 0x20 says that an adaptation field exists, and the next byte is its length. With length
    // 0 there is no flags byte, and byte 5 would already belong to the payload.
    const isAdapted = (copy.readUInt8(packet + 3) & 0x20) !== 0 && copy.readUInt8(packet + 4) > 0;
    if (isAdapted) copy.writeUInt8(copy.readUInt8(packet + 5) & ~0x40, packet + 5);
  }
  return copy;
}

function groupStarts(ts: Buffer): number[] {
  const facts = nothing();
  const starts: number[] = [];
  for (let packet = 0; packet < ts.length; packet += TS_PACKET) {
    // Each packet is scanned alone, so a group start can only be at 0. The facts are kept between
    // the calls because the tables that name the video come in earlier packets.
    if (scanChunk(ts.subarray(packet, packet + TS_PACKET), facts).lastGopAt === 0) starts.push(packet);
  }
  return starts;
}

test.each(PROGRAMMES)('%s: finds the same group starts as a decoder', async (name) => {
  const ts = streams.get(name) as Buffer;
  const expected = await keyPictures(ts);
  expect(expected.length).toBeGreaterThan(2);
  expect(groupStarts(ts)).toEqual(expected);
  // Without the marks, group starts are still found from the picture data, except for HEVC, where
  // none is reported.
  expect(groupStarts(withoutMarks(ts))).toEqual(name === 'hevc' ? [] : expected);
  expect(scanChunk(ts, nothing()).lastGopAt).toBe(expected.at(-1));
});

test('returns complete packets wherever the data is split, and skips garbage before them', () => {
  const ts = (streams.get('sd') as Buffer).subarray(0, 40 * TS_PACKET);
  // The cuts cover single bytes, one byte less and more than a packet, exact packets, and 1000
  // bytes, which are five packets and 60 bytes.
  for (const cut of [1, 187, 188, 189, 1000]) {
    const aligner = new TsAligner();
    const parts: Buffer[] = [];
    for (let at = 0; at < ts.length; at += cut) parts.push(aligner.push(ts.subarray(at, at + cut)));
    for (const part of parts) expect(part.length % TS_PACKET).toBe(0);
    expect(Buffer.concat(parts).equals(ts)).toBe(true);
  }
  // G is 0x47, the byte with which every packet begins, so one matching byte must not be taken for
  // the start of a packet.
  const leftover = Buffer.from('the end of a packet, with a G in it');
  expect(new TsAligner().push(Buffer.concat([leftover, ts])).equals(ts)).toBe(true);
});

test('forgets the old program map when a new table names another one', () => {
  const facts = nothing();
  const { pat, pmt } = scanChunk(streams.get('h264') as Buffer, facts);
  expect(facts).toEqual({ pmtPid: 0x1000, videoPid: 0x100, videoType: 0x1b });
  const moved = Buffer.from(pat as Buffer);
  // The offset skips the packet header and pointer (5 bytes), the table header (8) and the
  // programme number (2). The PID has 13 bits; 0xe000 sets the three reserved bits above it.
  moved.writeUInt16BE(0xe000 | 0x1001, 5 + 8 + 2);
  expect(scanChunk(Buffer.concat([moved, pmt as Buffer]), facts).pmt).toBeNull();
  expect(facts).toEqual({ pmtPid: 0x1001, videoPid: null, videoType: null });
});

test('skips a damaged packet', () => {
  const templates = [...streams.values()].flatMap((ts) =>
    [0, 1, 2, 3, 4].map((n) => ts.subarray(n * TS_PACKET, (n + 1) * TS_PACKET)),
  );
  // A fixed seed gives the same damage in every run, so a failure can be repeated. It must not be
  // 0, because the sequence would then stay at 0.
  let seed = 1;
  const random = (below: number) => {
    seed = (seed * 48_271) % 0x7fffffff;
    return seed % below;
  };
  for (let round = 0; round < 20_000; round += 1) {
    const packet = Buffer.from(templates[random(templates.length)] as Buffer);
    // Changes bytes 3 to 22 and leaves the sync byte and the PID intact, so the parsers get past
    // them. The test passes if nothing throws.
    for (let i = 0; i < 3; i += 1) packet.writeUInt8(random(256), 3 + random(20));
    parsePat(packet, 0);
    parsePmt(packet, 0);
    startsGop(packet, 0, 0x1b);
  }
});
