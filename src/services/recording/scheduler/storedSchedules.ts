/** Stores the backend's last list, so that a restarted agent records what is due while the backend does not answer. */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { shell } from '../../../shell/index.js';
import { createStateFile } from '../../../util/stateFile.js';
import { scheduleConsumesTuner } from '../../live/streamSource.js';
import { getPrimaryDevice } from '../../tuners/deviceClient.js';
import { mayRecordFrom } from '../deviceClaim.js';
import type { Schedule } from '../schedule.js';
import { effectiveWindow, normalizeSchedule } from '../schedule.js';

const file = createStateFile<Schedule[]>({
  path: () => join(shell().lifecycle.userDataDir, 'schedules.json'),
  parse: (content) => (Array.isArray(content) ? content.map(normalizeSchedule) : []),
  secret: true, // the address of a playlist may contain a password
  onWriteError: (error) => console.warn('[scheduler] could not store the schedules', error),
});

/** Returns the stored schedules that are not over. Only the backend knows which of the others were recorded. */
export function loadSchedules(): Schedule[] {
  return file.load().filter((schedule) => effectiveWindow(schedule).effEndMs > Date.now());
}

/**
 * Leaves out what another agent of the household records. Only the backend knows of that agent, so after a restart without
 * the backend, both would record and take each other's tuners.
 */
export function storeSchedules(schedules: Schedule[]): void {
  const { allowed } = mayRecordFrom(getPrimaryDevice()?.DeviceID);
  const own = schedules.filter((schedule) => allowed || !scheduleConsumesTuner(schedule));
  if (!isDeepStrictEqual(own, file.load())) file.save(own);
}
