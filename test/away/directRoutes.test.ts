/*
 * Pins down which request targets are accepted from outside and which query parameters travel with
 * them. readAwayTarget turns a raw target into a kind, or null if it is not listed, and
 * forwardableStreamQuery builds a new query from the parameters that pass. Both are called
 * directly, without a server.
 */
import { expect, test } from 'vitest';
import { forwardableStreamQuery, readAwayTarget } from '../../src/services/away/directRoutes.js';

/**
 * Dot segments are resolved before the comparison, so the last entry counts as
 * /stream/45.1/status.
 */
const LISTED = [
  '/stream/45.1/playlist.m3u8?quality=720p',
  '/stream/45.1/stream_2.m3u8',
  '/stream/45.1/seg_0012.ts',
  '/stream/45.1/progress',
  '/recording/3f0c-1/stream.m3u8',
  '/recording/3f0c-1/seg_1.ts',
  '/library/a1/stream-t90.m3u8',
  '/library/a1/t90_seg_3.ts',
  '/library/a1/direct-hac_seg_3.ts',
  '/library/a1/download-720.mp4',
  '/library/a1/subtitles/en.1',
  '/library/a1/thumb.jpg',
  '/recording/x/../../stream/45.1/status',
];

const NOT_LISTED = [
  '/',
  '/health',
  '/stream/45.1/raw.ts',
  '/stream/45.1/stop',
  '/stream/45.1/breaks/watch',
  '/stream/../playlist.m3u8',
  '/stream/a%2Fb/playlist.m3u8',
  '/stream/45.1/../../health',
  '/stream/45.1/%2e%2e/%2e%2e/health',
  '/stream/45.1/playlist.m3u8/',
  `/recording/${'a'.repeat(65)}/stream.m3u8`,
  '/library/a1/download-1080.mp4',
  '/library/a1/direct-toolong.json',
  '//stream/45.1/playlist.m3u8',
  '/\\evil/stream/45.1/playlist.m3u8',
  'http://recorder/stream/45.1/playlist.m3u8',
  '',
];

test('accepts only the listed paths', () => {
  // Filtering keeps the offending targets, so a failure prints them by name.
  expect(LISTED.filter((target) => readAwayTarget(target)?.kind !== 'stream')).toEqual([]);
  expect(NOT_LISTED.filter((target) => readAwayTarget(target) !== null)).toEqual([]);
  expect(readAwayTarget('/direct/probe?n=1')?.kind).toBe('probe');
});

// A parameter given twice is dropped altogether instead of keeping its first value, as the third
// row shows.
test.each([
  ['position=12.5&quality=best&reason=downshift&w=320', 'position=12.5&quality=best&reason=downshift&w=320'],
  ['dt=v1.a.b&token=t&x=1&quality=720p', 'quality=720p'],
  ['quality=720p&quality=best', ''],
  ['quality=a.ts&w=12345&position=1e9&reason=up', ''],
])('forwards the query "%s" as "%s"', (query, forwarded) => {
  expect(forwardableStreamQuery(new URLSearchParams(query))).toBe(forwarded);
});
