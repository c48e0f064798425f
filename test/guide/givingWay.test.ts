/** Tests that background work releases the household's only tuner when a viewer or a recording needs it. */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Household } from '../household.js';
import { startHousehold } from '../household.js';
import { endMultiview } from '../multiview/end.js';
import { open } from '../server/client.js';

let home: Household;

beforeAll(async () => {
  // With one tuner, each piece of work below occupies the whole household, so a claim can succeed
  // here just by displacing it.
  home = await startHousehold({ tuners: 1, localServer: true });
});
afterEach(async () => {
  await endMultiview();
  await home.freeTuners();
});
afterAll(() => home.close());

const WORK = {
  async 'a signal scan'() {
    const { startSignalScan } = await import('../../src/services/guide/signalScan.js');
    expect(await startSignalScan()).toMatchObject({ ok: true });
  },
  async 'a capture'() {
    const { captureFrequency } = await import('../../src/services/guide/psipSampler/capture.js');
    const { getPrimaryDevice } = await import('../../src/services/tuners/deviceClient.js');
    const device = getPrimaryDevice();
    // The capture is not awaited, because it must still be running when the claim arrives.
    if (device) void captureFrequency(device, 473_000_000);
  },
};

const CLAIMS = {
  async 'a live stream'() {
    expect((await open('/stream/5.1/playlist.m3u8')).statusCode).toBe(200);
  },
  async 'a raw stream'() {
    const response = await open('/stream/5.1/raw.ts');
    expect(response.statusCode).toBe(200);
    // The status line is all this claim needs; destroying the response ends the client's side of a
    // stream that would otherwise go on.
    response.destroy();
  },
  async 'a recording'() {
    expect(await home.record({ channel_number: '5.1' })).not.toBe('');
  },
  async 'a multiview'() {
    expect((await open('/composite/start?layout=1up&channels=5.1')).statusCode).toBe(200);
  },
};

const works = Object.keys(WORK) as (keyof typeof WORK)[];
const claims = Object.keys(CLAIMS) as (keyof typeof CLAIMS)[];

// Pairs both kinds of work with all four claims, which gives eight tests.
test.each(works.flatMap((work) => claims.map((claim) => [work, claim] as const)))(
  '%s stops at once and releases the only tuner when %s needs it',
  async (work, claim) => {
    // `vi.waitFor` calls the work again whenever it throws, so a scan that is refused at first is
    // started by a later attempt.
    await vi.waitFor(WORK[work]); // the device's status still shows the tuner busy for a second
    await vi.waitFor(() => expect(home.box.openStreams()).toBe(1));
    // Marks the end of the log, so that the connection of the background work itself is not taken
    // for that of the claim.
    const before = home.box.log.length;
    await CLAIMS[claim]();
    const streams = () => home.box.log.slice(before).filter(({ kind }) => kind !== 'page');
    const opened = { kind: 'connect', path: expect.stringContaining('/v5.1') };
    await vi.waitFor(() => expect(streams()).toContainEqual(expect.objectContaining(opened)));
    // The order matters: a connection or a refusal ahead of the close would mean that the claim
    // asked for the tuner while the work still held it.
    expect(streams()[0]?.kind).toBe('close');
  },
);
