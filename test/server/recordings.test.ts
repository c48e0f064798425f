/** Tests how recordings are played and which tuners they use. */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Household } from '../household.js';
import { startHousehold } from '../household.js';
import { AHEAD_MS } from '../recording/files.js';
import { ask, from, open, read } from './client.js';

let home: Household;
let recorder: typeof import('../../src/services/recording/recorder.js');
let streamer: typeof import('../../src/services/live/streamer.js');
/** Frees the tuner that another device uses. */
let giveBack = () => {};
/**
 * Runs whenever the recorder reports a stop. A test sets it to change the device in the moment
 * between the end of a recording and the check of its tuner.
 */
let onStop = () => {};
let release: typeof import('../../src/services/server/tunerRelease.js');
beforeAll(async () => {
  home = await startHousehold({ tuners: 2, localServer: true });
  home.box.faults.startDelayMs = AHEAD_MS;
  recorder = await import('../../src/services/recording/recorder.js');
  streamer = await import('../../src/services/live/streamer.js');
  // The arrow function looks up onStop at each event. Passing onStop itself would register the
  // empty function for good, and later assignments would have no effect.
  recorder.on('stop', () => onStop());
  release = await import('../../src/services/server/tunerRelease.js');
});
// The hook and the faults are reset before the tuners are freed. Otherwise a recording that is
// stopped here could occupy a tuner again through onStop, or the status page needed by the last
// check could still be missing.
afterEach(async () => {
  onStop = () => {};
  home.box.faults.missingPages = [];
  giveBack();
  // The used function is replaced, so that the next cleanup does not give back the same tuner
  // twice.
  giveBack = () => {};
  await home.freeTuners();
  // The device reports it late.
  await vi.waitFor(async () => expect(await holds()).toEqual([null, null]));
});
afterAll(() => home?.close());

const recordLakeTales = () => home.record({ channel_number: '5.1', title: 'Lake Tales' }, 3600);

/** Returns who uses each tuner. */
async function holds(): Promise<({ kind: string } | null)[]> {
  const { body } = (await read('/hdhomerun/status')) as {
    body: { devices: { tuners: { hold: { kind: string } | null }[] }[] };
  };
  // The household has one device, so the position in this list is also the index of the tuner, and
  // null stands for a free one.
  return body.devices.flatMap(({ tuners }) => tuners.map(({ hold }) => hold));
}

/** Returns the only busy tuner, which must be used for this. */
function usedFor(kind: string): Promise<number> {
  // Waits until exactly one tuner is in use, and for this kind. The index comes from the
  // unfiltered list: with the first tuner free and the second recording, the result is 1.
  return vi.waitFor(async () => {
    const kinds = (await holds()).map((hold) => hold?.kind);
    expect(kinds.filter(Boolean)).toEqual([kind]);
    return kinds.indexOf(kind);
  });
}

/**
 * Releases a tuner as the user would. The result joins the message for the user with verified,
 * which says what the device showed afterwards.
 */
async function free(index: number) {
  const outcome = await release.releaseTuner(home.box.deviceId, index);
  return { ...release.describeReleaseOutcome(outcome), verified: outcome.verified };
}

test('plays a recording from its first minute, and supports byte ranges', async () => {
  const id = await recordLakeTales();
  const playlist = `/recording/${id}/stream.m3u8`;
  // The recording may have started a few seconds after the programme.
  const whole = new RegExp(`#EXTINF:(3600|35\\d\\d),\n${id}.ts\n#EXT-X-ENDLIST`);
  // The expression accepts 3600 or 3500 to 3599 seconds, so a start up to 100 seconds late still
  // passes.
  await vi.waitFor(async () => expect((await read(playlist)).body).toMatch(whole));
  const file = `/recording/${id}/${id}.ts`;
  await vi.waitFor(async () => {
    // Bytes 188 to 375 are the second packet of the file. It has 188 bytes and must begin with the
    // sync byte 0x47, which a wrong offset would miss.
    const packet = await ask(file, { headers: { range: 'bytes=188-375' } });
    expect([packet.status, packet.body.length, packet.body[0]]).toEqual([206, 188, 0x47]);
  });
  await recorder.stopRecording(id);
  // Once the recording has been stopped early, the list gives 99999 instead of the programme's
  // length.
  expect((await read(playlist)).body).toContain('#EXTINF:99999,');
});

test('plays a running recording whose drive has no links, as USB disks often do', async () => {
  const { resolveRecordingsDir } = await import('../../src/services/core/paths.js');
  const id = await recordLakeTales();
  // rmSync throws as long as the file does not exist, so this repeats until it is there and has
  // been removed.
  await vi.waitFor(() => rmSync(join(resolveRecordingsDir(), `${id}.ts`)));
  expect((await read(`/recording/${id}/stream.m3u8`)).body).toContain(`\n${id}.ts\n`);
  const packet = await ask(`/recording/${id}/${id}.ts`, { headers: { range: 'bytes=0-187' } });
  expect([packet.status, packet.body[0]]).toEqual([206, 0x47]);
});

test('an imported recording still plays after the recordings folder was changed, but no other file of the old folder', async () => {
  const { getRecordingsDir, setRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  const { saveImportRecord } = await import('../../src/services/library/importedRecordings.js');
  const folder = await getRecordingsDir();
  const path = join(folder, 'News.ts');
  // Both files lie in the same folder, but only News.ts gets an import record. The other one shows
  // what the server does with a file it has no record of.
  for (const name of ['News.ts', 'r-2.ts']) writeFileSync(join(folder, name), 'video');
  // The record ties the id r-1 to the path of News.ts, which is how the file can be found after
  // the folder has changed.
  saveImportRecord({
    ...{
      version: 1,
      schedule_id: 's',
      recording_id: 'r-1',
      item_id: 'i',
      source_path: path,
      real_path: path,
    },
    ...{ program_title: 'News', channel_number: '5.1', imported_at: new Date().toISOString() },
  });
  await setRecordingsDir(join(folder, '../Other'));
  expect((await read('/recording/r-1/stream.m3u8')).body).toContain('\nr-1.ts\n');
  // The address uses the recording id, while the content comes from News.ts.
  expect((await ask('/recording/r-1/r-1.ts')).body.toString()).toBe('video');
  // Neither the real file name under a known id nor the file without a record may be reached.
  for (const name of ['r-1/News.ts', 'r-2/r-2.ts', 'r-2/stream.m3u8'])
    expect((await ask(`/recording/${name}`)).status).toBe(404);
  // Later tests record into the original folder again.
  await setRecordingsDir(folder);
});

// An id with an encoded slash or with an incomplete UTF-8 sequence is malformed and gives 400. A
// well-formed id that is unknown gives 404, whatever file name follows it.
test.each([
  ['/recording/..%2Fx/stream.m3u8', 400],
  ['/recording/%E0%A4/stream.m3u8', 400],
  ['/recording/none/stream.m3u8', 404],
  ['/recording/none/..%2F..%2Fetc.ts', 404],
  ['/recording/none/none.ts', 404],
])('%s is answered with %i', async (path, status) => {
  expect((await read(path)).status).toBe(status);
});

test('does not stop the recording when the user frees the tuner of another device on the same channel', async () => {
  const id = await recordLakeTales();
  giveBack = home.box.occupy(1, '5.1', '192.168.1.77');
  const recording = { kind: 'recording', recordingId: id, title: 'Lake Tales' };
  const neighbour = { kind: 'external', targetIp: '192.168.1.77' };
  // The recording has the first tuner and the other device the second one, both on 5.1. The
  // channel alone therefore does not tell which of them is meant by a tuner.
  await vi.waitFor(async () => expect(await holds()).toMatchObject([recording, neighbour]));
  expect(await free(1)).toEqual({
    ok: false,
    message: 'Another device on your network (192.168.1.77) is using this tuner. It has to be stopped there.',
  });
  expect(recorder.getActiveRecordings()).toHaveLength(1);
});

test('watching a channel while it is recorded uses a second tuner, and stopping one leaves the other running', async () => {
  await recordLakeTales();
  const viewer = await open('/stream/5.1/playlist.m3u8');
  const kinds = async () => (await holds()).map((hold) => hold?.kind);
  await vi.waitFor(async () => expect(await kinds()).toEqual(['recording', 'live']));
  // Index 1 is the viewer's tuner. The request is refused, and the recording of the same channel
  // goes on.
  expect((await free(1)).message).toContain('Someone is watching');
  expect(recorder.getActiveRecordings()).toHaveLength(1);
  expect(await free(0)).toMatchObject({ verified: 'released' });
  // Only the recording has ended. The viewer's stream must survive although it shows the same
  // channel.
  expect(streamer.isStreamActive('5.1')).toBe(true);
  viewer.destroy();
});

// Each last column changes the device right after the stop. Another channel on the tuner means
// that someone else took it, the recording's own channel 5.1 counts as not let go, and without the
// status page nothing can be said. Only the first two cases are a success.
test.each<[string, boolean, string, (tuner: number) => void]>([
  ['released', true, '. The tuner is free.', () => {}],
  [
    'reassigned',
    true,
    '. The tuner has already been picked up for something else.',
    (tuner) => {
      giveBack = home.box.occupy(tuner, '7.1');
    },
  ],
  [
    'still-held',
    false,
    ', but the tuner is still busy. Quitting and reopening KORVA clears anything it has left behind.',
    (tuner) => {
      giveBack = home.box.occupy(tuner, '5.1');
    },
  ],
  [
    'unverifiable',
    false,
    '. KORVA could not reach the tuner to check what happened next.',
    () => {
      home.box.faults.missingPages = ['/status.json'];
    },
  ],
])('reports a freed tuner according to the device: %s', async (verified, ok, message, meanwhile) => {
  await recordLakeTales();
  // The index is needed before the stop, so that meanwhile occupies the very tuner that the
  // recording gives up.
  const tuner = await usedFor('recording');
  onStop = () => meanwhile(tuner);
  expect(await free(tuner)).toEqual({ ok, message: `Stopped “Lake Tales”${message}`, verified });
});

test.each(['playlist.m3u8', 'raw.ts'])('does not free the tuner of a viewer of %s', async (name) => {
  const idle = { ok: true, message: 'That tuner is already free.' };
  await vi.waitFor(async () => expect(await free(0)).toMatchObject(idle));
  // The box has only two tuners, so index 7 belongs to none of them.
  expect(await free(7)).toMatchObject({ ok: false, message: expect.stringContaining('cannot tell what') });
  const viewer = await open(`/stream/2.2/${name}`);
  // The viewer's tuner is reported as live for the encoded playlist as well as for the raw stream,
  // and is protected in both cases.
  expect(await free(await usedFor('live'))).toMatchObject({
    ok: false,
    message: expect.stringContaining('Someone is watching'),
  });
  expect(home.box.busyTuners()).toHaveLength(1);
  viewer.destroy();
});

test('answers questions about channels, folders, storage and exits', async () => {
  expect((await read('/channels')).body).toContainEqual(
    expect.objectContaining({ GuideNumber: '2.2', HD: 0, DRM: 0, VideoCodec: 'MPEG2' }),
  );
  expect((await read('/recording-folders')).body).toMatchObject({ volumePresent: true, separator: '/' });
  expect((await read('/storage/summary')).body).toMatchObject({ estimateBasis: 'assumed' });
  // A limit that is not a number does not make the request fail.
  expect((await read('/exit-journal?limit=abc')).body).toMatchObject({ entries: [] });
  expect((await read('/storage/summary', { method: 'POST' })).status).toBe(405);
  // These pages answer at home, but over the relay they must look as if they did not exist.
  for (const path of ['/hdhomerun/status', '/storage/summary', '/recording-folders', '/exit-journal'])
    expect((await read(path, from('relay'))).status).toBe(404);
});
