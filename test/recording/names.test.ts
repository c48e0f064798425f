/*
 * Checks how titles and ids become names of files and folders. Titles of shows are repaired and
 * shortened until they fit, while a folder name typed by the user is either tidied or refused with
 * a reason. The two predicates at the end only accept or reject a value.
 */
import { expect, test } from 'vitest';
import { captureFileName, isEpisodeNumber } from '../../src/services/recording/recordingName.js';
import { checkFolderName, showFolderName } from '../../src/services/recording/saveFolder.js';
import { isSafeMediaId } from '../../src/util/mediaId.js';

const news = {
  date: '2026-03-14',
  title: 'Evening News',
  season: null,
  episode: null,
  episodeTitle: null,
};
const pilot = { season: 2, episode: 5, episodeTitle: 'Pilot' };

test.each([
  [{}, 'Evening News'],
  [pilot, 'Evening News - S02E05 - Pilot'],
  [{ ...pilot, copy: 2 }, 'Evening News - S02E05 - Pilot (2)'],
  [{ ...pilot, copy: 1 }, 'Evening News - S02E05 - Pilot'],
  [{ title: 'Who? What/Where: Now', episode: 5, episodeTitle: 'Part 1' }, 'Who- What-Where- Now - Part 1'],
  [{ title: '   ' }, 'Unknown'],
  [{ title: ' Late\t \u3000Show ' }, 'Late Show'],
  [{ title: 'No\0pe' }, 'Nope'],
  [{ season: 2.5, episode: 3 }, 'Evening News'],
  [{ season: 0, episode: 0, episodeTitle: '  ' }, 'Evening News - S00E00'],
  [{ season: 2026, episode: 104, episodeTitle: 'A/B' }, 'Evening News - S2026E104 - A-B'],
])('a recording with %j gets the file name "2026-03-14 - %s.ts"', (parts, name) => {
  expect(captureFileName({ ...news, ...parts })).toBe(`2026-03-14 - ${name}.ts`);
});

test('shortens names that are too long by whole characters, the episode title first', () => {
  const family = '👨‍👩‍👧‍👦'; // one visible character with 25 bytes
  const episode = captureFileName({ ...news, ...pilot, episodeTitle: family.repeat(20), copy: 12 });
  // The text before the first family takes 37 bytes and " (12).ts" takes 8, so eight families of
  // 25 bytes make 245. A ninth would make 270, more than the 255 that are allowed.
  expect(episode).toBe(`2026-03-14 - Evening News - S02E05 - ${family.repeat(8)} (12).ts`);
  expect(Buffer.byteLength(episode)).toBeLessThanOrEqual(255);

  const title = captureFileName({ ...news, ...pilot, title: 'é'.repeat(200) });
  // The episode title is dropped entirely before the show title is cut. 13 bytes for the date, 115
  // × 2 for the title, 9 for the episode number and 3 for the ending are exactly 255.
  expect(title).toMatch(/^2026-03-14 - é{115} - S02E05\.ts$/);
  // 85 characters of three bytes each are 255 bytes.
  expect(showFolderName('語'.repeat(100))).toBe('語'.repeat(85));
});

test.each([
  ['???', '---', '---'],
  ['..', '..', 'Unknown'],
  ['What If...', 'What If...', 'What If'],
  ['Con', 'Con', 'Con_'],
  ['nul.old', 'nul.old', 'nul_.old'],
  ['Console', 'Console', 'Console'],
])('the folder of the show %j is called %j, and %j on Windows', (title, here, onWindows) => {
  expect(showFolderName(title, 'linux')).toBe(here);
  expect(showFolderName(title, 'win32')).toBe(onWindows);
});

test.each([
  ['  Kids   films ', 'Kids films'],
  ['com0', 'com0'],
  ['x'.repeat(100), 'x'.repeat(100)],
  ['x'.repeat(101), 'longer than 100'],
  [5, 'must be text'],
  [' \t', 'is empty'],
  ['a\u0007b', 'control character'],
  ['a/b', `can't contain / \\ : * ? " < > |`],
  ['...', 'start with a dot'],
  ['end.', 'end with a dot'],
  ['CON', 'reserved'],
  ['lpt9.txt', 'reserved'],
])('the folder name %j from the user is read as, or refused with, %j', (given, expected) => {
  const verdict = checkFolderName(given);
  // For a refusal the table holds only a part of the reason, hence toContain.
  expect(verdict.ok ? verdict.name : verdict.reason).toContain(expected);
});

test('accepts only plain ids in file names, and only whole numbers for episodes', () => {
  const safe = ['a', '0f8e-11', 'rec_1.b', 'a'.repeat(128)];
  const unsafe = ['', '.a', '-a', 'a/b', 'a..b', 'a\n', 'a'.repeat(129), 7, null];
  // The filter keeps the order, so equality proves both that the plain ids pass and that the other
  // values fail.
  expect([...safe, ...unsafe].filter(isSafeMediaId)).toEqual(safe);
  // Episode numbers end at 999, but a season may be a year, as S2026E104 above shows.
  expect([0, 999, 1000, -1, 2.5, '7'].filter(isEpisodeNumber)).toEqual([0, 999]);
});
