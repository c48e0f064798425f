/** Tests how a relay replaces missing frames and leaves out surplus ones. Each frame has two letters. */
import { Writable } from 'node:stream';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Relay } from '../../src/services/multiview/tileRelay.js';

// Only Date is replaced, so the clock moves when a test sets it, while timers such as setTimeout
// stay real.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

/** A composite that can be stopped. */
class Composite extends Writable {
  text = '';
  #isStopped = false;
  /**
   * The callback of the write that is being held back.
   */
  #resume = () => {};

  /**
   * Takes the text in at once, but keeps `done` while stopped. A Writable hands over no further
   * chunk before `done` is called, so later writes pile up in its buffer.
   */
  override _write(chunk: Buffer, _: BufferEncoding, done: () => void): void {
    this.text += chunk.toString().replaceAll('\0', '.');
    if (this.#isStopped) this.#resume = done;
    else done();
  }

  stop(): void {
    this.#isStopped = true;
  }

  /**
   * Releases the held write and waits until the buffered ones have followed: `writableLength`
   * counts a chunk until its `done` has run.
   */
  async continue(): Promise<void> {
    this.#isStopped = false;
    this.#resume();
    await vi.waitFor(() => expect(this.writableLength).toBe(0));
  }
}

/** Ten frames a second. "--" is black, and silence is shown as "..". */
function connect(repeats = true): { relay: Relay; composite: Composite; push(frames: string): void } {
  const blank = Buffer.from('--');
  // A frame is 2 bytes and lasts 0.1 s. One frame may wait for the composite before further ones
  // are dropped.
  const relay = new Relay({ quantum: 2, quantaPerSec: 10, backlogLimit: 1, blank, repeats });
  const composite = new Composite();
  relay.attach(composite);
  return { relay, composite, push: (frames) => relay.push(Buffer.from(frames)) };
}

test('passes on whole frames only, and never mixes the frames of two feeders', () => {
  const { relay, composite, push } = connect();
  push('a');
  push('abbc');
  // The "c" is half a frame at this point. It is discarded, or it would pair with the first "d"
  // and shift every later frame.
  relay.startFeeder();
  push('dde');
  expect(composite.text).toBe('aabbdd');
});

test.each([
  ['copies of the next frames', true, 'aabb' + 'eeee' + 'ffffgghh'],
  ['silence', false, 'aabb' + '..ee' + '..ffgghh'],
])('replaces dropped frames by %s when the composite reads again', async (_, repeats, text) => {
  const { relay, composite, push } = connect(repeats);
  composite.stop();
  for (const frame of ['aa', 'bb', 'cc', 'dd']) push(frame); // "bb" waits, and only one frame may
  await composite.continue();
  // "cc" and "dd" are due. One replacement goes out ahead of "ee" and one ahead of "ff", so "gghh"
  // passes unchanged.
  for (const frames of ['ee', 'ff', 'gghh']) push(frames);
  expect(composite.text).toBe(text);
  // Eight frames were pushed and eight given, so the drops did not shorten the picture.
  expect(relay.givenSec()).toBeCloseTo(0.8);
});

test('counts a frame as dropped only while feeder and composite work in real time', () => {
  const { relay, composite, push } = connect();
  // Pushes one frame per 0.1 s of clock time, and returns how many more drops were counted.
  const deliver = (seconds: number) => {
    const before = relay.droppedQuanta;
    for (let frame = 0; frame < seconds * 10; frame++) {
      vi.setSystemTime(Date.now() + 100);
      push('aa');
    }
    return relay.droppedQuanta - before;
  };
  composite.stop();
  push('aa'.repeat(30)); // a feeder that starts has buffered some frames
  expect(deliver(2.9)).toBe(0);
  // The 30 frames put the feeder 3 s ahead. That lead is used up now, so all 10 frames of this
  // second count.
  expect(deliver(1)).toBe(10);
  vi.setSystemTime(Date.now() + 6000);
  push('aa'.repeat(60)); // after a loss of reception, the feeder repeats its last frame for the missing time
  expect(deliver(2.9)).toBe(0);
  relay.attach(new Composite());
  relay.detach();
  expect(deliver(5)).toBe(0);
});

test('a new composite gets no frames for the time before it was connected', () => {
  const { relay, push } = connect();
  relay.detach();
  push('aabbcc');
  const composite = new Composite();
  relay.attach(composite);
  push('dd');
  expect(composite.text).toBe('dd');
  // The feeder's picture began 0.3 s before the composite.
  expect(relay.originSec()).toBeCloseTo(-0.3);
});

test('while the feeder sends nothing, sends black frames for the time since its last frame, but for 5 s at most', async () => {
  const { relay, composite, push } = connect();
  const wait = (ms: number) => {
    vi.setSystemTime(Date.now() + ms);
    relay.fill(Date.now());
  };
  push('aa');
  wait(400);
  expect(composite.text).toBe('aa');
  // A gap of 0.4 s brought nothing, but at 0.6 s the whole gap is filled, which makes six frames.
  wait(200);
  expect(composite.text).toBe(`aa${'--'.repeat(6)}`);
  push('bb');
  wait(100);
  expect(composite.text).toBe(`aa${'--'.repeat(6)}bb`);
  wait(60_000);
  expect(relay.givenSec()).toBeCloseTo(0.8 + 5);
});

test('leaves out a surplus by skipping replacements that are still due, then the next frames', () => {
  const { relay, composite, push } = connect();
  // Two replacements are due and four frames are surplus: the replacements cancel two, and "aa"
  // and "bb" are the other two.
  relay.owe(0.2);
  relay.leaveOut(0.4);
  push('aabb');
  push('ccdd');
  expect(composite.text).toBe('ccdd');
});
