/** Tests the PSIP parser on a recorded stream. `station.txt` lists its content as printed by another decoder. */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { packets, section, text, uint } from '../../household/tuner/stationTables.js';
import type { PsipResult } from '../../src/services/guide/psipParser.js';
import {
  GPS_EPOCH_UNIX,
  PSIP_BASE_PID,
  PsipCollector,
  TID_EIT,
  TID_ETT,
  TID_MGT,
  TID_STT,
  TID_TVCT,
} from '../../src/services/guide/psipParser.js';

const stream = readFileSync(new URL('./station.m2t', import.meta.url));
/**
 * Sorted like the output of `print`, so that the comparison does not depend on the order in which
 * tables arrive.
 */
const printed = readFileSync(new URL('./station.txt', import.meta.url), 'utf8')
  .trim()
  .split('\n')
  .sort();
const PACKET = 188;

function collect(...chunks: Buffer[]): PsipResult {
  const collector = new PsipCollector();
  for (const chunk of chunks) collector.push(chunk);
  return collector.result();
}

/** Returns the result in the format of `station.txt`. */
function print({ channels, events, gpsUtcOffset, sttUnix }: PsipResult): string[] {
  const hex = (value: number, digits: number) => value.toString(16).padStart(digits, '0');
  // Reverses the parser's conversion from GPS to Unix time by adding the leap seconds back. A
  // missing clock prints as NaN.
  const gps = (unix: number | null) => (unix ?? Number.NaN) - GPS_EPOCH_UNIX + gpsUtcOffset;
  // The id in an ETT line is the source id followed by the event id times 4 plus 2. Event 77 of
  // source 9001 (hex) gives 77 * 4 + 2 = 310 = 0x136, so the id is 90010136.
  return [
    `STT gps=${gps(sttUnix)} off=${gpsUtcOffset}`,
    ...channels.map(
      ({ channel, sourceId, program, name }) =>
        `VCT ${channel} src=${hex(sourceId, 4)} prog=${program} name=${name}`,
    ),
    ...events.flatMap(({ sourceId, eventId, startUnix, durationSec, title, description }) => [
      `EIT src=${hex(sourceId, 4)} ev=${eventId} gps=${gps(startUnix)} dur=${durationSec} title=${title}`,
      ...(description === null
        ? []
        : [`ETT id=${hex(sourceId, 4)}${hex(eventId * 4 + 2, 4)} text=${description}`]),
    ]),
  ].sort();
}

test('reads the same tables as another decoder, wherever the stream is split into chunks', () => {
  const whole = collect(stream);
  expect(print(whole)).toEqual(printed);
  expect(whole).toMatchObject({ eitTables: 2, ettCount: 3, crcFailures: 0, compressedStrings: 0 });
  // One byte per chunk is the hardest split: each header, length and checksum arrives in pieces.
  expect(collect(...[...stream].map((byte) => Buffer.from([byte])))).toEqual(whole);
  // Two chunks with the cut at every possible position, including those inside packet headers.
  for (let cut = 1; cut < stream.length; cut++) {
    expect(print(collect(stream.subarray(0, cut), stream.subarray(cut)))).toEqual(printed);
  }
});

test('reads all tables from their repetition when the stream starts inside a packet, or a packet is lost or damaged', () => {
  // Up to 187 bytes of the first packet remain, and at 188 it is missing altogether. The parser
  // has to find the next packet start by itself.
  for (let start = 1; start <= PACKET; start++)
    expect(print(collect(stream.subarray(start)))).toEqual(printed);
  for (let packet = 0; packet < stream.length; packet += PACKET) {
    const before = stream.subarray(0, packet);
    const after = stream.subarray(packet + PACKET);
    const damaged = Buffer.from(stream.subarray(packet, packet + PACKET));
    // Flips one bit behind the packet header. The checksum must reject that section, which is why
    // exactly one failure is counted below.
    damaged.writeUInt8(damaged.readUInt8(20) ^ 1, 20);
    expect(print(collect(before, after))).toEqual(printed);
    const result = collect(before, damaged, after);
    expect(print(result)).toEqual(printed);
    expect(result.crcFailures).toBe(1);
  }
});

test('converts all times with the leap seconds of the latest clock table, or with 18 without a clock table', () => {
  expect(collect()).toMatchObject({ gpsUtcOffset: 18, sttUnix: null });
  const clock = section(TID_STT, 0, [uint(4, 1_384_035_217), uint(1, 18), uint(2, 0)]);
  const starts = ({ events }: PsipResult) => events.map(({ startUnix }) => startUnix);
  const later = collect(stream, packets(PSIP_BASE_PID, [clock], new Map()));
  // Unix time is GPS time minus the leap seconds. The appended clock says 18, one more than the
  // recording, so each start moves one second earlier, including those of events read before that
  // clock.
  expect(starts(later)).toEqual(starts(collect(stream)).map((start) => start - 1));
});

test('updates lastNewSectionAt for new sections, but not for repeated or damaged ones', () => {
  let now = 1000;
  const collector = new PsipCollector(() => now);
  // The clock advances before each push, so the first push happens at 2000, the second at 3000 and
  // so on.
  const push = (bytes: Buffer) => {
    now += 1000;
    collector.push(bytes);
    return collector.lastNewSectionAt;
  };
  const round = stream.subarray(0, stream.length / 3);
  expect(push(round)).toBe(2000);
  // The same bytes again at 3000 bring nothing new, so the time stays at 2000.
  expect(push(round)).toBe(2000);
  const description = section(TID_ETT, 0, [uint(4, 0x90010136), text('Cancelled')], 1);
  const damaged = Buffer.from(description);
  // Changes one byte without updating the checksum. The push at 4000 therefore leaves the time
  // alone, while the intact section at 5000 counts as new.
  damaged.writeUInt8(0x21, 30);
  expect(push(packets(0x1e00, [damaged], new Map()))).toBe(2000);
  expect(push(packets(0x1e00, [description], new Map()))).toBe(5000);
  expect(collector.result().events[0]?.description).toBe('Cancelled');
});

/**
 * Each text starts with a count byte for a single string. It is cut off and replaced by one count
 * for all of them.
 */
const languages = (...texts: Buffer[]) =>
  Buffer.concat([uint(1, texts.length), ...texts.map((one) => one.subarray(1))]);
/**
 * Builds a single English string with one segment whose compression and mode are free to choose.
 * Latin-1 stores one byte per character, so the length byte is right for these raw bytes.
 */
const segment = (compression: number, mode: number, bytes: string) =>
  Buffer.concat([
    Buffer.from('\x01eng\x01'),
    Buffer.from([compression, mode, bytes.length]),
    Buffer.from(bytes, 'latin1'),
  ]);

// The UTF-16 bytes read as N, a zero, U+0113, a space and half a character. The zero, the trailing
// space and the odd byte are dropped, which leaves two letters.
test.each([
  ['the English text after a Spanish one', languages(text('Noticias', 'spa'), text('News')), 'News', 0],
  [
    'the first text when none is English',
    languages(text('Noticias', 'spa'), text('Nouvelles', 'fra')),
    'Noticias',
    0,
  ],
  ['a mark in place of a compressed text', segment(2, 0, 'abc'), '[huffman2]', 1],
  ['UTF-16 without zeros and an odd last byte', segment(0, 0x3f, '\0N\0\0\x01\x13\0 \0'), 'Nē', 0],
  ['nothing without texts', uint(1, 0), null, 0],
])('reads %s', (_, words, description, compressedStrings) => {
  // Addresses the first event of the recording, so this text replaces the description that the
  // stream itself supplies.
  const ett = section(TID_ETT, 0, [uint(4, 0x90010136), words], 1);
  const result = collect(stream, packets(0x1e00, [ett], new Map()));
  expect(result.events[0]?.description).toBe(description);
  expect(result.compressedStrings).toBe(compressedStrings);
});

test('does not throw on tables with a valid checksum and random content', () => {
  // The fixed seed makes each run use the same tables, so a failure can be repeated.
  let seed = 1;
  const random = (limit: number) => {
    seed = (seed * 48_271) % 0x7fffffff;
    return seed % limit;
  };
  const tables = [TID_MGT, TID_TVCT, TID_EIT, TID_ETT, TID_STT];
  for (let round = 0; round < 20_000; round++) {
    // Two thirds of the bytes are below 4. Such small counts and lengths often fit the body, which
    // leads the parser deeper into the table than uniform bytes would.
    const body = Buffer.from(
      Array.from({ length: random(60) }, () => (random(3) === 0 ? random(256) : random(4))),
    );
    const table = section(tables[random(tables.length)] ?? 0, random(3), [body]);
    // Reading the length also fails if a title is not a string.
    collect(packets(PSIP_BASE_PID, [table, table], new Map())).events.map(({ title }) => title.length);
  }
});
