/** Switches off a server that holds library folders and the recordings, and prints what the agent can still do. */
import { symlinkSync } from 'node:fs';
import { join, relative } from 'node:path';
import { mountDeadDrive } from './deadDrives.js';
import { startLibraryHousehold } from './libraryHousehold.js';

const home = await startLibraryHousehold(undefined, { tuners: 1 });
const shares: string[] = [];
// Adds the folders one after the other. The first one, Films, also becomes the parent of the
// recordings folder below.
for (const name of ['Films', 'Kids', 'Music', 'News']) shares.push(await home.addFolder(name));
const [share = ''] = shares;
await home.addFolder('Local');
const film = home.addFilm('Local/Film.mkv');
const desktopDrives = relative(home.root, '/media/ann');
await home.addFolder(desktopDrives);
// Only the subfolder nas is switched off later. The library folder around it keeps answering,
// unlike the four shares.
home.addFilm(join(desktopDrives, 'nas/Film.mkv'));
symlinkSync(home.addFilm('Films/Distant.mkv'), join(home.root, 'Local/Distant.mkv'));
symlinkSync(home.addFilm('Outside.mkv'), join(home.root, 'Local/Outside.mkv'));
const { LOCAL_PORT } = await import('../../src/services/core/localPort.js');
const { startLocalServer } = await import('../../src/services/server/localServer.js');
startLocalServer();
// This scan runs while every folder still answers, so the film has an item. The later scan must
// then report 0 new and 0 removed.
await home.scan();
const print = (text: string) => void process.stdout.write(`> ${text}\n`);
/**
 * Replaces an id of 36 characters with "id", so that the printed line is the same in every run. A
 * film without an item would print "/library/undefined" and fail the comparison.
 */
const request = async (path: string) =>
  `${path.replace(/[\w-]{36}/, 'id')}: ${(await fetch(`http://127.0.0.1:${LOCAL_PORT}${path}`)).status}`;
const { items } = home.backend.libraryItems;
const playFilm = () => request(`/library/${items.find(({ source_path }) => source_path === film)?.id}`);

const { setRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
// Has to come before the mounts, because this folder lies on a share that will no longer answer.
await setRecordingsDir(join(share, 'Recordings'));
const drives = [...shares, '/media/ann/nas'].map((folder) => mountDeadDrive(folder, 'nas:/films'));
await home.scan();
print(home.lastNotice() ?? '');
const { nfoTmdbRef } = await import('../../src/services/library/nfoReader.js');
// Nobody awaits these reads, since they may not end before the drives are killed. Node has four
// threads for file access by default, so four such reads could occupy them all.
for (const name of ['1', '2', '3', '4']) void nfoTmdbRef(join(share, name, 'Film.mkv')); // like a scan of new films
const { noteRecordingEnd, noteRecordingStart } = await import('../../src/services/library/pendingImports.js');
const { retryPendingImports } = await import('../../src/services/library/libraryImporter.js');
const { getAccount } = await import('../../src/session/auth.js');
const filePath = join(share, 'Recordings', 'Old.ts');
const old = { scheduleId: 's', recordingId: 'r', programTitle: 'Old', channelNumber: '2.1', filePath };
noteRecordingStart({ ...old, account: await getAccount() });
noteRecordingEnd(old);
// Not awaited either: the file to import lies on a silent drive.
for (let connection = 0; connection < 5; connection += 1) void retryPendingImports();
print(await playFilm());

home.backend.schedules.add(60, 3600);
await (await import('../../src/services/recording/scheduler.js')).readSchedules(); // it needs space soon
const paths = ['/storage/summary', '/recording-folders', '/recording/1/stream.m3u8', '/recording/1/1.ts'];
// Sends the five requests at once, but prints the answers in the order of the paths, whichever
// comes first.
for (const answer of await Promise.all([...paths, '/stream/2.1/playlist.m3u8'].map(request))) print(answer);
print(await playFilm());
const { decideRecordingsDirAtBoot } = await import('../../src/services/core/recordingsFolder.js');
print(`at the next start: ${(await decideRecordingsDirAtBoot(() => {})).outcome}`);
// Each id belongs to the process that keeps a drive's connection open. Once they are gone, waiting
// accesses fail instead of blocking home.close().
for (const drive of drives) process.kill(drive); // otherwise the exit would wait for the server
await home.close();
process.exit(0);
