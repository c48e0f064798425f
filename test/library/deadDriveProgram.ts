/** Requests films on a network drive that has stopped answering, and prints what the agent can still do. */
import { join } from 'node:path';
import { mountDeadDrive } from './deadDrives.js';
import { startLibraryHousehold } from './libraryHousehold.js';

const home = await startLibraryHousehold();
const share = await home.addFolder('Share');
const nested = join(await home.addFolder('Series'), 'Nested');
await home.addFolder('Films');
const film = home.addFilm('Films/Film.mkv');
home.addFilm('Series/Nested/Film.mkv');
/**
 * Node's pool for file operations has four threads by default, so six blocked reads are enough to
 * occupy all of them.
 */
const distant = ['1', '2', '3', '4', '5', '6'].map((name) => home.addFilm(`Share/${name}.mkv`));
const { LOCAL_PORT } = await import('../../src/services/core/localPort.js');
const { startLocalServer } = await import('../../src/services/server/localServer.js');
startLocalServer();
// This scan must come before the drives fall silent: it puts the films into the library, where
// request looks up their ids by path.
await home.scan();
const { items } = home.backend.libraryItems;
const print = (text: string) => void process.stdout.write(`> ${text}\n`);
const request = async (path: string) => {
  const id = items.find(({ source_path }) => source_path === path)?.id;
  return (await fetch(`http://127.0.0.1:${LOCAL_PORT}/library/${id}`)).status;
};

const { warmFrame } = await import('../../src/services/analysis/episodeFrames.js');
for (const [n, path] of distant.entries()) warmFrame(`recording-${n}`, path);
/**
 * Nested is a mount inside Series, so Series itself still answers while a folder in it does not.
 * The process ids are kept because killing these processes later ends the silence.
 */
const drives = [share, nested].map((folder) => mountDeadDrive(folder, 'dead'));
// Puts the recordings folder on the silent drive. The variable is deleted again before the film
// requests and the scan.
process.env.TREVIK_RECORDINGS_DIR = share;
const { startAnsweringPages } = await import('../../src/services/desktop/pageAnswers.js');
startAnsweringPages();
// The agent does not know yet that the drive is silent, so these two must not block it.
home.desktop.callChannel('ui:reveal-recording', distant[0]);
home.desktop.callChannel('ui:open-recordings-folder');
delete process.env.TREVIK_RECORDINGS_DIR;
/**
 * Not awaited yet, so that the steps below run while these requests wait for the drive.
 * Promise.all keeps the order of the films.
 */
const waiting = Promise.all(distant.map(request));
await new Promise((resolve) => setTimeout(resolve, 500)); // until these requests have reached the drive
const { glanceControlsInput } = await import('../../src/services/desktop/glanceActions.js');
const { getDetailsSnapshot } = await import('../../src/services/desktop/statusSnapshot.js');
process.env.TREVIK_RECORDINGS_DIR = share;
glanceControlsInput();
await getDetailsSnapshot({ signedIn: true });
delete process.env.TREVIK_RECORDINGS_DIR;
// Expects 200 although six requests to the silent drive came first.
print(`film on another drive: ${await request(film)}`);
// Films that cannot be reached must stay in the library, so this scan is expected to report 0
// removed.
await home.scan();
print(home.lastNotice() ?? '');
process.env.TREVIK_RECORDINGS_DIR = share;
print(`windows: ${(await getDetailsSnapshot({ signedIn: true })).headline}`);
delete process.env.TREVIK_RECORDINGS_DIR;
const { hasSufficientDiskSpace } = await import('../../src/services/core/diskCheck.js');
const { sizeOnDisk } = await import('../../src/services/recording/captureFile.js');
/**
 * The promise takes its value from the callback, which receives the reason why the size is
 * unknown. The result of sizeOnDisk itself is ignored.
 */
const whyUnknown = await new Promise<string>((tell) => void sizeOnDisk(join(share, 'Recording.ts'), tell));
print(`size of a recording on the drive: ${whyUnknown.replace(share, 'Share')}`);
// From here on the variable stays set, so the disk check and the folder listing below look at the
// silent drive too.
process.env.TREVIK_RECORDINGS_DIR = share;
const { reconcileActiveRecordings } = await import('../../src/services/recording/recordingReconciliation.js');
home.backend.recordings.begin('stuck', 'News');
// The recording's file cannot be examined now, so its row is expected to keep the status
// "recording" and not be settled.
await reconcileActiveRecordings();
print(`stuck recording on the drive: ${home.backend.recordings.rows.get('stuck')?.status}`);
const { runPurgeOnce } = await import('../../src/services/library/purgeWorker.js');
// One film on the silent drive and one on a drive that answers: the first is expected to be
// skipped, the second confirmed.
for (const source_path of [...distant.slice(0, 1), film])
  home.backend.libraryItems.purgeQueue.push({ id: source_path, source_path });
print(`films to delete: ${JSON.stringify(await runPurgeOnce())}`);
const records = await import('../../src/services/recording/programmes.js');
const { normalizeSchedule } = await import('../../src/services/recording/schedule.js');
const { completeWithRetry, completionReport } = await import(
  '../../src/services/recording/recorder/pendingCompletions.js'
);
const recorded = join(share, 'Recording.ts');
const attempt = records.beginAttempt(
  records.programmeOf(normalizeSchedule(home.backend.schedules.add(0, 600))),
);
records.noteFile(attempt, recorded);
// The report concerns a file on the silent drive, and the backend is expected to have begun no
// recording after it.
await completeWithRetry(completionReport(attempt.recordingId, recorded, 2_000_000, 600));
print(`recordings started at the backend: ${home.backend.schedules.begun.size}`);
const { reason } = await hasSufficientDiskSpace(1);
print(`recordings on the drive: ${reason?.replace(share, 'Share')}`);
const listing = await (await fetch(`http://127.0.0.1:${LOCAL_PORT}/recording-folders`)).text();
print(`folders on the drive: ${listing.replace(share, 'Share')}`);
for (const drive of drives) process.kill(drive); // the drives now report errors
// The requests are awaited only after the kill, when the drive's errors let them end. The six
// statuses print joined by commas.
print(`films on the drive: ${await waiting}`);
print(`items in the library: ${home.backend.libraryItems.items.length}`);
const { importRecording } = await import('../../src/services/library/libraryImporter.js');
const { noteRecordingStart, pendingImports } = await import('../../src/services/library/pendingImports.js');
const news = { scheduleId: 's', recordingId: 'r', programTitle: 'News', channelNumber: '2.1' };
noteRecordingStart({ ...news, filePath: join(share, 'News.ts'), account: 'ann' });
// The drive now fails at once and no longer hangs. The import noted for ann must outlast this
// failed try, so the expected count is 1.
await importRecording({ ...news, filePath: join(share, 'News.ts') });
print(`recordings on the drive that are imported later: ${pendingImports('ann').length}`);
await home.close();
// Ends the process even if open handles would keep it running.
process.exit(0);
