/** The entry of the process. Prepares what the services need when they load, then starts the agent. */
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { platformEnv } from './config.js'; // first: its `.env` file may name the agent's data folder
import { isFirstQuitPassRunning } from './quit.js';
import { installLogCapture } from './services/core/log.js';
import { registerToastIdentity } from './services/core/toastIdentity.js';
import { applyLinuxMediaEnv } from './services/media/linuxMediaEnv.js';
import { noteOpenedBuild } from './services/uptime/buildIdentity.js';
import {
  isExitReasonRecorded,
  logPreviousExit,
  recordExitReason,
  setExitJournalPath,
} from './services/uptime/exitJournal.js';
import {
  describeAppEntry,
  describeAutostart,
  ensureLinuxAppEntry,
  ensureLinuxAutostart,
} from './services/uptime/linuxAutostart.js';
import { setShell, shell } from './shell/index.js';
import { createLinuxShell } from './shell/linux/index.js';

installLogCapture();

if (process.platform === 'win32') {
  const identity = registerToastIdentity();
  if (!identity.applied) {
    const detail = identity.detail ? `: ${identity.detail}` : '';
    console.warn(
      `[toastIdentity] NOT applied (${identity.reason})${detail} — toasts will show the raw app id`,
    );
  }
}
const mediaEnvNote = applyLinuxMediaEnv(); // before any child process starts: they inherit the environment
// The process cannot exit while a name lookup is pending, and by default an unanswered lookup takes ten seconds.
platformEnv.RES_OPTIONS ??= 'timeout:2 attempts:2';

if (process.platform === 'linux') {
  // A second launch does this as well: after an update, the user opens the new AppImage while the old one is running, and then
  // deletes the old one.
  console.log(describeAutostart(ensureLinuxAutostart()));
  const icon = fileURLToPath(new URL('../assets/icon.png', import.meta.url));
  console.log(describeAppEntry(ensureLinuxAppEntry(icon)));
  if (mediaEnvNote !== null) console.log(mediaEnvNote);
}

setShell(createLinuxShell());
noteOpenedBuild(); // before a second launch opens the window of the running agent
const { lifecycle } = shell();
if (!(await lifecycle.requestSingleInstance())) lifecycle.exit(0);

setExitJournalPath(join(lifecycle.userDataDir, 'exit-reasons.log'));
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    // At the end of a login session two signals arrive together. The second one must not interrupt the first quit pass.
    if (isFirstQuitPassRunning()) return;
    console.log(`[shutdown] ${signal} received — quitting`);
    recordExitReason(`signal=${signal}`);
    lifecycle.quit();
  });
}
process.on('exit', (code) => {
  if (!isExitReasonRecorded()) recordExitReason(`exit code=${code} (no signal seen)`);
});
// An error in one service must not stop the recordings of another.
process.on('unhandledRejection', (reason) => console.error('[main] unhandled rejection', reason));
process.on('uncaughtException', (error) => console.error('[main] uncaught exception', error));
logPreviousExit();

try {
  const { startAgent } = await import('./agent.js');
  await startAgent();
} catch (error) {
  console.error('[main] the agent could not start', error);
  lifecycle.exit(1);
}
