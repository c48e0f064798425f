/*
 * Tests the account of tuner uses: which use gives way to a viewer or a recording, which ones
 * count as occupying a tuner, and how long a tuner stays held. A use counts from its creation,
 * holds a tuner once `hold` is called, and ends through `leave` or the release function. The
 * account is shared by the whole module, so uses left over from one test would change the counts
 * in the next.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { TunerClaimant, TunerDemand, TunerPurpose } from '../../src/services/tuners/tunerUse.js';
import {
  canFreeTunerForRecording,
  freeTuner,
  heldTuners,
  isTunerChangingHands,
  TunerUse,
  tunersInUse,
  tunerUses,
} from '../../src/services/tuners/tunerUse.js';

const viewer = { purpose: 'live', channel: '9.9' } as const;
const recording = { purpose: 'recording', channel: '9.9' } as const;

afterEach(() => {
  for (const use of tunerUses('live', 'raw', 'recording', 'multiview')) use.leave();
});

/** Uses a tuner until it is asked to give it up. */
function enter(purpose: TunerPurpose, channel: string, by: TunerDemand['by'], since: number): void {
  // `release` is assigned two lines further down. That works because `giveUp` is called only after
  // the hold exists.
  const user = { purpose, channel, label: channel, demand: () => ({ by, since }), giveUp: () => release() };
  const use = new TunerUse(user);
  const release = use.hold('box', null);
}

test('idle streams give way to a viewer, watched ones to a recording, and end padding to a programme that has begun', () => {
  // The order of entry differs from the expected order of giving way, so that the result must come
  // from demand, purpose and time.
  enter('recording', 'over', 'endPadding', 9);
  enter('multiview', 'tile', 'viewer', 1);
  enter('raw', 'direct', 'viewer', 2);
  enter('live', 'watched long ago', 'viewer', 3);
  enter('live', 'watched just now', 'viewer', 4);
  enter('live', 'followed for its breaks', 'breakWatch', 5);
  enter('raw', 'left later', 'nobody', 7);
  enter('live', 'left first', 'nobody', 6);
  enter('live', viewer.channel, 'nobody', 0);
  new TunerUse({ ...recording, label: 'recording' }).hold('box', 0);

  // Frees tuners until none is left for this claimant and returns the channels in the order in
  // which they gave way. It ends because each use that gives up releases its hold and so leaves
  // the account.
  const gaveWay = (claimant: TunerClaimant) => {
    const channels: string[] = [];
    for (let next = freeTuner(claimant); next !== null; next = freeTuner(claimant)) channels.push(next);
    return channels;
  };
  // Among the streams without viewers, the one left first goes first, 6 before 7. The stream
  // followed for its breaks comes next, and the viewer's own channel goes last although its time
  // is 0. Watched streams and recordings stay.
  expect(gaveWay(viewer)).toEqual(['left first', 'left later', 'followed for its breaks', viewer.channel]);
  expect(canFreeTunerForRecording()).toBe(true);
  // For a programme that is on air, end padding goes before any watched stream. It is entered
  // again so that the next call can show that a recording not yet on air leaves it alone.
  expect(freeTuner({ ...recording, isOnAir: true })).toBe('over');
  enter('recording', 'over', 'endPadding', 9);
  // The purpose comes before the time: both live streams go first, the longer watched one ahead,
  // then the raw stream and the tile, although these have been watched longer.
  expect(gaveWay(recording)).toEqual(['watched long ago', 'watched just now', 'direct', 'tile']);
  // The values are computed from left to right, so the first question is asked while the padding
  // still holds its tuner.
  expect([canFreeTunerForRecording(), gaveWay({ ...recording, isOnAir: true })]).toEqual([true, ['over']]);
  // The remaining use is the recording without a `demand`, which gives way to nobody.
  expect([canFreeTunerForRecording(), tunersInUse()]).toEqual([false, 1]);
});

test('a live start that waits for a tuner counts only for other viewers, a reserved recording or tile for everybody', () => {
  // Without a call of `hold`, this use has no tuner yet. It counts for a viewer of 9.9, but not
  // for one of 2.2, who wants the same channel, and not for a recording.
  new TunerUse({ purpose: 'live', channel: '2.2', label: 'live 2.2' });
  expect([tunersInUse(viewer), tunersInUse({ ...viewer, channel: '2.2' }), tunersInUse(recording)]).toEqual([
    1, 0, 0,
  ]);
  // The reserved recording adds one for either claimant: the viewer's count rises from 1 to 2, the
  // recording's from 0 to 1.
  new TunerUse({ ...recording, label: 'recording' });
  expect([tunersInUse(viewer), tunersInUse(recording)]).toEqual([2, 1]);
  new TunerUse({ ...viewer, purpose: 'multiview', label: 'tile' });
  expect(tunersInUse(viewer)).toBe(3);
});

test('a tuner that is being left counts as free, but stays held until its process has ended', () => {
  const use = new TunerUse({ ...viewer, label: 'live' });
  const release = use.hold('other box', 1);
  // Leaving changes only the state. The tuner still belongs to the running process, so it remains
  // in `heldTuners` until `release` is called.
  use.leave();
  expect([use.state, tunersInUse(), isTunerChangingHands()]).toEqual(['leaving', 0, true]);
  expect(heldTuners('other box')).toEqual(new Set([1]));
  vi.useFakeTimers({ now: Date.now() + 20_000 }); // the process hangs on a silent drive
  // After 20 seconds nobody should wait for this change of hands any longer, although the tuner
  // itself is still held.
  expect(isTunerChangingHands()).toBe(false);
  vi.useRealTimers();
  release();
  expect(heldTuners('other box')).toEqual(new Set());
});
