/*
 * Runs driveProgram.ts where it may mount drives, and checks the library rows that it prints as
 * JSON after its scans. The scan "whole" is the reference: while drives are merely away, the rows
 * must stay equal to it, including ids and subtitles. The last six steps are about copies,
 * deletions and exchanged disks, and have expectations of their own.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

/**
 * Mirrors the object that print() writes in the program. Nothing checks it when it is parsed, so
 * both have to change together.
 */
interface Step {
  title: string;
  notice: string;
  /** The path, id and duration of each film, and the ids of its subtitles. */
  rows: [path: string, id: string, durationSec: number | null, ...subtitles: string[]][];
}

test('keeps the items of films on an unplugged drive, and removes those of films deleted from a disk or from its copy, unless several drives take turns', async () => {
  const program = new URL('./driveProgram.ts', import.meta.url).pathname;
  // The new network namespace starts with its loopback device down, and the household's servers
  // need it. The mounts hide the computer's own /media and /run from the program only.
  const drives =
    'ip link set lo up && mount -t tmpfs tmpfs /media && mount -t tmpfs tmpfs /run && exec "$0" "$@"';
  const args = ['-rmn', 'sh', '-c', drives, process.execPath, '--import', 'tsx', program];
  const { stdout } = await promisify(execFile)('unshare', args);
  const steps = stdout.match(/^\{"title".*/gm)?.map((line): Step => JSON.parse(line)) ?? [];
  // Cuts the last six steps off the array, so that the next line sees only the earlier ones. A
  // further print() at the end of the program would shift all these names.
  const [copied, lessOne, lessAll, byTurns, yearLater, renamed] = steps.splice(-6);
  const [first, whole, ...later] = steps;
  const pick = (step: Step | undefined, column: 1 | 2) => step?.rows.map((row) => row[column]);
  expect(pick(first, 2)).toEqual([null, null, null, null, null, null]);
  expect(pick(whole, 2)).toEqual([2, 2, 2, 2, 2, 2]);
  // The films measured later are still the same items.
  expect(pick(whole, 1)).toEqual(pick(first, 1));
  expect(whole?.rows.flatMap(([, , , ...subtitles]) => subtitles)).toHaveLength(3);
  expect(later.map(({ title }) => title)).toEqual([
    'away',
    'away, with a file in its mount point',
    'still away',
    'the server shares the folders without their disks',
    'a container gets the folders without their disks',
    'pulled out while walking',
    'pulled out while subtitling',
    'pulled out while deleting',
    'back again',
  ]);
  for (const { title, rows } of later) expect(rows, title).toEqual(whole?.rows);
  expect(copied?.rows).toEqual(whole?.rows);
  const inShare = (whole?.rows ?? []).filter(([path]) => path.includes('/share/'));
  // Rows are sorted by path, so index 1 is B.mkv, the copy that was deleted.
  expect(lessOne?.rows).toEqual(whole?.rows.filter((row) => row !== inShare[1]));
  expect(lessAll?.rows).toEqual(whole?.rows.filter((row) => !inShare.includes(row)));
  const namesIn = (folder: string, step: Step | undefined) =>
    step?.rows.flatMap(([path]) => new RegExp(`${folder}/(\\w+)`).exec(path)?.[1] ?? []);
  expect(namesIn('share', byTurns)).toEqual(['Christmas', 'Holiday', 'Wedding']); // nobody can know on which drive a missing film is
  expect(namesIn('share', yearLater)).toEqual(['Christmas']);
  expect(namesIn('btrfs', renamed)).toEqual(['Film']);
  expect(later[0]?.notice).toContain('2 folders not scanned: Films (/media/ann/one is ');
});
