/** A process with only a lifecycle. The test reads its output and sends it signals. */
import { readFile } from 'node:fs/promises';
import { createLinuxShell } from '../../src/shell/linux/index.js';

const { lifecycle } = createLinuxShell();
const say = (line: string) => process.stdout.write(`${line} pid=${process.pid}\n`);

// A refused launch exits here with 3, before it could print `running`.
if (!(await lifecycle.requestSingleInstance())) lifecycle.exit(3);
let passes = 0;
lifecycle.onSecondLaunch(() => say('second launch'));
lifecycle.onBeforeQuit((quit) => {
  passes += 1;
  say(`pass ${passes}`);
  // Holding every pass would keep the program from ever quitting through SIGTERM.
  if (passes === 1) quit.hold();
});
lifecycle.onBeforeQuit(() => {
  throw new Error('a service that fails to stop');
});
lifecycle.onWillQuit(() => undefined);
process.on('SIGTERM', () => lifecycle.quit());
process.on('SIGUSR2', () => {
  lifecycle.relaunchAfterExit();
  lifecycle.exit(75);
});
const { DRIVE_WITHOUT_ANSWER } = process.env;
if (DRIVE_WITHOUT_ANSWER) void readFile(DRIVE_WITHOUT_ANSWER);
// Printed last, because a test sends signals as soon as it sees this; without the handlers above,
// SIGTERM would simply kill the process.
say('running');
