/*
 * Writes the two files of the earlier format, loads the modules and checks which programmes and
 * open attempts come out of them. Then it saves, loads again and expects the same programmes,
 * which shows that the old files are needed only once.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createFakeShell } from '../../src/shell/fake.js';

const desktop = createFakeShell();
const home = process.env.HOME ?? '';

/** Starts the agent's modules again with the files of the previous run. */
async function load() {
  // Without the reset, the import would return the modules that are already loaded, with their
  // programmes in memory. The fresh shell module has not been given a shell, so that is done
  // before programmes is loaded.
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  return import('../../src/services/recording/programmes.js');
}

function put(path: string, content: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, JSON.stringify(content));
}

test('reads once what the version before has stored about its schedules and its unreported recordings', async () => {
  const [from, to] = [-600, 600].map((seconds) => new Date(Date.now() + seconds * 1000).toISOString());
  const film = { title: 'Film', startTime: from, endTime: to, startPaddingSec: 0, endPaddingSec: 0 };
  put(join(desktop.lifecycle.userDataDir, 'schedules.json'), [
    { ...film, id: 'cut', isCutOff: true },
    { ...film, id: 'ended', isEnded: true },
    { ...film, id: 'crashed' },
  ]);
  const note = { begunAtMs: 1, endMs: 2, file: '/tv/a.ts', isStartUnanswered: false, title: null };
  put(join(home, 'Trevik/.cache/captures.json'), {
    version: 1,
    captures: {
      'r-1': { ...note, scheduleId: 'crashed' },
      'lost answer': { ...note, scheduleId: 'gone', isStartUnanswered: true, title: 'News' },
    },
  });

  const { allProgrammes, areRecordsComplete, attemptsLeftOpen, saveProgrammes } = await load();
  const { isPartlyRecorded, isWanted } = await import('../../src/services/recording/nextStep.js');
  const read = allProgrammes().map((one) => [one.schedule.id, isWanted(one), isPartlyRecorded(one)]);
  // 'gone' appears in the captures only, so it is kept for its unreported recording but is not
  // wanted.
  expect(read).toEqual([
    ['cut', true, true],
    ['ended', false, false],
    ['crashed', true, true],
    ['gone', false, true],
  ]);
  expect(attemptsLeftOpen().map(({ attempt }) => [attempt.recordingId, attempt.row])).toEqual([
    ['r-1', 'open'],
    ['lost answer', 'asked'],
  ]);
  expect(areRecordsComplete()).toBe(true);

  saveProgrammes();
  const before = JSON.stringify(allProgrammes());
  rmSync(join(home, 'Trevik/.cache/captures.json'));
  // The captures are deleted and schedules.json is still there, so equal programmes show that the
  // saved ones are used and that the old schedules do not override them.
  expect(JSON.stringify((await load()).allProgrammes())).toBe(before);
  expect(existsSync(join(desktop.lifecycle.userDataDir, 'schedules.json'))).toBe(true);
});
