/*
 * Saves and loads a small map of visits, and damages or blocks its file to see what survives. Each
 * start() creates a new object that knows nothing of earlier ones, so it shows what is on disk,
 * while an object already in use shows what it holds in memory.
 */
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { createStateFile } from '../../src/util/stateFile.js';

const folder = join(homedir(), 'state');
const path = join(folder, 'visits.json');
const onWriteError = vi.fn();

/** What a module sees after a start of the agent. */
const start = (more: { secret?: boolean } = {}) =>
  createStateFile({
    path: () => path,
    parse: (content) => new Map<string, number>(Array.isArray(content) ? content : []),
    toText: (visits) => JSON.stringify([...visits]),
    onWriteError,
    ...more,
  });

beforeEach(() => {
  rmSync(folder, { recursive: true, force: true });
  onWriteError.mockReset();
});

test('keeps the state for the next run, and starts empty when the file is damaged', () => {
  const file = start();
  expect(file.save(file.load().set('ann', 2))).toBe(true);
  expect(start().load()).toEqual(new Map([['ann', 2]]));
  // The cut leaves [["an, which is no valid JSON. A new object falls back to an empty map, while
  // the old one keeps its copy.
  writeFileSync(path, readFileSync(path, 'utf8').slice(0, 5));
  expect(start().load()).toEqual(new Map());
  expect(file.load().get('ann')).toBe(2);
});

test('keeps the state in memory while writing fails, and reports only the first failure', () => {
  const file = start();
  // With a file at the folder's path, the folder cannot be created and each write fails.
  writeFileSync(folder, 'a file in place of the folder');
  for (const visits of [1, 2]) expect(file.save(new Map([['ann', visits]]))).toBe(false);
  expect(file.load().get('ann')).toBe(2);
  expect(onWriteError).toHaveBeenCalledTimes(1);

  rmSync(folder);
  expect(file.save(file.load())).toBe(true);
  expect(start().load().get('ann')).toBe(2);
  rmSync(folder, { recursive: true });
  writeFileSync(folder, '');
  // The successful save in between makes this failure a first one again, so it is reported.
  file.save(file.load());
  expect(onWriteError).toHaveBeenCalledTimes(2);
});

test('hides a secret file from other users', () => {
  // The folder already exists with default rights, so save has to tighten them as well.
  mkdirSync(folder);
  start({ secret: true }).save(new Map());
  expect([folder, path].map((name) => (statSync(name).mode & 0o777).toString(8))).toEqual(['700', '600']);
});
