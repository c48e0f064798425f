/**
 * Records to a simulated drive that is disconnected, connected again and filled, and prints the outcome of
 * each recording.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, statfsSync, statSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { startHousehold } from '../household.js';
import { probe } from './files.js';

/** The drive, and the folder where it is mounted for the household. */
const [DRIVE, PLUGGED] = ['/media/drive', '/media/hdd'];
const run = (program: string, ...args: string[]) => void execFileSync(program, args);
const plugIn = () => run('mount', '--bind', DRIVE, PLUGGED);
for (const folder of [DRIVE, PLUGGED]) mkdirSync(folder, { recursive: true });
run('mount', '-t', 'tmpfs', '-o', 'size=6g', 'drive', DRIVE);
plugIn();
process.env.TREVIK_RECORDINGS_DIR = `${PLUGGED}/Recordings`;

const home = await startHousehold({ tuners: 3, ownTuners: 2 });
const recorder = await import('../../src/services/recording/recorder.js');

async function until(isSo: () => boolean): Promise<void> {
  while (!isSo()) await delay(20);
}
async function begin(title: string, seconds?: number): Promise<void> {
  await home.record({ title }, seconds);
  const [capture] = recorder.getActiveRecordings();
  if (capture)
    await until(() => (statSync(capture.filePath, { throwIfNoEntry: false })?.size ?? 0) > 1_500_000);
}
function print(): void {
  for (const { title, result, code, filePath, recordingId } of home.outcomes.splice(0)) {
    const plays = existsSync(filePath) && probe(filePath).seconds > 1;
    const { status } = home.backend.recordings.rows.get(recordingId) ?? {};
    process.stdout.write(`${JSON.stringify([title, result, code ?? '', status, plays])}\n`);
  }
}

await begin('Pulled out');
const [pulledOut] = recorder.getActiveRecordings();
run('umount', '-l', PLUGGED);
pulledOut?.process.kill('SIGKILL'); // its next write would fail on a real drive
await until(() => home.outcomes.length > 0 && home.box.openStreams() === 0);
await home.record({ title: 'While it is away' });
print();
plugIn();
const statusOfPulledOut = () => home.backend.recordings.rows.get(pulledOut?.recordingId ?? '')?.status;
await until(() => statusOfPulledOut() !== 'recording');
process.stdout.write(`${JSON.stringify(['Plugged in again', statusOfPulledOut()])}\n`);
print();

await begin('Filled');
await until(() => {
  const { blocks, bfree, bsize } = statfsSync(DRIVE);
  try {
    run('mount', '-o', `remount,size=${(blocks - bfree) * bsize + 1_000_000}`, 'drive', DRIVE);
    return true;
  } catch {
    return false; // on a busy computer, the recording can be larger by now
  }
});
await until(() => home.outcomes.length > 0);
await home.record({ title: 'No room' });
print();
await home.close();
