/*
 * Pins down how `normalizeSchedule` reads rows with differing field names and fills gaps with
 * defaults, and how `effectiveWindow` then widens the programme's times by its padding.
 */
import { expect, test } from 'vitest';
import { effectiveWindow, normalizeSchedule } from '../../src/services/recording/schedule.js';

/**
 * An empty row gets these defaults, among them 30 seconds of end padding.
 */
const bare = {
  title: 'Untitled',
  startPaddingSec: 0,
  endPaddingSec: 30,
  type: 'once',
  sourceType: 'ota',
  streamUrl: null,
  drm: false,
};

// Only the fields given are compared. Padding in minutes beats `paddingSeconds`, even when it is
// 0: the end gets 0 seconds, not 90.
test.each([
  [{}, bare],
  [
    { program_title: 'News', title: '', channelNumber: 7, drm: 'true' },
    { title: 'News', channelNumber: '7', drm: false },
  ],
  [
    { start_padding_min: 2, end_padding_min: 0, paddingSeconds: 90 },
    { startPaddingSec: 120, endPaddingSec: 0 },
  ],
  [{ paddingSeconds: 90 }, { startPaddingSec: 0, endPaddingSec: 90 }],
  [
    { season: 3, episode_number: 'x' },
    { seasonNumber: 3, episodeNumber: undefined },
  ],
  [
    { season_number: null, seasonNumber: '4', episode: '' },
    { seasonNumber: 4, episodeNumber: 0 },
  ],
  [
    { source_type: 'tve', stream_url: 'tve:one' },
    { sourceType: 'tve', streamUrl: 'tve:one' },
  ],
])('reads the row %j as %j', (row, schedule) => {
  expect(normalizeSchedule(row)).toMatchObject(schedule);
});

// One minute before and two after turn 20:00 to 21:00 into 19:59 to 21:02.
test("padding extends the recorded time, but not the programme's times", () => {
  const row = {
    start_time: '2026-03-14T20:00:00Z',
    end_time: '2026-03-14T21:00:00+00:00',
    start_padding_min: 1,
    end_padding_min: 2,
  };
  const at = (time: string) => Date.parse(`2026-03-14T${time}Z`);
  expect(effectiveWindow(normalizeSchedule(row))).toEqual({
    startMs: at('20:00:00'),
    endMs: at('21:00:00'),
    effStartMs: at('19:59:00'),
    effEndMs: at('21:02:00'),
  });
});
