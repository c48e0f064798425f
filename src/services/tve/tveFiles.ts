/** Reads and writes the state files of the TV networks, below `~/.trevik/tve/`. */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { readJsonFile, writeFileAtomic } from '../../util/atomicFile.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord } from '../../util/records.js';

type Name = 'catalog.json' | 'status.json' | 'freezes.json';

/** Returns an empty record if the file is missing or unreadable. */
export function readStateFile(name: Name): JsonRecord {
  return asRecord(readJsonFile(pathOf(name)));
}

/** Only logs a failure, because the state in memory is still valid. */
export function writeStateFile(name: Name, content: JsonRecord): void {
  try {
    writeFileAtomic(pathOf(name), JSON.stringify(content, null, 2));
  } catch (error) {
    console.warn(`[tve] could not write ${name}`, error);
  }
}

export function removeStateFile(name: Name): void {
  try {
    rmSync(pathOf(name), { force: true });
  } catch (error) {
    console.warn(`[tve] could not remove ${name}`, error);
  }
}

function pathOf(name: Name): string {
  return join(appHome(), '.trevik', 'tve', name);
}
