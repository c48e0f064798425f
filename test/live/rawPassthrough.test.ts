/** Tests the transport streams that players at home receive, from a box with two tuners. */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { createServer, get } from 'node:http';
import { connect } from 'node:net';
import { promisify } from 'node:util';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { loadProgramme } from '../../household/tuner/programmes.js';
import { startHousehold } from '../household.js';
import { playable } from './playable.js';

const home = await startHousehold({ tuners: 2 });
const { box } = home;
const { ip } = box;
const { LOCAL_PORT } = await import('../../src/services/core/localPort.js');
const raw = await import('../../src/services/live/rawPassthrough.js');
const live = await import('../../src/services/live/streamer.js');
const { setTunerOccupancyReader } = await import('../../src/services/tuners/tunerChoice.js');
const { TunerUse, tunerUses } = await import('../../src/services/tuners/tunerUse.js');

let deviceIp = ip;
let readBusyTuners = async () => new Set(box.busyTuners());

/** Stands in for the local server's route for raw streams. */
const server = createServer((request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://localhost');
  const channel = decodeURIComponent(pathname.split('/')[2] ?? '');
  const options = { admit: () => live.admitRawTuner(channel), feed: searchParams.get('feed') === 'hls' };
  void raw.serveRawStream(response, channel, deviceIp, options);
});
const urlOf = (channel: string) => `http://127.0.0.1:${LOCAL_PORT}/stream/${channel}/raw.ts`;

beforeAll(async () => {
  setTunerOccupancyReader(() => readBusyTuners());
  server.listen(LOCAL_PORT, '127.0.0.1');
  await once(server, 'listening');
});
beforeEach(() => void box.log.splice(0));
afterEach(async () => {
  live.stopAllStreams();
  server.closeAllConnections();
  await vi.waitFor(() => {
    live.reclaimWarmTuners(2);
    expect(box.busyTuners()).toEqual([]);
  });
});
afterAll(() => {
  server.close();
  return home.close();
});

const tunes = () => box.log.filter(({ kind }) => kind !== 'page').map(({ kind, path }) => `${kind} ${path}`);

interface Viewer {
  answer: IncomingMessage;
  received(): Buffer;
  /** Waits until this many more bytes have arrived. */
  watch(bytes: number): Promise<void>;
  leave(): void;
}

async function join(channel: string): Promise<Viewer> {
  const request = get(urlOf(channel), { agent: false });
  const [answer] = (await once(request, 'response')) as [IncomingMessage];
  const parts: Buffer[] = [];
  let count = 0; // joining everything at each look would hold up the viewer who is being tested
  answer
    .on('error', () => {})
    .on('data', (part: Buffer) => {
      parts.push(part);
      count += part.length;
    });
  const received = () => Buffer.concat(parts);
  const watch = async (bytes: number) => {
    const goal = count + bytes;
    await vi.waitFor(() => expect(count).toBeGreaterThan(goal));
  };
  return { answer, received, watch, leave: () => request.destroy() };
}

async function refusal({ answer, received }: Viewer): Promise<unknown> {
  await once(answer, 'end');
  expect(answer.statusCode).toBe(503);
  return JSON.parse(received().toString());
}

/** Returns ffmpeg's error messages for a stream, and the type of its first picture. */
async function inspect(ts: Buffer): Promise<{ faults: string; first: string }> {
  const run = async (program: string, args: string) => {
    const child = promisify(execFile)(program, args.split(' '), { maxBuffer: 1e8 });
    child.child.stdin?.on('error', () => {}).end(ts);
    return child;
  };
  const { stderr: faults } = await run('ffmpeg', '-v error -i - -f null -');
  const frames = await run(
    'ffprobe',
    '-v error -select_streams v -show_entries frame=pict_type -of csv=p=0 -',
  );
  return { faults, first: frames.stdout.slice(0, 1) };
}

const rawTunerCount = () => tunerUses('raw').length;
const session = () => raw.getRawStreamsInfo()[0];

test.each([
  ['2.1', 1_000_000],
  ['5.1', 400_000],
])('channel %s: a reader who joins later starts with a complete picture', async (channel, bytes) => {
  const first = await join(channel);
  await first.watch(bytes);
  const second = await join(channel);
  await second.watch(bytes);
  expect(await inspect(second.received())).toEqual({ faults: '', first: 'I' });
  expect(tunes()).toEqual([`connect /tuner0/v${channel}`]);
  expect(raw.getRawStreamsInfo()).toMatchObject([{ channel, tuner: 0, clients: 2, feeds: 0, warm: false }]);
});

test("a live stream reads the channel's raw session instead of using a second tuner", async () => {
  const viewer = await join('2.2');
  await live.startStream('2.2', ip, '480p');
  await playable('2.2');
  expect(tunes()).toEqual(['connect /tuner0/v2.2']);
  expect(session()).toMatchObject({ clients: 2, feeds: 1 });
  viewer.leave();
  await vi.waitFor(() => expect(session()).toMatchObject({ clients: 1, feeds: 1, warm: false }));
  expect(raw.rawSessionViewed('2.2')).toBe(false);
  live.stopStream('2.2');
  expect(session()).toMatchObject({ channel: '2.2', warm: true });
});

test('a raw session keeps its tuner for the encoder that is about to read it when its viewer leaves', async () => {
  const recording = new TunerUse({ purpose: 'recording', channel: '7.1', label: 'recording' });
  const viewer = await join('2.2');
  await live.startStream('2.2', ip, '480p');
  viewer.leave();
  await vi.waitFor(() => expect(session()).toMatchObject({ clients: 0 }), { interval: 1 });
  expect(live.admitRawTuner('5.1')).toBe(false);
  await playable('2.2');
  recording.leave();
});

test('an idle raw session gives up the last tuner for another channel, a watched one does not', async () => {
  const giveBack = box.occupy(1, '7.1');
  const recording = new TunerUse({ purpose: 'recording', channel: '7.1', label: 'recording' });
  const first = await join('2.2');
  first.leave();
  await vi.waitFor(() => expect(session()?.warm).toBe(true));

  const second = await join('7.1'); // the device frees the tuner only 300 ms later
  await second.watch(1);
  expect(raw.getRawStreamsInfo()).toMatchObject([{ channel: '7.1', clients: 1 }]);
  const third = await join('2.2');
  expect(await refusal(third)).toEqual({ error: 'All tuners are busy', code: 'tuners_busy' });
  recording.leave();
  giveBack();
});

test('answers tuner_busy when other programs keep all tuners', async () => {
  const giveBack = [box.occupy(0, '7.1'), box.occupy(1, '7.1')];
  const viewer = await join('2.2');
  const error = 'The tuner could not start this channel';
  expect(await refusal(viewer)).toEqual({ error, code: 'tuner_busy' });
  expect(rawTunerCount()).toBe(0);
  for (const back of giveBack) back();
});

test('a reader who leaves before a tuner is chosen leaves no session behind', async () => {
  const readNow = readBusyTuners;
  let answer = (_: Set<number>) => {};
  readBusyTuners = () =>
    new Promise((resolve) => {
      answer = resolve;
    });
  const request = get(urlOf('2.2'), { agent: false }).on('error', () => {});
  await vi.waitFor(() => expect(rawTunerCount()).toBe(1));
  request.destroy();
  await vi.waitFor(() => expect(rawTunerCount()).toBe(0));
  answer(new Set());
  readBusyTuners = readNow;
  await join('7.1');
  expect(tunes()).toEqual(['connect /tuner0/v7.1']);
});

test('a player that requests two channels on one connection keeps no tuner after leaving', async () => {
  const connection = connect(LOCAL_PORT, '127.0.0.1');
  for (const channel of ['2.2', '7.1'])
    connection.write(`GET ${urlOf(channel)} HTTP/1.1\r\nHost: home\r\n\r\n`);
  const clients = () => raw.getRawStreamsInfo().map((info) => info.clients);
  await vi.waitFor(() => expect(clients()).toEqual([1, 1]));
  connection.destroy();
  await vi.waitFor(() => expect(clients()).toEqual([0, 0]));
});

test('disconnects only the client that has stopped reading', async () => {
  const broadcast = await loadProgramme('hd');
  const device = createServer((_, response) => {
    let second = 0;
    // 20 times the normal speed.
    const sending = setInterval(() => response.write(broadcast.between(second, ++second)), 50);
    response.on('close', () => clearInterval(sending));
  });
  deviceIp = `127.1.${process.env.VITEST_POOL_ID}.2`;
  device.listen(5004, deviceIp);
  const reading = await join('2.1');
  const stuck = await join('2.1');
  stuck.answer.pause();
  await vi.waitFor(() => expect(session()?.clients).toBe(2));
  await vi.waitFor(() => expect(session()?.clients).toBe(1));
  await reading.watch(1_000_000);
  deviceIp = ip;
  device.closeAllConnections();
  device.close();
  await once(reading.answer, 'end');
  expect(rawTunerCount()).toBe(0);
});

describe('over time', () => {
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  });
  afterEach(() => {
    vi.useRealTimers();
    box.faults.silent = false;
  });

  const until = (check: () => void) => vi.waitFor(check, { interval: 1 });
  /** Advances the clock while the tuner keeps sending. */
  const pass = async (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000);
    const bytes = session()?.bytes ?? -1;
    await until(() => expect(session()?.bytes ?? 0).toBeGreaterThan(bytes));
  };
  const ahead = () => raw.prewarmRawStream('2.2', ip, { admit: () => true });

  test('keeps the session for 15 s after its last reader has left', async () => {
    for (const wayOut of ['leave', 'reset'] as const) {
      const viewer = await join('2.2');
      await viewer.watch(1);
      if (wayOut === 'leave') viewer.leave();
      else viewer.answer.socket.resetAndDestroy();
      await until(() => expect(session()?.warm).toBe(true));
      await pass(9);
      await pass(5);
    }
    await pass(2);
    expect(rawTunerCount()).toBe(0);
    await until(() => expect(tunes()).toEqual(['connect /tuner0/v2.2', 'close /tuner0/v2.2']));
  });

  test('ends a pre-warmed session 20 s after the last poll, and after 120 s in any case', async () => {
    const answers: string[] = [];
    for (let poll = 0; poll <= 15; poll += 1) {
      answers.push(ahead());
      await pass(8);
    }
    expect(answers).toEqual(['warming', ...Array(14).fill('warm'), 'warming']);
    await pass(9);
    vi.advanceTimersByTime(4000);
    expect(rawTunerCount()).toBe(0);

    await until(() => expect(box.busyTuners()).toEqual([]));
    ahead();
    const viewer = await join('2.2');
    expect(ahead()).toBe('live');
    for (let i = 0; i < 3; i += 1) await pass(9);
    expect(session()).toMatchObject({ clients: 1, prewarm: false, warm: false });
    viewer.leave();
  });

  test('releases a tuner that has sent nothing for 10 s and ends the response', async () => {
    box.faults.silent = true;
    const viewer = await join('2.2');
    vi.advanceTimersByTime(10_000);
    expect(rawTunerCount()).toBe(0);
    await once(viewer.answer, 'end');
  });
});
