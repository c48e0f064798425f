/*
 * Checks what an agent does when its tunnel connects and when a hello_ack arrives: which settings
 * it takes over, which pending work it starts, and how much of this a relay may cause. Each test
 * gets a new household whose local server answers every request with 300,000 bytes, enough to be
 * split into many frames. The tests send settings with tell and read two of them back with
 * switches, while the chunk size shows in the frames of an answer.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { FarEnd } from '../../household/backend/farEnd.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

let home: Household;

beforeEach(async () => {
  home = await startHousehold({ localServer: (_, response) => void response.end(Buffer.alloc(300_000)) });
});

afterEach(() => home.close());

/** Sends a hello_ack, and waits until the agent has handled it. */
async function tell(farEnd: FarEnd, fields: object) {
  farEnd.send({ type: 'hello_ack', tunnelVersion: 2, ...fields });
  // Messages on one socket arrive in order, so an answer to a request sent after the hello_ack
  // means that the agent has already seen the hello_ack.
  await farEnd.request('/').answer;
}

/**
 * The limits are not read directly but inferred from whether an admitted stream is counted. Each
 * call therefore admits a stream itself.
 */
async function switches() {
  const { getHlsCachedPlaylistEnabled } = await import('../../src/services/core/hlsCachedPlaylist.js');
  const sessions = await import('../../src/services/viewers/remoteSessions.js');
  sessions.admitRemoteStream('cloud', 'live', '5.1'); // sessions are only counted while the limits are on
  return { cached: getHlsCachedPlaylistEnabled(), limited: sessions.getRemoteSessionsInfo().length > 0 };
}

test('uses the chunk size of the hello_ack, and ignores invalid ones', async () => {
  const farEnd = await home.connectTunnel();
  const largest = async (serverChunkSize: unknown) => {
    await tell(farEnd, { serverChunkSize });
    const request = farEnd.request('/');
    await request.answer;
    // Frames may be shorter than the chunk size, so only the largest one shows it. With 5000, the
    // 300,000 bytes need at least 60 frames.
    return Math.max(...request.frames);
  };
  expect(await largest(5000)).toBe(5000);
  // The 5000 from before stays in force, so an invalid value neither replaces it nor resets it to
  // a default. The string '9' is not converted to a number either.
  for (const nonsense of [0, -1, 0.5, 1000.5, '9', null]) expect(await largest(nonsense)).toBe(5000);
});

test('changes the settings only for boolean values, resets them when they are missing, and keeps them after a lost connection', async () => {
  const farEnd = await home.connectTunnel();
  await tell(farEnd, { hlsCachedPlaylistEnabled: true, remoteLimitsEnabled: true });
  expect(await switches()).toEqual({ cached: true, limited: true });
  // The strings count as missing values, so both settings go from true back to false.
  await tell(farEnd, { hlsCachedPlaylistEnabled: 'true', remoteLimitsEnabled: 'true' });
  expect(await switches()).toEqual({ cached: false, limited: false });

  process.env.HLS_USE_CACHED_PLAYLIST = 'true';
  // The last hello_ack held no valid value, so the environment variable decides, and does so
  // without a new message. An explicit false from the backend then overrides it.
  expect(await switches()).toEqual({ cached: true, limited: false });
  await tell(farEnd, { hlsCachedPlaylistEnabled: false });
  expect(await switches()).toEqual({ cached: false, limited: false });
  farEnd.socket.close();
  const { getTunnelState } = await import('../../src/services/link/tunnel.js');
  await until(() => getTunnelState().phase === 'reconnecting');
  // The variable is still 'true' here, so a reset on disconnecting would show up as cached: true.
  expect(await switches()).toEqual({ cached: false, limited: false });
  // The environment belongs to the process and would otherwise carry over into the following
  // tests.
  delete process.env.HLS_USE_CACHED_PLAYLIST;
});

test('sends pending reports, and settles recordings that a crash left open', async () => {
  const { backend } = home;
  const journal = join(process.env.HOME ?? '', 'Trevik', '.cache', 'pending-completions');
  mkdirSync(journal, { recursive: true });
  backend.recordings.begin('r1', 'Evening News');
  const report = {
    ...{ version: 1, firstAttemptAt: new Date().toISOString(), recording_id: 'r1', file_size_mb: 5 },
    ...{ duration_sec: 9, storage_url: '/r1.ts', storage_type: 'local', file_path: '/r1.ts' },
  };
  // The report must be on disk before the tunnel connects, because the test waits for its delivery
  // without sending anything further.
  writeFileSync(join(journal, 'r1.json'), JSON.stringify(report));

  const farEnd = await home.connectTunnel();
  await until(() => backend.recordings.rows.get('r1')?.status === 'completed');
  await tell(farEnd, {});
  // The folders are read once for the connection and once for the second hello_ack, so two
  // requests show that the latter has taken effect. The open recordings are still read only once.
  await until(() => backend.received('GET /api/library/folders').length === 2);
  expect(backend.received('GET /api/recordings')).toHaveLength(1);
});

test('reads the schedule at once when the backend is back', async () => {
  const { startScheduler } = await import('../../src/services/recording/scheduler.js');
  const polls = () => home.backend.received('GET /api/recordings/pending').length;
  startScheduler();
  // The first poll has to be over before the tunnel connects, so that the second can be put down
  // to the connection.
  await until(() => polls() === 1);
  await home.connectTunnel();
  await until(() => polls() === 2);
});

test('accepts only stream requests and transport settings from a relay', async () => {
  const cloud = await home.connectTunnel();
  const relay = await home.attachRelay();
  await tell(relay, { serverChunkSize: 1000, hlsCachedPlaylistEnabled: false, remoteLimitsEnabled: true });
  expect(await switches()).toEqual({ cached: true, limited: false }); // as the backend said
  const viaCloud = cloud.request('/');
  await viaCloud.answer;
  // The 1000 that the relay asked for must not shrink the frames on the backend's socket.
  expect(Math.max(...viaCloud.frames)).toBeGreaterThan(1000);
  expect(home.backend.received('GET /api/library/folders')).toHaveLength(1);

  relay.send({ type: 'stream_request', requestId: 'r', path: '/' });
  // Converting this type to a string throws, the next message parses to null, and the one after it
  // does not parse. The answered request below shows that the relay's socket survives all three.
  relay.send({ type: { toString: null } });
  relay.socket.send('null');
  relay.socket.send('no JSON');
  await relay.request('/').answer;
  cloud.send({ type: 'stream_request', requestId: 'r', path: '/' });
  // The same message does get a stream_response when the backend sends it, so its absence at the
  // relay is not due to the form of the message.
  await until(() => cloud.messages.some(({ type }) => type === 'stream_response'));
  expect(relay.messages.some(({ type }) => type === 'stream_response')).toBe(false);
});
