/** Puts finished recordings of a simulated station into a household's library. */
import { copyFileSync, mkdtempSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import os, { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ItemRow } from '../../household/backend/libraryItems.js';
import type { Stretch } from '../../household/tuner/station.js';
import { makeStation } from '../../household/tuner/station.js';
import type { Household } from '../household.js';

export const ANALYSIS_LIMIT_MS = 100_000;

/**
 * The priorities that the agent has set. They have no effect here: at a low priority, the analyses would get almost no
 * processor time while other tests run.
 */
export const priorities = new Set<number>();
replaceInOs({ setPriority: (_pid: number, priority: number) => void priorities.add(priority) });

/** Replaces functions of `node:os`, also for modules that import them by their names. */
export function replaceInOs(functions: Partial<Record<keyof typeof os, unknown>>): void {
  Object.assign(os, functions);
  syncBuiltinESMExports();
}

const CODECS = '-c:v libx264 -preset ultrafast -g 20 -c:a aac -f mpegts'.split(' ');

/** Makes a recording and returns its path. The agent does not know it yet. */
export async function makeRecording(plan: readonly Stretch[], options: string[] = []): Promise<string> {
  const path = join(mkdtempSync(join(tmpdir(), 'station-')), 'recording.ts');
  await makeStation(path, plan, [...options, ...CODECS]);
  return path;
}

/** Adds a recording to the backend's list. With a file, it is on this computer, too. */
export async function addRecording(
  { backend }: Household,
  id: string,
  file: string | null,
  fields: Partial<ItemRow> = {},
): Promise<ItemRow> {
  const { getRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  const source_path = join(await getRecordingsDir(), `recording-${id}.ts`);
  if (file !== null) copyFileSync(file, source_path);
  const item = {
    id,
    source_path,
    is_recording: true,
    recording_id: `recording-${id}`,
    channel_number: '2.1',
  };
  const row = { ...item, skip_markers: null, ...fields };
  backend.libraryItems.items.push(row);
  return row;
}
