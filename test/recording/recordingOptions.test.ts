/*
 * Tests how the options for a recording are read from a start reply, merged with guide data and
 * remembered on disk. Every test begins with freshly loaded modules, and a test can restart them
 * on the same data folder to prove that a value came from the file rather than from memory.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeShell } from '../../src/shell/fake.js';

let options: typeof import('../../src/services/recording/recordingOptions.js');
let offListFile: string;

/** Starts the agent's modules again with the same data folder. */
async function restart(userDataDir?: string): Promise<void> {
  // Without the reset, the imports below would return the cached modules with their old state. The
  // shell is set on the new instance before the options are loaded.
  vi.resetModules();
  const fake = createFakeShell(userDataDir);
  (await import('../../src/shell/index.js')).setShell(fake);
  options = await import('../../src/services/recording/recordingOptions.js');
  offListFile = join(fake.lifecycle.userDataDir, 'commercial-detection-off.json');
}

beforeEach(() => restart());

const none = { season: null, episode: null, episodeTitle: null, commercialDetection: true };

// Snake case wins unless it is null: season null with saveSeason 4 gives 4, but episode 2 beats 4.
// Values outside 0 to 999 or of the wrong type fall back to the defaults, so the string 'false'
// leaves detection on.
test.each([
  [undefined, {}],
  [['save_season'], {}],
  [
    { save_season: 0, save_episode: 999 },
    { season: 0, episode: 999 },
  ],
  [
    { save_season: null, saveSeason: 4, save_episode: 2, saveEpisode: 4 },
    { season: 4, episode: 2 },
  ],
  [{ save_season: 1000, save_episode: '3' }, {}],
  [{ save_episode_title: ' The \t  End ' }, { episodeTitle: 'The End' }],
  [{ save_episode_title: 'x'.repeat(513) }, {}],
  [{ saveEpisodeTitle: '  ' }, {}],
  [{ commercial_detection: 'false' }, {}],
  [{ commercialDetection: false }, { commercialDetection: false }],
])('reads the start reply %j as %j', (reply, expected) => {
  expect(options.readStartOptions(reply)).toEqual({ ...none, ...expected });
});

test("combines the user's episode title with the guide's numbers", () => {
  const guide = { seasonNumber: 2, episodeNumber: 5, episodeTitle: 'Pilot' };
  const chosen = options.readStartOptions({ save_episode_title: 'Mine' });
  expect(options.fileEpisodeParts(guide, chosen)).toEqual({ season: 2, episode: 5, episodeTitle: 'Mine' });
  expect(options.fileEpisodeParts({}, options.readStartOptions())).toEqual({
    season: null,
    episode: null,
    episodeTitle: null,
  });
});

test('remembers recordings without commercial detection after a restart, up to a maximum number', async () => {
  // The list already has 5000 usable ids, '0' to '4999', so adding 'new' pushes out the oldest,
  // '0'.
  writeFileSync(
    offListFile,
    JSON.stringify({ recordingIds: ['', 7, ...Array.from(Array(5000).keys(), String)] }),
  );
  options.markCommercialDetectionOff('new');
  options.markCommercialDetectionOff('');
  // Joining with '..' strips the file name, which gives the same data folder again.
  await restart(join(offListFile, '..'));
  expect(options.isCommercialDetectionOff('new')).toBe(true);
  expect(options.isCommercialDetectionOff('0')).toBe(false);
  expect(options.isCommercialDetectionOff('')).toBe(false);
  expect(JSON.parse(readFileSync(offListFile, 'utf8')).recordingIds).toHaveLength(5000);
  // Either the argument or the reply can turn detection off.
  expect(options.shouldDetectCommercials(undefined, { commercial_detection: false })).toBe(false);
  expect(options.shouldDetectCommercials(false, {})).toBe(false);
  expect(options.shouldDetectCommercials(undefined, null)).toBe(true);
});

test('treats a damaged list as empty and replaces it with the next entry', () => {
  writeFileSync(offListFile, '{"recordingIds": [');
  expect(options.isCommercialDetectionOff('a')).toBe(false);
  options.markCommercialDetectionOff('a');
  expect(readFileSync(offListFile, 'utf8')).toBe('{"version":1,"recordingIds":["a"]}');
});
