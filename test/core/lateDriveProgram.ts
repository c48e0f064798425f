/** Starts while the desktop is still mounting the drive of the recordings, and prints which folder is used. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';
import { testHome } from '../testHome.js';

const drive = '/media/ann/usb';
const settings = `${testHome()}/.trevik`;
mkdirSync(settings, { recursive: true });
writeFileSync(`${settings}/config.json`, JSON.stringify({ recordingsDir: `${drive}/Recordings` }));
setShell(createFakeShell());
const { decideRecordingsDirAtBoot } = await import('../../src/services/core/recordingsFolder.js');
setTimeout(() => {
  mkdirSync(drive, { recursive: true });
  execFileSync('mount', ['-t', 'tmpfs', 'drive', drive]);
}, 1000);
const { dir } = await decideRecordingsDirAtBoot(() => {});
process.stdout.write(`> ${dir}\n`);
process.exit(0);
