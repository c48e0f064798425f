/** A program with only the agent's notifications. Each input line is the title of a recording that has failed. */
import { createInterface } from 'node:readline';
import { installQuit } from '../../src/quit.js';
import { flushNotifications, initNotifier } from '../../src/services/notifications/notifier.js';
import { notifyRecordingFailed } from '../../src/services/notifications/raisers.js';
import { startAlertResurfacing } from '../../src/services/notifications/resurfacing.js';
import { setShell, shell } from '../../src/shell/index.js';
import { createLinuxShell } from '../../src/shell/linux/index.js';

// Has to come first, because the calls below reach the desktop through `shell()`.
setShell(createLinuxShell());
await shell().lifecycle.whenReady();
initNotifier({ showDetails: () => console.log('details window'), openDashboard: () => {} });
createInterface(process.stdin).on('line', (title) => {
  // The title also serves as the id, so two different lines are two recordings.
  notifyRecordingFailed({ recordingId: title, title, code: 'NO_SIGNAL' });
  console.log('reported');
});
startAlertResurfacing();
installQuit([], [flushNotifications]);
// Without a handler, Node.js would end at once on SIGTERM, and the waiting notifications would not
// be flushed.
process.on('SIGTERM', () => shell().lifecycle.quit());
// Printed last: whoever reads this line can send titles and signals.
console.log('running');
