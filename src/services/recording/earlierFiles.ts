/**
 * Reads what the version before this one has stored about its recordings: the backend's list in `schedules.json`, and the
 * unreported recordings in `captures.json`. Both files stay, so that the user can return to that version.
 */
import { join } from 'node:path';
import { shell } from '../../shell/index.js';
import { readJsonFile } from '../../util/atomicFile.js';
import { orNull } from '../../util/orNull.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, isRecord } from '../../util/records.js';
import { isOnOwnDisk } from '../core/drives.js';
import { getMediaCacheDir } from '../core/paths.js';

interface EarlierProgramme extends JsonRecord {
  attempts: JsonRecord[];
}

/** Returns the content that `programmes.json` would have. */
export function readEarlierFiles(): JsonRecord {
  const isReadable = isOnOwnDisk(getMediaCacheDir()); // nothing may wait for another drive
  const captures = isReadable ? readJsonFile(join(getMediaCacheDir(), 'captures.json')) : undefined;
  const listed = orNull(() => readJsonFile(join(shell().lifecycle.userDataDir, 'schedules.json')));
  const schedules = Array.isArray(listed) ? listed.filter(isRecord) : [];
  const programmes = new Map(schedules.map((schedule) => [schedule.id, fromSchedule(schedule)]));
  for (const [recordingId, note] of Object.entries(asRecord(asRecord(captures).captures))) {
    const { scheduleId, isStartUnanswered, title, begunAtMs, endMs, file } = asRecord(note);
    const unlisted = { schedule: { id: scheduleId, title }, wish: 'cancelled', attempts: [] };
    const programme: EarlierProgramme = programmes.get(scheduleId) ?? unlisted;
    const row = isStartUnanswered !== true ? 'open' : title ? 'asked' : 'unasked';
    programme.attempts.push({ recordingId, row, begunAtMs, endMs, file });
    programmes.set(scheduleId, programme);
  }
  return { version: isReadable && captures === undefined ? 0 : 1, programmes: [...programmes.values()] };
}

function fromSchedule(schedule: JsonRecord): EarlierProgramme {
  const { id, isEnded, isCutOff, endTime } = schedule;
  const endMs = Date.parse(String(endTime));
  const part = { recordingId: id, row: 'closed', end: 'cutOff', endMs, keptUntilMs: Date.now() };
  return {
    schedule,
    wish: isEnded === true ? 'stopped' : 'listed',
    attempts: isCutOff === true ? [part] : [],
    isLossTold: isCutOff, // when the part ended
  };
}
