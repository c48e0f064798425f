/**
 * Shows up to four channels in one picture, as one HLS stream with the sound of each. There is at most one session at a
 * time. Each tile has a feeder of its own, and one ffmpeg, the composite, draws them all.
 */
import type { ChildProcess } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { startMediaProcess } from '../media/mediaProcess.js';
import { stopProcess } from '../media/platform.js';
import { tunerUses } from '../tuners/tunerUse.js';
import { assertChannelsAdmissible, requireTunerDevice } from './admission.js';
import { buildCompositeArgs } from './compositeArgs.js';
import { CompositeBadRequestError } from './errors.js';
import { HealthTick } from './healthTick.js';
import type { SlotRect } from './layouts.js';
import { LAYOUTS } from './layouts.js';
import type { CompositeSession } from './session.js';
import { currentSession, epochDir, rectsOf, setSession } from './session.js';
import { Slot, STOP_LIMITS } from './slot.js';
import type { CompositeSlotSource, CompositeSources } from './sources.js';
import { sourceOf } from './sources.js';
import { progressParser, SpeedMeter } from './speedMeter.js';
import { StartGate } from './startGate.js';
import type { CompositeStatus } from './status.js';
import { getCompositeStatus } from './status.js';
import { TileServer } from './tileServer.js';

export {
  CompositeBadRequestError,
  CompositeDrmError,
  CompositeTunersBusyError,
  CompositeTveError,
} from './errors.js';
export { rewriteCompositeMaster } from './masterPlaylist.js';
export {
  compositeHasM3uSlot,
  getCompositeDir,
  isCompositeActive,
  isCompositePlaylistReady,
  touchComposite,
} from './session.js';
export type { CompositeSources } from './sources.js';
export {
  lookupCompositeSources,
  refuseEncryptedSources,
  sourcesIncludeM3u,
  warmTveSources,
} from './sources.js';
export type { CompositeStatus } from './status.js';
export { getCompositeStatus } from './status.js';

const HEALTH_TICK_MS = 2000;
const SWEEP_INTERVAL_MS = 10_000;
const IDLE_TIMEOUT_MS = 20_000;
const ERROR_TAIL_CHARS = 2000;

/**
 * Starts a session in place of the running one. The same layout with the same channels continues the running session.
 * Channels that `sources` does not name come from the antenna.
 */
export function startComposite(
  layout: string,
  channels: readonly string[],
  sources?: CompositeSources,
): CompositeStatus {
  const rects = rectsNamed(layout);
  if (channels.length !== rects.length)
    throw new CompositeBadRequestError(
      `Layout '${layout}' has ${rects.length} slots but ${channels.length} channels given`,
    );
  const tiles = channels.map((channel) => sourceOf(channel, sources));
  requireTunerDevice(tiles);
  const running = currentSession();
  if (running?.layout === layout && running.slots.every(({ channel }, i) => channel === channels[i])) {
    running.lastAccess = Date.now();
    return getCompositeStatus();
  }
  stopComposite('replaced');
  assertChannelsAdmissible(tiles, tiles.filter(({ consumesTuner }) => consumesTuner).length);
  const session = createSession(layout);
  setSession(session);
  for (const [index, source] of tiles.entries()) session.slots[index]?.assign(source);
  void startFirstComposite(session);
  return getCompositeStatus();
}

/** Changes the channel of one tile. The other tiles continue. */
export function assignSlot(slotIndex: number, channel: string, sources?: CompositeSources): CompositeStatus {
  const session = requireSession();
  const slot = session.slots[slotIndex];
  if (slot === undefined)
    throw new CompositeBadRequestError(`Layout '${session.layout}' has no slot ${slotIndex}`);
  session.lastAccess = Date.now();
  if (slot.channel === channel && !slot.failed) return getCompositeStatus();
  const source = sourceOf(channel, sources);
  admitTiles([source], Number(source.consumesTuner) - Number(slot.usesTuner));
  slot.assign(source);
  console.log(`[compositor] slot ${slotIndex} → channel ${channel}`);
  return getCompositeStatus();
}

/**
 * Changes the layout. Tiles that stay keep their feeders; only the composite is restarted. `channels` must name the
 * channel of each new tile, and may name other channels for the present ones.
 */
export async function changeLayout(
  layout: string,
  channels: readonly string[] = [],
  sources?: CompositeSources,
): Promise<CompositeStatus> {
  const session = requireSession();
  const rects = rectsNamed(layout);
  if (session.changingLayout) throw new CompositeBadRequestError('A layout change is already in progress');
  session.lastAccess = Date.now();
  const { slots } = session;
  /** What each tile shows next; null when it keeps its channel. */
  const next = rects.map((_, index) => {
    const channel = channels[index];
    if (!channel && index >= slots.length)
      throw new CompositeBadRequestError(
        `Layout '${layout}' needs ${rects.length} channels; provide channels[${index}]`,
      );
    return channel && channel !== slots[index]?.channel ? sourceOf(channel, sources) : null;
  });
  const tunersAfter = next.filter((source, index) => source?.consumesTuner ?? slots[index]?.usesTuner).length;
  const changed = next.filter((source) => source !== null);
  if (changed.length > 0) admitTiles(changed, tunersAfter - tunerUses('multiview').length);

  session.changingLayout = true;
  try {
    for (const slot of slots.splice(rects.length)) slot.close();
    for (const [index, source] of next.entries()) {
      slots[index] ??= new Slot(index);
      if (source !== null) slots[index].assign(source);
    }
    session.layout = layout;
    await killComposite(session);
    if (currentSession() === session) startCompositeProcess(session);
    if (currentSession() !== session)
      throw new CompositeBadRequestError('Session stopped during layout change');
    console.log(`[compositor] layout → ${layout} (epoch ${session.epoch})`);
  } finally {
    session.changingLayout = false;
  }
  return getCompositeStatus();
}

/** Ends the session, if there is one. */
export function stopComposite(reason: string): void {
  const session = currentSession();
  if (session === null) return;
  setSession(null);
  console.log(`[compositor] stopping session (${reason})`);
  for (const timer of session.timers) clearInterval(timer);
  session.gate.close();
  void discardFolder(session.baseDir, killComposite(session));
  for (const slot of session.slots) slot.close();
  session.tileServer.close();
}

function requireSession(): CompositeSession {
  const session = currentSession();
  if (session === null) throw new CompositeBadRequestError('No composite session is running');
  return session;
}

function rectsNamed(layout: string): readonly SlotRect[] {
  const rects = LAYOUTS.get(layout);
  if (rects === undefined) throw new CompositeBadRequestError(`Unknown layout '${layout}'`);
  return rects;
}

function createSession(layout: string): CompositeSession {
  const now = Date.now();
  const baseDir = mkdtempSync(join(tmpdir(), 'trevik-composite-')); // first, because it can fail
  const slots = rectsNamed(layout).map((_, index) => new Slot(index));
  const gate = new StartGate(slots);
  const session: CompositeSession = {
    layout,
    slots,
    gate,
    baseDir,
    tileServer: new TileServer(slots, (endpoint) => gate.note(endpoint)),
    epoch: 0,
    epochStartedAt: now,
    composite: null,
    lastAccess: now,
    startedAt: now,
    changingLayout: false,
    speed: new SpeedMeter(now),
    timers: [setInterval(sweepIdle, SWEEP_INTERVAL_MS).unref()],
  };
  const health = new HealthTick(session);
  session.timers.push(setInterval(() => health.run(), HEALTH_TICK_MS).unref());
  return session;
}

async function startFirstComposite(session: CompositeSession): Promise<void> {
  try {
    await session.tileServer.listen();
  } catch (error) {
    endBrokenSession(session, 'the tile server could not be started', error);
  }
  if (currentSession() !== session) return;
  startCompositeProcess(session);
  if (currentSession() !== session) return;
  const channels = session.slots.map(({ channel }) => channel).join(', ');
  console.log(
    `[compositor] session started: ${session.layout} [${channels}] transport 127.0.0.1:${session.tileServer.port} → ${epochDir(session)}`,
  );
}

function endBrokenSession(session: CompositeSession, what: string, cause: unknown): void {
  if (currentSession() !== session) return;
  console.error(`[compositor] ${what} — tearing down session`, cause);
  stopComposite('composite_died');
}

function admitTiles(sources: readonly CompositeSlotSource[], additionalTuners: number): void {
  requireTunerDevice(sources);
  assertChannelsAdmissible(sources, additionalTuners);
}

/** Starts the ffmpeg that draws all tiles. Its output goes into a new folder. If it fails, the session ends. */
function startCompositeProcess(session: CompositeSession): void {
  session.gate.arm();
  session.epoch += 1;
  session.epochStartedAt = Date.now();
  session.speed.reset(session.epochStartedAt);
  try {
    mkdirSync(epochDir(session), { recursive: true });
    session.composite = spawnComposite(session);
  } catch (error) {
    endBrokenSession(session, 'the composite could not be started', error);
  }
}

function spawnComposite(session: CompositeSession): ChildProcess {
  const { epoch } = session;
  const args = buildCompositeArgs({
    port: session.tileServer.port,
    outDir: epochDir(session),
    rects: rectsOf(session),
    muxAudioSlot: muxedAudioExperiment(),
  });
  let errors = '';
  const child = startMediaProcess('ffmpeg', args, {
    onErrorLine: (line) => {
      errors = `${errors}${line}\n`.slice(-ERROR_TAIL_CHARS);
    },
  });
  const parse = progressParser((outTimeUs) => session.speed.record(Date.now(), outTimeUs));
  child.stdout?.on('data', parse);
  child.on('error', (error) => {
    if (child.pid === undefined) endBrokenSession(session, 'the composite could not be started', error);
  });
  child.on('close', (code, signal) => {
    console.log(`[compositor] composite epoch ${epoch} exited code=${code} signal=${signal}`);
    if (session.composite === child) endBrokenSession(session, 'composite died unexpectedly', errors);
  });
  return child;
}

async function killComposite(session: CompositeSession): Promise<void> {
  const { composite } = session;
  session.composite = null;
  if (composite !== null) await stopProcess(composite, STOP_LIMITS);
}

/** Deletes the session's folder when nothing is written into it any more, or when the agent ends. */
async function discardFolder(folder: string, stopped: Promise<void>): Promise<void> {
  const remove = () => {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    } catch (error) {
      console.error(`[compositor] failed to clean ${folder}`, error);
    }
  };
  process.once('exit', remove);
  await stopped;
  process.off('exit', remove);
  remove();
}

function sweepIdle(): void {
  const idleMs = Date.now() - (currentSession()?.lastAccess ?? Infinity);
  if (idleMs <= IDLE_TIMEOUT_MS) return;
  console.log(`[compositor] idle for ${Math.round(idleMs / 1000)}s — reaping`);
  stopComposite('idle');
}

/**
 * Returns the tile whose sound is put into the video, for an experiment with players that cannot switch renditions; null
 * without the experiment. A file in the home folder turns it on, and may name the tile.
 */
function muxedAudioExperiment(): number | null {
  const path = join(appHome(), '.trevik', 'composite-audio-muxed');
  try {
    const named = readFileSync(path, 'utf8').trim();
    const slot = /^\d+$/.test(named) ? Number(named) : 0;
    console.log(`[compositor] EXPERIMENT: slot ${slot} sound muxed into the video (${path})`);
    return slot;
  } catch {
    return null;
  }
}
