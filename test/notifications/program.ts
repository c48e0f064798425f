/** A program with only the agent's notifications. Each input line is the title of a recording that has failed. */
import { createInterface } from 'node:readline';
import { installQuit } from '../../src/quit.js';
import { flushNotifications, initNotifier } from '../../src/services/notifications/notifier.js';
import { startAlertResurfacing } from '../../src/services/notifications/resurfacing.js';
import { startNotificationWiring } from '../../src/services/recording/notifyWiring.js';
import { programmeOf } from '../../src/services/recording/programmes.js';
import { emit } from '../../src/services/recording/recorder/state.js';
import { normalizeSchedule } from '../../src/services/recording/schedule.js';
import { setShell, shell } from '../../src/shell/index.js';
import { createLinuxShell } from '../../src/shell/linux/index.js';

setShell(createLinuxShell());
await shell().lifecycle.whenReady();
initNotifier({ showDetails: () => console.log('details window'), openDashboard: () => {} });
startNotificationWiring();
createInterface(process.stdin).on('line', (title) => {
  const capture = { recordingId: title, scheduleId: title, channelNumber: '5.1', filePath: '/tv/a.ts' };
  const result = {
    result: 'failed',
    code: 'NO_SIGNAL',
    startedAtMs: 0,
    durationSec: 9,
    sizeBytes: 0,
    willBeRetried: false,
  } as const;
  programmeOf(normalizeSchedule({ id: title, title }));
  emit('outcome', { ...capture, ...result, title });
  console.log('reported');
});
startAlertResurfacing();
installQuit([], [flushNotifications]);
process.on('SIGTERM', () => shell().lifecycle.quit());
console.log('running');
