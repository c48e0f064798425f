/** Writes a line about every end of the agent to a file, to explain it later. */

import { appendFileSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { config } from '../../config.js';

export interface ExitJournalEntry {
  /** Null when the line cannot be parsed. `reason` is then the whole line. */
  ts: string | null;
  reason: string;
  raw: string;
}

export interface ExitJournalResult {
  path: string | null;
  /** Newest first. */
  entries: ExitJournalEntry[];
}

export const EXIT_JOURNAL_DEFAULT_LIMIT = 20;
export const EXIT_JOURNAL_MAX_LIMIT = 200;

let registeredPath: string | null = null;
let recorded = false;

export function setExitJournalPath(path: string): void {
  registeredPath = path;
}

/** Writes synchronously, because nothing asynchronous runs during the exit. Ignores errors. */
export function recordExitReason(reason: string): void {
  recorded = true;
  if (registeredPath === null) return;
  try {
    mkdirSync(dirname(registeredPath), { recursive: true });
    appendFileSync(registeredPath, `${new Date().toISOString()} pid=${process.pid} ${reason}\n`);
  } catch {
    // the process exits anyway
  }
}

export function isExitReasonRecorded(): boolean {
  return recorded;
}

/** Logs how the previous run ended. */
export function logPreviousExit(): void {
  let text: string;
  try {
    text = readFileSync(registeredPath ?? '', 'utf8');
  } catch {
    console.log('[shutdown] no previous exit recorded (first run or unclean death)');
    return;
  }
  const last = text.trim().split('\n').at(-1);
  if (last) console.log(`[shutdown] previous exit: ${last}`);
}

export function getExitJournalPath(): string | null {
  return config.exitJournalPath ?? registeredPath;
}

export function readExitJournal(limit = EXIT_JOURNAL_DEFAULT_LIMIT): ExitJournalResult {
  const path = getExitJournalPath();
  if (path === null) return { path, entries: [] };
  try {
    const lines = readFileSync(path, 'utf8').split('\n');
    const newestFirst = lines.filter((line) => line.trim() !== '').reverse();
    return { path, entries: newestFirst.slice(0, limit).map(parseExitJournalLine) };
  } catch {
    return { path, entries: [] };
  }
}

export function parseExitJournalLine(line: string): ExitJournalEntry {
  const match = /^(\S+) pid=\d+ (.*)$/.exec(line);
  if (!match?.[1] || Number.isNaN(Date.parse(match[1]))) return { ts: null, reason: line, raw: line };
  return { ts: match[1], reason: match[2] ?? '', raw: line };
}

/** Returns the number of entries for the `limit` of a query, or the default when that is not a number of at least 1. */
export function clampExitJournalLimit(raw: string | null): number {
  const limit = raw === null || raw.trim() === '' ? Number.NaN : Number(raw);
  if (!Number.isFinite(limit) || limit < 1) return EXIT_JOURNAL_DEFAULT_LIMIT;
  return Math.min(Math.floor(limit), EXIT_JOURNAL_MAX_LIMIT);
}
