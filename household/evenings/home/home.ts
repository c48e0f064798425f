/** A simulated home: the computer with the agent, its drive, the tuner box, the backend, and the people. */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Agent, Computer } from '../agent/program.js';
import { startProgram } from '../agent/program.js';
import type { Reply } from '../viewers/request.js';
import { sendRequest } from '../viewers/request.js';
import type { Health, Programme } from './backend.js';
import { Backend, scheduleOf, timesOf } from './backend.js';
import { Capture } from './capture.js';
import { Clock } from './clock.js';
import { Disk, isOnDrive, RECORDINGS } from './disk.js';
import { Encoder } from './encoder.js';
import { Composite, Feeder } from './multiviewPrograms.js';
import { Network } from './network.js';
import { OtherAgent } from './otherAgent.js';
import type { Connection } from './tunerBox.js';
import { Box } from './tunerBox.js';
import { WEB_ROWS, WebChannels } from './webChannels.js';

/** A trouble, for the checks: in its time, something could not be recorded. */
export interface Obstacle {
  what: string;
  fromMs: number;
  /** Infinity until it is over. */
  toMs: number;
  /** Only this channel is affected. */
  channel?: string;
  /** How far the computer's clock was off. */
  errorMs?: number;
}

/** Somebody watched, and a recording took the tuner. */
export interface Interruption {
  atMs: number;
  freeTuners: number;
}

export const CHANNELS = ['2.1', '5.1', '7.1', '9.1'];
/** Only some tuners receive it. */
export const NEW_CHANNEL = '105.1';
const LINEUP = [
  ...CHANNELS.map((GuideNumber) => ({ GuideNumber })),
  { GuideNumber: NEW_CHANNEL, VideoCodec: 'HEVC' },
  // Nobody watches these, but a signal scan needs three minutes for them, as it does at home.
  ...Array.from({ length: 60 }, (_, at) => ({ GuideNumber: `${106 + at}.1`, VideoCodec: 'HEVC' })),
];
/** What the backend says about them, and about those from the web. */
const CHANNEL_ROWS = [...LINEUP.map((row) => ({ guide_number: row.GuideNumber })), ...WEB_ROWS];
const BOX_IP = '10.0.0.2';
/** A player that has lost its picture asks for it again after this time. */
const RETUNE_MS = 3000;
/** When a drive is silent for longer, ffmpeg loses what its source sends. */
const FFMPEG_PATIENCE_MS = 15_000;
const SECOND_MS = 1000;
const tokenOf = (sub: string) => `a.${Buffer.from(JSON.stringify({ sub })).toString('base64url')}.a`;
const TOKEN = tokenOf('user');
type Program = Capture | Encoder | Feeder | Composite;

export class Home {
  readonly clock: Clock;
  readonly disk: Disk;
  readonly box: Box;
  readonly backend: Backend;
  readonly web: WebChannels;
  readonly network: Network;
  readonly otherAgent: OtherAgent;
  readonly obstacles: Obstacle[] = [];
  readonly interruptions: Interruption[] = [];
  /** The recordings' connections to the tuner box, also those through which nothing came. */
  readonly recorderConnections: Connection[] = [];
  /** The viewers' connections to the tuner box. */
  readonly viewerConnections: Connection[] = [];
  agent: Agent | null = null;
  /** What was shown to the household. */
  readonly banners: { atMs: number; title: string; body: string }[] = [];
  /** True when only two streams may leave the home at a time. */
  isAwayLimited = false;
  readonly tuners: number;
  readonly tell: (line: string) => void;
  readonly #print: ((line: string) => void) | null;
  #asleepMs = 0;
  #processes: Program[] = [];
  /** Called when the agent ends, which also ends what it sends. */
  readonly #feeds = new Set<() => void>();
  #isAsleep = false;
  /** How often the drive has fallen silent. */
  #silences = 0;
  /** The account that signs in as soon as the agent runs. */
  #account = 'user';
  #isTunnelWanted = false;
  /** The content of the keychain, which each run of the agent finds again. */
  #secrets: [string, string][] = [['Trevik Agent/jwt', TOKEN]];
  #dice: number;

  /** With `print`, everything that happens is told. */
  constructor(startMs: number, tuners: number, dice: number, print: ((line: string) => void) | null) {
    this.clock = new Clock(startMs);
    this.#print =
      print && ((line) => print(`${new Date(this.clock.now).toISOString().slice(11, 21)} ${line}`));
    this.tell = this.#print ?? (() => {});
    this.disk = new Disk(this.clock);
    this.box = new Box(this.clock, tuners);
    this.web = new WebChannels(this.clock);
    this.network = new Network(this.clock, this.box);
    this.tuners = tuners;
    this.#dice = dice;
    Encoder.pids = 50_000 + (dice % 10); // some take longer to end, and the same evening must always go the same way
    this.backend = new Backend(this.clock, CHANNEL_ROWS, () => 30 + 500 * this.#random() ** 4, this.tell);
    this.otherAgent = new OtherAgent(this);
  }

  #random(): number {
    this.#dice = (Math.imul(this.#dice, 1_664_525) + 1_013_904_223) >>> 0;
    return this.#dice / 2 ** 32;
  }

  startAgent(): void {
    if (this.agent !== null) {
      // It is still quitting if the computer fell asleep meanwhile.
      if (this.isGoingOn('agent off')) this.clock.after(SECOND_MS, () => this.startAgent());
      return;
    }
    const agent = startProgram(this.#computer());
    this.agent = agent;
    this.backend.isAgentListening = true;
    const { secrets, notifications } = agent.desktop;
    for (const [name, secret] of this.#secrets) secrets.set(name, secret);
    notifications.show = ({ title, body }) => {
      this.banners.push({ atMs: this.clock.now, title, body });
      this.tell(`NOTIFICATION ${title}: ${body}`);
    };
    agent.start().then(
      () => {
        if (this.agent === agent && this.backend.isAgentListening) this.endObstacle('agent off'); // it may be quitting already
      },
      (error: unknown) => this.tell(`the agent did not start: ${error}`),
    );
  }

  #computer(): Computer {
    const { clock, disk, box } = this;
    const home = this;
    return {
      clock,
      disk,
      get asleepMs() {
        return home.#asleepMs;
      },
      http: this.network.http,
      send: async (request) => this.web.answer(request) ?? this.backend.send(request),
      env: {
        TREVIK_RECORDINGS_DIR: RECORDINGS,
        HDHOMERUN_IP: BOX_IP,
        TREVIK_DISCOVERY_SWEEP: 'off',
      },
      print: this.#print && ((line) => this.tell(`  ${line}`)),
      startFfmpeg: (args, onErrorLine) => this.#startFfmpeg(args, onErrorLine),
      endOrphans: () => {
        for (const process of this.#processes) process.kill('SIGKILL');
      },
      openTunnel: () => {
        this.#isTunnelWanted = true;
        this.#connectTunnel(100);
      },
      askBox: (url, timeoutMs) =>
        new Promise((resolve, reject) => {
          const isOn = box.isOn && !box.isMute;
          const answer = () => {
            if (!isOn) reject(Object.assign(new Error('no answer'), { code: 'ETIMEDOUT' }));
            else if (url.endsWith('/status.json')) resolve(box.status());
            else if (url.endsWith('/lineup.json')) resolve(LINEUP);
            // Tuners 0 and 1 of this model also receive ATSC 3.0.
            else resolve({ DeviceID: 'BOX', ModelNumber: 'HDFX-4K', TunerCount: this.tuners });
          };
          clock.after(isOn ? 30 : timeoutMs, answer, true);
        }),
      connect: ({ timeout = 0 }) => {
        const socket = Object.assign(new EventEmitter(), { destroy() {} });
        const { isOn } = box;
        clock.after(isOn ? 5 : timeout, () => socket.emit(isOn ? 'connect' : 'timeout'), true);
        return socket;
      },
    };
  }

  #startFfmpeg(args: readonly string[], onErrorLine: (line: string) => void): ChildProcess {
    this.tell(`ffmpeg ${args[args.indexOf('-i') + 1]} → ${args.at(-1)}`);
    const Program = programFor(args);
    const process: Program = new Program(this, args, (line: string) => {
      if (this.#processes.includes(process) && this.agent !== null) onErrorLine(line);
    });
    this.#processes = [...this.#processes.filter(({ isOver }) => !isOver), process];
    process.on('exit', (code, signal) => this.tell(`ffmpeg ended ${process.path} ${code} ${signal}`));
    return process as unknown as ChildProcess;
  }

  /** `kill` leaves ffmpeg running, as when the agent crashes. */
  stopAgent(how: 'kill' | 'quit' | 'powerCut'): void {
    const { agent } = this;
    if (agent === null || this.#isAsleep) return;
    this.beginObstacle('agent off');
    this.backend.isAgentListening = false;
    const waitForExit = () => {
      if (this.agent !== agent) return; // it has crashed while quitting
      if (agent.desktop.exitCode === null || this.#isAsleep) this.clock.after(100, waitForExit);
      else this.#endAgent('SIGKILL');
    };
    if (how === 'quit') {
      agent.desktop.lifecycle.quit();
      waitForExit();
    } else this.#endAgent(how === 'powerCut' ? 'power cut' : null);
  }

  #endAgent(endsFfmpeg: 'SIGKILL' | 'power cut' | null): void {
    this.#secrets = [...(this.agent?.desktop.secrets ?? [])];
    this.agent = null;
    this.#isTunnelWanted = false;
    this.clock.endAgent();
    this.disk.forgetQuestions();
    this.network.forgetAll();
    for (const process of this.#processes) process.removeAllListeners(); // before any of them ends
    for (const end of [...this.#feeds]) end();
    for (const process of this.#processes) {
      if (process instanceof Feeder || process instanceof Composite) process.end(null, 'SIGPIPE');
      if (endsFfmpeg === 'SIGKILL') process.kill('SIGKILL');
      if (endsFfmpeg === 'power cut') process.end(255);
    }
    for (const leave of [...this.#viewers]) leave();
  }

  sleep(ms: number): void {
    if (this.agent === null || this.#isAsleep) return;
    const { agent } = this;
    this.#isAsleep = true;
    this.beginObstacle('asleep');
    agent.desktop.emitPower('suspend');
    for (const leave of [...this.#viewers]) leave();
    const frozen = this.#running();
    for (const process of frozen) process.freeze();
    this.network.cutAll();
    this.clock.sleep();
    this.clock.after(ms, () => {
      this.#isAsleep = false;
      this.#asleepMs += ms;
      this.clock.wake(ms);
      agent.desktop.emitPower('resume');
      this.endObstacle('asleep');
      this.clock.after(500, () => {
        for (const process of frozen) process.end(0);
      });
      this.#connectTunnel();
    });
  }

  get isAsleep(): boolean {
    return this.#isAsleep;
  }

  /** True when the backend can send the agent a command. */
  get isReachable(): boolean {
    return (
      this.agent !== null && !this.#isAsleep && this.backend.health === 'up' && !this.isGoingOn('signOut')
    );
  }

  pullDrive(): void {
    this.disk.isDriveThere = false;
    for (const process of this.#writing()) process.end(1);
  }

  /** Returns a function that deletes what fills the drive. */
  fillDrive(): () => void {
    for (const process of this.#writing()) process.end(1);
    return this.disk.takeSpace(0);
  }

  silenceDrive(): void {
    this.disk.fallSilent();
    this.#silences += 1;
    const silence = this.#silences;
    this.clock.after(FFMPEG_PATIENCE_MS, () => {
      if (!this.disk.isSilent || silence !== this.#silences) return; // it has answered in between
      for (const process of this.#writing()) if (isOnDrive(process.path)) process.freeze();
    });
  }

  /** A computer that sleeps notices nothing of it before it wakes. */
  wakeDrive(): void {
    if (this.#isAsleep) this.clock.after(SECOND_MS, () => this.wakeDrive());
    else {
      this.disk.wake();
      for (const process of this.#processes) if (process.isFrozen) process.end(0);
    }
  }

  crashFfmpeg(): void {
    this.#running()[0]?.end(null, 'SIGSEGV');
  }

  /** An encoder reads a channel from the agent. Returns null when nobody answers. */
  readFeed(url: string, onPart: () => void, onEnd: (status: number) => void): Reply | null {
    const { agent } = this;
    if (agent === null || this.#isAsleep) return null;
    const path = url.replace(/^https?:\/\/[^/]+/, '');
    const cut = () => {
      if (this.#feeds.delete(cut)) onEnd(200);
    };
    const reply = sendRequest(agent, { path: 'lan', number: 0 }, path, (status) => {
      if (this.#feeds.delete(cut)) onEnd(status);
    });
    reply.onPart = onPart;
    reply.once('close', () => this.clock.after(10, cut));
    this.#feeds.add(cut);
    return reply;
  }

  /** The programs that write to the drive for recordings. */
  #writing(): Program[] {
    return this.#running().filter((one) => !(one instanceof Feeder || one instanceof Composite));
  }

  #running(): Program[] {
    return this.#processes.filter(({ isOver, isFrozen }) => !isOver && !isFrozen);
  }

  get encoders(): Encoder[] {
    return this.#processes.filter((one) => one instanceof Encoder && !one.isOver) as Encoder[];
  }

  get captures(): Capture[] {
    return this.#processes.filter((one) => one instanceof Capture && !one.isOver) as Capture[];
  }

  setBackend(health: Health): void {
    this.backend.health = health;
    if (health === 'up') this.#connectTunnel();
  }

  #connectTunnel(afterMs = 2000 + 15_000 * this.#random()): void {
    this.clock.after(afterMs, () => {
      if (this.#isTunnelWanted && this.isReachable)
        this.agent?.receive({ type: 'hello_ack', remoteLimitsEnabled: this.isAwayLimited });
    });
  }

  limitAway(): void {
    this.isAwayLimited = true;
    this.#connectTunnel(0);
  }

  /** The trouble lasts until the usual account has signed in again. */
  signOut(): void {
    if (!this.isGoingOn('signOut')) this.beginObstacle('signOut');
    this.backend.signedInAs = null;
    void this.agent?.signOutNow();
    // The agent forgets the account's schedule.
    for (const programme of this.backend.programmes)
      Object.assign(programme, { heardMs: null, sentMs: null, told: null });
  }

  signIn(account = 'user'): void {
    this.#account = account;
    this.#signIn();
  }

  #signIn(): void {
    if (this.agent === null || this.#isAsleep) this.clock.after(RETUNE_MS, () => this.#signIn());
    else {
      this.backend.signedInAs = this.#account;
      if (this.#account === 'user') this.endObstacle('signOut');
      void this.agent.storeSession({
        accessToken: tokenOf(this.#account),
        refreshToken: 'refresh',
        agentCredential: null,
      });
    }
  }

  /** The household stops or cancels a programme in the dashboard, which tells the agent if it can. */
  cancel(programme: Programme, isStop: boolean): void {
    const running = this.backend.rows.filter(
      (row) => row.programme === programme && row.status === 'recording',
    );
    if (!isStop) programme.cancelledMs ??= this.clock.now;
    if (running.length === 0 || !this.isReachable) return;
    programme.unwantedMs ??= this.clock.now;
    for (const { id } of running) this.agent?.receive({ type: 'recording:stop', recording_id: id });
  }

  /** Somebody at home stops the recording, which works without the backend. */
  stopAtHome(programme: Programme): void {
    const running = this.agent?.getActiveRecordings().find(({ scheduleId }) => scheduleId === programme.id);
    if (running === undefined || this.#isAsleep) return;
    programme.unwantedMs ??= this.clock.now;
    void this.agent?.stopRecording(running.recordingId);
  }

  recordNow(programme: Programme): void {
    if (!this.isReachable) return;
    programme.sentMs = this.clock.now;
    programme.heardMs ??= this.clock.now;
    programme.told = timesOf(programme);
    this.agent?.receive({ type: 'recording:start', schedule: scheduleOf(programme) });
  }

  /** Stops what each viewer watches. */
  readonly #viewers = new Set<() => void>();

  /** Returns true when a tuner is free, or in use by somebody who gives way to a recording. */
  hasTunerForRecording(): boolean {
    return this.box.free() + this.#viewers.size + this.network.downloads > 0;
  }

  /** Somebody watches until then. A player that loses its picture asks for it again. */
  watch(channel: string, untilMs: number): void {
    const again = () => this.clock.after(RETUNE_MS, () => this.watch(channel, untilMs));
    const { agent, clock } = this;
    if (clock.now >= untilMs) return;
    if (agent === null || this.#isAsleep) return void again();
    if (agent.tunersInUse({ purpose: 'live', channel }) >= agent.getMaxConcurrentStreams())
      return void again();
    const end = () => {
      if (!this.#viewers.delete(end)) return;
      if (typeof connection === 'object') connection.close();
      if (this.agent !== agent) return; // an agent that has ended does nothing more
      use.leave();
      release({ wasRefused: typeof connection === 'string' });
    };
    const since = clock.now;
    const use = new agent.TunerUse({
      purpose: 'live',
      channel,
      label: `live ${channel}`,
      demand: () => ({ by: 'viewer', since }),
      giveUp: () => {
        this.tell(`VIEWER of ${channel} is interrupted`);
        this.interruptions.push({ atMs: clock.now, freeTuners: this.box.free() });
        end();
        again();
      },
    });
    const connection = this.box.open('/auto/', () => {
      end();
      again();
    });
    const release = use.hold(BOX_IP, typeof connection === 'object' ? connection.index : null);
    this.#viewers.add(end);
    if (typeof connection === 'string') {
      end();
      return void again();
    }
    this.viewerConnections.push(connection);
    clock.after(untilMs - clock.now, end);
  }

  // What the checks need to know

  get signedInAs(): string | null {
    return this.backend.signedInAs;
  }

  /** True while a trouble of this kind lasts. */
  isGoingOn(what: string): boolean {
    return this.obstacles.some((one) => one.what === what && one.toMs === Number.POSITIVE_INFINITY);
  }

  /** Returns true when there was a trouble of one of these kinds in a time. */
  had(fromMs: number, toMs: number, ...kinds: string[]): boolean {
    return this.obstacles.some((one) => kinds.includes(one.what) && one.fromMs <= toMs && one.toMs >= fromMs);
  }

  beginObstacle(what: string, channel?: string): void {
    const { now, errorMs } = this.clock;
    this.obstacles.push({ what, fromMs: now, toMs: Number.POSITIVE_INFINITY, channel, errorMs });
  }

  endObstacle(what: string): void {
    for (const obstacle of this.obstacles)
      if (obstacle.what === what && obstacle.toMs === Number.POSITIVE_INFINITY)
        obstacle.toMs = this.clock.now;
  }

  /** For a trouble whose duration is known. */
  noteObstacle(what: string, lastsMs = 0, channel?: string): void {
    this.obstacles.push({ what, fromMs: this.clock.now, toMs: this.clock.now + lastsMs, channel });
  }
}

/** Returns what stands in for an ffmpeg with these arguments. */
function programFor(args: readonly string[]) {
  if (args.some((one) => one.endsWith('/tile0'))) return Composite;
  if (args.includes('hls')) return Encoder;
  return args.includes('rawvideo') ? Feeder : Capture;
}
