/** Feeds the segments of one live stream to an ffmpeg of its own, and passes on what that finds. */
import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import type { RepeatedTask } from '../../../util/repeatedTask.js';
import { createRepeatedTask } from '../../../util/repeatedTask.js';
import { exists, readdir, readFile } from '../../core/drives.js';
import { startMediaProcess } from '../../media/mediaProcess.js';
import { grayFrames, SAME_COLOURS, SAMPLED_PICTURES } from '../grayFrames.js';
import { BACKGROUND_NICENESS } from '../houseBusy.js';
import type { FollowerOptions } from '../liveBreakSignals.js';
import { BreakFollower } from '../liveBreakSignals.js';
import type { LiveBreaksBody } from '../liveBreaksBody.js';
import type { PlaylistSegment } from '../liveTimeline.js';
import {
  LiveTimeline,
  MAX_SEGMENT_S,
  PtsMapper,
  parseMediaPlaylist,
  tsFirstVideoPts,
  wrapDelta,
} from '../liveTimeline.js';
import type { TimeSpan } from '../markers.js';
import type { EdgeBits } from '../stationLogo.js';
import { packedEdges } from '../stationLogo.js';
import { StderrSignals } from '../stderrSignals.js';

/** One ffmpeg with its results that have not been passed on yet. */
interface Run {
  child: ChildProcess;
  signals: StderrSignals;
  /** Pictures whose times have not arrived yet. */
  frames: EdgeBits[];
  /** The first time stamp of the last segment that it was given. */
  lastPts: number | null;
}

const TICK_MS = 1000;
/** A backlog is analysed in small steps. */
const MAX_FEED_PER_TICK = 6;
const BACKFILL_SEGMENTS = 150;
/** An analyser that is further behind skips to the newest segments. */
const MAX_BEHIND_SEGMENTS = 90;
const RESTART_BACKOFF_MS = [2000, 10_000, 60_000] as const;

export class ChannelAnalyser {
  readonly #channel: string;
  /** The folder of the stream's playlist and segments. */
  readonly #folder: string;
  readonly #timeline = new LiveTimeline();
  readonly #mapper = new PtsMapper();
  readonly #follower: BreakFollower;
  readonly #ticks: RepeatedTask;
  #run: Run | null = null;
  #exits = 0;
  /** No ffmpeg is started before this time. */
  #restartAt = 0;
  /** The number of the next segment to analyse; null for a new start. */
  #nextSeq: number | null = null;
  #isFeeding = false;

  constructor(folder: string, options: FollowerOptions) {
    this.#channel = options.channel;
    this.#folder = folder;
    this.#follower = new BreakFollower(options);
    this.#ticks = createRepeatedTask(() => this.#tick(), {
      everyMs: TICK_MS,
      firstAfterMs: 0,
      failure: `[liveBreaks:${options.channel}] the playlist could not be followed`,
    });
  }

  start(): void {
    this.#ticks.start();
  }

  /** A stopped analyser cannot be started again. */
  stop(): void {
    this.#ticks.stop();
    this.#endRun();
  }

  /** Returns null until the stream's playlist has been read. */
  body(): LiveBreaksBody | null {
    const window = this.#timeline.window();
    return window && this.#follower.body(window, this.#run !== null);
  }

  async #tick(): Promise<void> {
    const segments = await readPlaylist(this.#folder).catch(() => null); // the stream is new, or its drive is silent
    const [oldest, newest] = [segments?.[0], segments?.at(-1)];
    if (!segments || !oldest || !newest || !this.#ticks.isStarted()) return;
    this.#timeline.observe(segments);
    const window = this.#timeline.window();
    if (window) this.#follower.prune(window.start);
    if (!this.#run) {
      if (Date.now() < this.#restartAt) return;
      this.#run = this.#startRun();
    }
    if (this.#isFeeding) return;

    let next = this.#nextSeq ?? Math.max(oldest.seq, newest.seq - BACKFILL_SEGMENTS + 1);
    const behind = newest.seq - next + 1;
    if (behind > MAX_BEHIND_SEGMENTS) {
      this.#warn(`${behind} segments behind — skipping ahead`);
      next = newest.seq - MAX_FEED_PER_TICK + 1;
    }
    const due = segments.filter(({ seq }) => seq >= next).slice(0, MAX_FEED_PER_TICK);
    this.#isFeeding = true;
    void this.#feed(due).finally(() => {
      this.#isFeeding = false;
    });
  }

  async #feed(segments: readonly PlaylistSegment[]): Promise<void> {
    for (const { seq, uri } of segments) {
      const data = await readFile(join(this.#folder, uri)).catch(() => null);
      if (!this.#run) return;
      this.#nextSeq = seq + 1;
      if (data === null) continue; // the segment has left the stream's window
      const pts = tsFirstVideoPts(data);
      const { lastPts } = this.#run;
      if (pts !== null && lastPts !== null && isPtsJump(pts, lastPts)) {
        const jump = `${lastPts.toFixed(1)} s → ${pts.toFixed(1)} s`;
        this.#warn(`stream clock jumped (${jump}); fresh analyser`);
        this.#endRun();
        this.#run = this.#startRun();
      }
      this.#run.lastPts = pts ?? lastPts;
      const start = this.#timeline.segmentStart(seq);
      if (pts !== null && start !== null) this.#mapper.add(pts, start);
      const { stdin } = this.#run.child;
      // The callback comes when ffmpeg has taken the data, or has ended.
      if (stdin) await new Promise<void>((resolve) => stdin.write(data, () => resolve()));
    }
  }

  #startRun(): Run {
    const signals = new StderrSignals();
    const child = startMediaProcess('ffmpeg', liveAnalysisArgs(), {
      stdio: ['pipe', 'pipe', 'pipe'],
      niceness: BACKGROUND_NICENESS,
      onErrorLine: (line) => {
        signals.push(line);
        this.#passOn(run);
      },
    });
    const run: Run = { child, signals, frames: [], lastPts: null };
    child.stdin?.on('error', () => {}); // ffmpeg has ended, which is handled below
    child.once('error', () => this.#onExit(run, null));
    child.once('close', (code) => this.#onExit(run, code));
    void this.#readFrames(run);
    return run;
  }

  async #readFrames(run: Run): Promise<void> {
    try {
      for await (const frame of grayFrames(run.child.stdout ?? [])) {
        run.frames.push(packedEdges(frame));
        this.#passOn(run);
      }
    } catch {
      // ffmpeg was stopped while it was writing
    }
  }

  #onExit(run: Run, code: number | null): void {
    if (this.#run !== run) return;
    this.#run = null;
    this.#nextSeq = null;
    const delayMs = RESTART_BACKOFF_MS[Math.min(this.#exits, 2)] ?? 0;
    this.#exits += 1;
    this.#restartAt = Date.now() + delayMs;
    this.#warn(`analyser ffmpeg exited (${code}); restarting in ${delayMs / 1000}s`);
  }

  #endRun(): void {
    const child = this.#run?.child;
    this.#run = null;
    child?.stdin?.destroy();
    child?.kill('SIGKILL');
  }

  /** Passes the results on with their times on the live clock. Results of another run of the stream are dropped. */
  #passOn(run: Run): void {
    if (this.#run !== run) return;
    const { signals, frames } = run;
    // The cuts first: the pictures may end a break, whose edge is then moved to a cut.
    for (const span of [...signals.black.splice(0), ...signals.silence.splice(0)]) {
      const placed = this.#placeSpan(span);
      if (placed) this.#follower.addCut(placed);
    }
    for (const scene of signals.scenes.splice(0)) {
      const time = this.#mapper.map(scene);
      if (time !== null) this.#follower.addScene(time);
    }
    const paired = Math.min(frames.length, signals.frameTimes.length);
    const times = signals.frameTimes.splice(0, paired);
    for (const [i, bits] of frames.splice(0, paired).entries()) {
      const time = this.#mapper.map(times[i] ?? Number.NaN);
      if (time !== null) this.#follower.addFrame(time, bits);
    }
  }

  #placeSpan({ start, end }: TimeSpan): TimeSpan | null {
    const [from, to] = [this.#mapper.map(start), this.#mapper.map(end)];
    return from !== null && to !== null && to >= from ? { start: from, end: to } : null;
  }

  #warn(text: string): void {
    console.warn(`[liveBreaks:${this.#channel}] ${text}`);
  }
}

async function readPlaylist(folder: string): Promise<PlaylistSegment[] | null> {
  const path = await analysedPlaylistPath(folder);
  return path === null ? null : parseMediaPlaylist(await readFile(path, 'utf8'));
}

/** Returns the media playlist with the smallest picture, or null. */
export async function analysedPlaylistPath(folder: string): Promise<string | null> {
  const only = join(folder, 'stream.m3u8');
  if (await exists(only)) return only; // spares listing the folder, which can have thousands of segments
  const names = await readdir(folder);
  const rungs = names.flatMap((name) => /^stream_(\d+)\.m3u8$/.exec(name)?.[1] ?? []).map(Number);
  return rungs.length > 0 ? join(folder, `stream_${Math.max(...rungs)}.m3u8`) : null;
}

/** Returns true when a segment does not continue the previous one: the stream has been started again. */
export function isPtsJump(pts: number, lastPts: number): boolean {
  const delta = wrapDelta(pts, lastPts);
  return delta < -1 || delta > MAX_SEGMENT_S;
}

function liveAnalysisArgs(): string[] {
  const graph = [
    `[0:v:0]${SAME_COLOURS},split=2[a][b]`,
    '[a]scale=w=160:h=90:flags=fast_bilinear,blackdetect=d=0.3:pix_th=0.10,scdet=t=8,nullsink',
    `[b]${SAMPLED_PICTURES}[logo]`,
    '[0:a:0]silencedetect=n=-35dB:d=0.3,anullsink',
  ];
  return [
    ...['-hide_banner', '-nostats', '-loglevel', 'info'],
    // The time stamps stay as they are in the segments, so that a picture can be placed by its segment.
    ...['-copyts', '-threads', '1', '-f', 'mpegts', '-i', 'pipe:0'],
    ...['-filter_complex', graph.join(';'), '-filter_complex_threads', '1'],
    ...['-map', '[logo]', '-fps_mode', 'passthrough', '-f', 'rawvideo', 'pipe:1'],
  ];
}
