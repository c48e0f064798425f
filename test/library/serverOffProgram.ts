/** Switches off the server of a library folder during scans, and prints how each scan ends and the one after it. */
import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import type { ScanState } from '../../src/services/library/libraryScanner.js';
import { mountDeadDrive } from './deadDrives.js';
import { startLibraryHousehold } from './libraryHousehold.js';

const home = await startLibraryHousehold();
const { onScanStateChange } = await import('../../src/services/library/libraryScanner.js');
const folder = await home.addFolder('Films');

async function scanAndSwitchOff(title: string, when: (state: ScanState) => boolean): Promise<void> {
  const drive: { pid?: number } = {};
  const stopListening = onScanStateChange((state) => {
    // The state changes many times in a scan, but the drive is mounted once, since only one mount
    // is taken away below.
    if (drive.pid !== undefined || !when(state)) return;
    drive.pid = mountDeadDrive(folder, `${title}:/films`);
  });
  await home.scan();
  stopListening();
  const notices = [home.lastNotice()];
  if (drive.pid !== undefined) process.kill(drive.pid);
  // The option -l detaches the folder even while something still uses it. If the awaited state
  // never came, nothing is mounted, and the failing umount ends the program.
  execFileSync('umount', ['-l', folder]);
  await home.scan();
  notices.push(home.lastNotice());
  for (const notice of notices) process.stdout.write(`> ${title}: ${notice}\n`);
}

for (const name of ['A', 'B', 'C']) home.addFilm(`Films/${name}.mkv`);
await scanAndSwitchOff('walking', (state) => state.phase === 'walking' && state.discovered > 0);
for (const name of ['D', 'E']) home.addFilm(`Films/${name}.mkv`);
await scanAndSwitchOff('posting', ({ phase }) => phase === 'posting');
rmSync(`${folder}/A.mkv`);
// By now the walk has missed A.mkv, but the drive goes silent before the removal, so the item must
// stay until the next scan.
await scanAndSwitchOff('deleting', (state) => state.phase === 'subtitling' && state.processed > 0);
await home.close();
// Ends the process even if something still keeps the event loop busy.
process.exit(0);
