/** Measures at real speed whether picture and sound of every tile of a multiview stay in step. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { CompositeSources } from '../../src/services/multiview/sources.js';
import { PublishedTiles } from '../publishedTiles.js';
import type { TunerBox } from '../tuner/box.js';
import { startTunerBox } from '../tuner/box.js';
import { FLASHING_CHANNELS } from '../tuner/channels.js';

/**
 * Runs the agent's multiview against a simulated tuner box and puts one session through a series
 * of disturbances. After each one it waits, then notes a time window, the tiles shown and the
 * frames dropped in that window. It then shrinks the layout to measure how soon tuners become
 * free, and takes everything down. The delays between flash and beep are worked out last, from
 * what was collected from the published tiles, by looking up the noted windows.
 */
const IP = '127.1.0.1';
const CHANNELS = FLASHING_CHANNELS.map(({ number }) => number);
/**
 * One of the channels comes from a playlist address instead of a tuner that the agent counts, so
 * both kinds of source are measured together.
 */
const FROM_PLAYLIST = CHANNELS.at(-1) ?? '';
const SOURCES: CompositeSources = new Map([
  [
    FROM_PLAYLIST,
    {
      channel: FROM_PLAYLIST,
      url: `http://${IP}:5004/auto/v${FROM_PLAYLIST}`,
      consumesTuner: false,
      drm: false,
      tveNetworkId: null,
    },
  ],
]);
/**
 * The printed text says "15 s after", so change both together.
 */
const SETTLE_MS = 15_000;
const WATCHED_MS = 10_000; // at least two flashes
/** How long a tile shows a channel before the next change. */
const CHANGE_EVERY_MS = 4000;

type Multiview = Awaited<ReturnType<typeof loadMultiview>>;

/** Prints for each disturbance how far sound and picture are apart afterwards, and whether tiles go on dropping frames. */
export async function benchTiles(): Promise<void> {
  const box = await startTunerBox({ ip: IP, tunerCount: CHANNELS.length, channels: FLASHING_CHANNELS });
  const { log, warn, error } = console;
  Object.assign(console, { log() {}, warn() {}, error() {} }); // hides the log lines of the multiview
  const agent = await loadMultiview(IP, CHANNELS.length);
  const { multiview, currentSession } = agent;
  const published = new PublishedTiles(multiview.getCompositeDir);
  const touch = setInterval(multiview.touchComposite, 1000);
  // The counters are summed over all tiles, or 0 without a session. Only the difference over a
  // window is reported: 12 before and 12 after give 0, so drops while settling do not count.
  const dropped = () => currentSession()?.slots.reduce((sum, { video }) => sum + video.droppedQuanta, 0) ?? 0;
  const watched = [];
  // The disturbances build on each other: the first starts the composite that the later ones
  // change, and the entries keep the order in which they are written.
  for (const [name, disturb] of Object.entries(disturbances(agent, box))) {
    await disturb();
    await sleep(SETTLE_MS);
    const [from, droppedBefore] = [Date.now(), dropped()];
    await sleep(WATCHED_MS);
    // Read now, because the next disturbance may put other channels or another layout in the
    // tiles.
    const { slots } = multiview.getCompositeStatus();
    watched.push({ name, slots, from, to: Date.now(), dropped: dropped() - droppedBefore });
  }
  const shrunkAt = Date.now();
  await multiview.changeLayout('2sym');
  // Polls every 10 ms, so the reported time can be too long by about that much.
  while (box.busyTuners().length > 2) await sleep(10);
  const freedAfterSec = (Date.now() - shrunkAt) / 1000;
  // A running interval would keep the process alive.
  clearInterval(touch);
  published.stop();
  multiview.stopComposite('measured');
  while (box.busyTuners().length > 0) await sleep(10);
  await box.close();
  // Restored before the results are printed, which would otherwise be swallowed.
  Object.assign(console, { log, warn, error });

  for (const { name, slots, from, to, dropped } of watched) {
    // Gives one list of delays for each tile. Lists of [12, -30] and [5] make the worst 30, since
    // early sound counts like late sound, while an empty list makes it Infinity.
    const delays = await Promise.all(slots.map((slot) => published.beepDelays(slot, from, to)));
    // A tile without flashes or beeps is as wrong as one whose sound is late.
    const worst = Math.max(
      ...delays.map((ms) => (ms.length === 0 ? Infinity : Math.max(...ms.map(Math.abs)))),
    );
    console.log(
      `15 s after ${name}: sound and picture at most ${worst.toFixed(0)} ms apart (80 allowed), ${dropped} frames dropped (0 allowed)`,
    );
  }
  console.log(`from four tiles to two: tuners free after ${freedAfterSec.toFixed(1)} s (2 allowed)`);
}

function disturbances(
  { multiview, currentSession }: Multiview,
  { faults }: TunerBox,
): Record<string, () => unknown> {
  // Each key ends up in the printed line after "15 s after", so it must read on from there.
  return {
    'a start': () => multiview.startComposite('4sym', CHANNELS, SOURCES),
    async 'four changes of channel in two tiles'() {
      for (const turn of [1, 2, 3, 4]) {
        // In turn 1 the tiles 0 and 1 get the channels at index 1 and 2, in turn 2 those at 2 and
        // 3, and in turn 4 those at 0 and 1. Tile 0 thus takes over the channel that tile 1 is
        // just leaving.
        for (const tile of [0, 1]) multiview.assignSlot(tile, CHANNELS[(turn + tile) % 4] ?? '', SOURCES);
        await sleep(CHANGE_EVERY_MS);
      }
    },
    'a change of layout': () => multiview.changeLayout('featb4'),
    async 'the composite stood still for 10 s'() {
      // SIGSTOP freezes the process without ending it, so after SIGCONT the same process has to
      // catch up.
      currentSession()?.composite?.kill('SIGSTOP');
      await sleep(10_000);
      currentSession()?.composite?.kill('SIGCONT');
    },
    async 'a tile had no reception for 6 s'() {
      // A list with just the third channel. The box shares this object, so the list is emptied
      // again before the measurement.
      faults.lostChannels = CHANNELS.slice(2, 3);
      await sleep(6000);
      faults.lostChannels = [];
    },
  };
}

/** Loads the agent's multiview, and lets it find the tuner box at this address. */
export async function loadMultiview(ip: string, tunerCount: number) {
  // The shell, the device and the tuner count are set before the multiview's modules are loaded
  // here.
  const { setShell } = await import('../../src/shell/index.js');
  setShell((await import('../../src/shell/fake.js')).createFakeShell());
  const { setCachedDevices } = await import('../../src/services/tuners/deviceCache.js');
  const { setTunerCount } = await import('../../src/services/tuners/tunerUse.js');
  setCachedDevices([{ ip, DeviceID: '7F010001' }]);
  setTunerCount(tunerCount);
  const { currentSession } = await import('../../src/services/multiview/session.js');
  return { multiview: await import('../../src/services/multiview/compositor.js'), currentSession };
}
