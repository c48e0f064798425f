/**
 * Judges an evening by what the household would sign, and not by what has gone wrong: it looks every few seconds whether each
 * programme could be recorded at this moment, and whether it is.
 */
import type { Fault } from '../evening.js';
import { MIN } from '../evening.js';
import type { Programme } from '../home/backend.js';
import type { Media } from '../home/disk.js';
import type { Home } from '../home/home.js';
import { WEB_CHANNELS } from '../home/webChannels.js';

const LOOK_MS = 15_000;
/** Two polls, and the time until ffmpeg receives something. */
const PATIENCE_MS = 100_000;
const LEAST_LOSS_MS = 90_000;
const PREFLIGHT_BYTES = 5.4e9;

/** What must have happened when the household is told one of these reasons. */
const REASONS: [RegExp, string[]][] = [
  [/channel stopped broadcasting|no picture/, ['noSignal', 'refuse', 'webOff', 'restartStream']],
  [/couldn’t reach your HDHomeRun/, ['boxOff', 'mute']],
  [/ran out of space|was out of space/, ['fillDrive', 'lowSpace']],
  [/drive wasn’t connected/, ['pullDrive', 'silentDrive']],
  [/was asleep/, ['asleep']],
  [/wasn’t running|was closed/, ['agent off']],
  [/was signed out/, ['signOut', 'backend']],
];

interface Watch {
  idleSinceMs: number | null;
  wastedSinceMs: number | null;
  twiceSinceMs: number | null;
  /** The latest end and the earliest start that the agent has heard. */
  lastEndMs: number;
  firstStartMs: number;
  hasChanged: boolean;
  wasUnwanted: boolean;
  key: string;
}

export class Judge {
  readonly #home: Home;
  readonly #faults: Fault[] = [];
  readonly #watches = new Map<Programme, Watch>();

  constructor(home: Home) {
    this.#home = home;
    const look = () => {
      this.#look();
      home.clock.after(LOOK_MS, look);
    };
    home.clock.after(LOOK_MS, look);
  }

  #say(what: string, programme: Programme | null, detail = ''): void {
    const at = new Date(this.#home.clock.now).toISOString().slice(11, 19);
    const line = `${programme?.title ?? ''} ${detail} (${at})`;
    if (this.#faults.some((one) => one.what === what && one.detail.startsWith(programme?.title ?? '')))
      return;
    this.#home.tell(`!!! ${what}: ${line}`);
    this.#faults.push({ what, detail: line });
  }

  #media(programme: Programme): Media[] {
    return this.#home.disk
      .recordings()
      .filter(([path]) => path.includes(programme.title))
      .map(([, media]) => media);
  }

  #account: string | null = 'user';
  #signedInMs = 0;

  #look(): void {
    if (this.#account !== this.#home.signedInAs) this.#signedInMs = this.#home.clock.now;
    this.#account = this.#home.signedInAs;
    const { backend, clock } = this.#home;
    const { now } = clock;
    for (const programme of backend.programmes) {
      const { startMs, endMs, paddingMs, isCancelled, unwantedMs, sentMs, heardMs } = programme;
      const key = `${startMs},${endMs},${paddingMs}`;
      let watch = this.#watches.get(programme);
      if (watch === undefined) {
        watch = {
          ...{ idleSinceMs: null, wastedSinceMs: null, twiceSinceMs: null },
          ...{
            lastEndMs: endMs + paddingMs,
            firstStartMs: startMs - paddingMs,
            hasChanged: false,
            wasUnwanted: false,
            key,
          },
        };
        this.#watches.set(programme, watch);
      }
      if (watch.key !== key) watch.hasChanged = true;
      watch.key = key;
      if (isCancelled || unwantedMs !== null) watch.wasUnwanted = true;
      watch.lastEndMs = Math.max(watch.lastEndMs, endMs + paddingMs);
      watch.firstStartMs = Math.min(watch.firstStartMs, startMs - paddingMs);
      const running = this.#media(programme).filter(({ toMs }) => toMs === null);
      const isByOther = backend.rows.some(
        (row) => row.programme === programme && row.by === 'another' && row.endedMs === undefined,
      );
      const isOn = startMs - paddingMs <= now && now < endMs + paddingMs;
      const isInCore = startMs <= now && now < endMs;
      const isHardlyLeft =
        endMs - now < 30_000 && (endMs + paddingMs - now < 10 * MIN || this.#media(programme).length === 0);
      const isWanted = !isCancelled && unwantedMs === null && !watch.wasUnwanted;
      const isKnown = heardMs !== null && sentMs !== null;
      const isIdle =
        isOn &&
        !isHardlyLeft &&
        isWanted &&
        isKnown &&
        running.length === 0 &&
        !isByOther &&
        this.#isPossible(programme);
      watch.idleSinceMs = isIdle ? (watch.idleSinceMs ?? now) : null;
      if (watch.idleSinceMs !== null && now - watch.idleSinceMs >= PATIENCE_MS) {
        const wasByOther = backend.rows.some((row) => row.programme === programme && row.by === 'another');
        const what = isInCore ? 'not recorded although possible' : 'padding not recorded although possible';
        this.#say(wasByOther ? `${what}, after another agent` : what, programme);
      }
      const isPast = now > watch.lastEndMs || now < watch.firstStartMs;
      const isRefused = unwantedMs !== null && now > unwantedMs;
      const isWasted =
        running.length > 0 && (isPast || isRefused) && this.#home.agent !== null && clock.errorMs === 0;
      watch.wastedSinceMs = isWasted ? (watch.wastedSinceMs ?? now) : null;
      if (watch.wastedSinceMs !== null && now - watch.wastedSinceMs >= PATIENCE_MS)
        this.#say(isPast ? 'recorded outside its time' : 'recorded although nobody wants it', programme);
      const isOfOther =
        running.some(({ fromMs }) => fromMs > this.#signedInMs) &&
        programme.account !== this.#home.signedInAs;
      if (isOfOther && this.#home.signedInAs !== null)
        this.#say('begun for an account that is not signed in', programme);
      const isTwice = running.length + Number(isByOther) > 1;
      watch.twiceSinceMs = isTwice ? (watch.twiceSinceMs ?? now) : null;
      if (watch.twiceSinceMs !== null && now - watch.twiceSinceMs >= PATIENCE_MS)
        this.#say('recorded twice at the same time', programme);
    }
  }

  /** Returns true when nothing stands in the way of recording the programme now. */
  #isPossible({ channel, account }: Programme): boolean {
    const home = this.#home;
    const { disk, box, web, clock, backend } = home;
    const isAgentWell =
      home.agent !== null && !home.isGoingOn('agent off') && !home.isAsleep && clock.errorMs === 0;
    const isDiskWell = disk.isDriveThere && !disk.isSilent && disk.freeBytes() > PREFLIGHT_BYTES;
    if (!isAgentWell || !isDiskWell || account !== home.signedInAs) return false;
    if (WEB_CHANNELS.includes(channel)) return !web.down.has(channel);
    const isBoxWell = box.isOn && !box.refused.has(channel) && !box.silent.has(channel) && !box.isMute;
    return isBoxWell && box.free() > 0 && backend.toldRecorder === 'this' && backend.recorder === 'this';
  }

  findFaults(): Fault[] {
    this.#judgeFiles();
    this.#judgeAlerts();
    this.#judgeViewers();
    return this.#faults;
  }

  #judgeFiles(): void {
    const { backend, disk, clock } = this.#home;
    for (const [path, media] of disk.recordings()) {
      if (disk.sizeOf(media) < 1_048_576) continue;
      const title = /Show [A-H]/.exec(path)?.[0] ?? '';
      const programme = backend.programmes.find((one) => one.title === title) ?? null;
      const rows = backend.rows.filter(
        ({ report, status }) => report.file_path === path && /completed|partial/.test(status),
      );
      if (media.toMs === null) this.#say('still recorded at the end', programme);
      else if (rows.length === 0 && programme?.account === 'user')
        this.#say('file without a report', programme, path);
      if (rows.length > 1) this.#say('file with two reports', programme);
    }
    for (const row of backend.rows) {
      const { programme, status, report, by } = row;
      const watch = this.#watches.get(programme);
      if (by === 'another' || watch === undefined) continue;
      if (status === 'recording') this.#say('the backend lists it as running for ever', programme);
      const media = disk.recordings().find(([path]) => path === report.file_path)?.[1];
      if (media === undefined || status === 'failed') {
        if (status !== 'failed' && status !== 'recording') this.#say('report without a file', programme);
        continue;
      }
      const toMs = media.toMs ?? clock.now;
      const lengthMs = toMs - media.fromMs;
      const saidMs = 1000 * Number(report.duration_sec);
      if (saidMs !== 0 && Math.abs(saidMs - lengthMs) > 45_000)
        this.#say(
          'its report has a wrong duration',
          programme,
          `${saidMs / 1000} instead of ${lengthMs / 1000} s`,
        );
      if (watch.hasChanged || watch.wasUnwanted) continue;
      // The rest of a programme is complete by itself; its first part says that something is missing.
      const isOther = backend.rows.some(
        (one) => one !== row && one.programme === programme && /partial|completed/.test(one.status),
      );
      const dueMs = Math.max(programme.startMs, programme.askedMs, programme.heardMs ?? 0);
      const missingMs = Math.max(0, media.fromMs - dueMs) + Math.max(0, programme.endMs - toMs);
      if (status === 'completed' && missingMs > LEAST_LOSS_MS && !isOther)
        this.#say('reported as complete, but a part is missing', programme, `${missingMs / 1000} s`);
      const isForced = /^Agent quit|^Recording aborted|^FFmpeg exited/.test(String(report.partial_reason)); // always partial, says Part 5.102
      if (status === 'partial' && missingMs < 20_000 && !isForced)
        this.#say('reported as partial, but it is complete', programme, String(report.partial_reason));
    }
    const failed = groupBy(
      backend.rows.filter(({ status }) => status === 'failed'),
      ({ programme }) => programme,
    );
    for (const [programme, rows] of failed)
      if (rows.length > 6) this.#say('many failed rows', programme, `${rows.length}`);
  }

  /** Returns the parts of the programme that are in a file of any agent. */
  #savedMs(programme: Programme, fromMs: number): number {
    const { backend, disk, clock } = this.#home;
    const own = disk
      .recordings()
      .filter(([path, media]) => path.includes(programme.title) && disk.sizeOf(media) >= 1_048_576)
      .map(([, media]) => [media.fromMs, media.toMs ?? clock.now] as const);
    const others = backend.rows
      .filter((row) => row.by === 'another' && row.programme === programme)
      .map((row) => [row.startedMs, row.endedMs ?? clock.now] as const);
    // What this agent tells is about its own files.
    let [savedMs, atMs] = [0, fromMs];
    for (const [beginMs, endMs] of [...own, ...others].sort((a, b) => a[0] - b[0])) {
      const untilMs = Math.min(endMs, programme.endMs);
      savedMs += Math.max(0, untilMs - Math.max(beginMs, atMs));
      atMs = Math.max(atMs, untilMs);
    }
    return savedMs;
  }

  #judgeAlerts(): void {
    const { agent, backend, banners } = this.#home;
    const inbox = agent?.getInbox() ?? [];
    for (const programme of backend.programmes) {
      const { title, startMs, endMs, askedMs, account } = programme;
      const watch = this.#watches.get(programme);
      if (watch === undefined || account !== this.#home.signedInAs) continue;
      const alerts = inbox.filter((one) => one.title.includes(`“${title}”`));
      const text = alerts.map((one) => `${one.title}: ${one.body}`).join(' | ');
      const fromMs = Math.max(startMs, askedMs);
      const savedMs = this.#savedMs(programme, fromMs);
      const lossMs = endMs - fromMs - savedMs;
      if (watch.wasUnwanted) continue;
      if (/doesn’t know why/.test(text) && !watch.hasChanged && (programme.heardMs ?? Infinity) < startMs)
        this.#say('missed for an unknown reason', programme, text);
      for (const [pattern, causes] of REASONS) {
        const isTrue = this.#home.obstacles.some(
          ({ what, fromMs, toMs }) =>
            causes.includes(what) &&
            fromMs < endMs + programme.paddingMs &&
            toMs > startMs - programme.paddingMs - 10 * MIN,
        );
        if (pattern.test(text) && !isTrue) this.#say('told a false reason', programme, text);
      }
      if (alerts.length > 1) this.#say('two alerts', programme, text);
      const isMissed = alerts.some(
        (one) => one.title.startsWith('KORVA missed') || one.title.startsWith('Recording failed'),
      );
      const isConflict = alerts.some((one) => one.title.startsWith('Couldn’t record'));
      if (savedMs > MIN && isMissed)
        this.#say('told that nothing was saved, but it was', programme, `${text} saved ${savedMs / 1000} s`);
      if (savedMs > MIN && isConflict)
        this.#say(
          'told that it could not be recorded, but it was',
          programme,
          `${text} saved ${savedMs / 1000} s`,
        );
      if (
        endMs > fromMs &&
        lossMs > LEAST_LOSS_MS &&
        alerts.length === 0 &&
        programme.heardMs !== null &&
        programme.heardMs < endMs - 2 * MIN &&
        programme.sentMs !== null
      )
        this.#say(
          `nobody heard of a loss${this.#lossKind(programme)}`,
          programme,
          `${lossMs / 1000} s of ${(endMs - fromMs) / 1000} s`,
        );
      for (const { title: head, body } of alerts) {
        const said = /^Saved (.*?)(?: of (.*?))?\. /.exec(body);
        if (!head.startsWith('Recording cut short') || said === null) continue;
        const [saved, of] = [minutesIn(said[1]), said[2] === undefined ? null : minutesIn(said[2])];
        const isInOne = this.#media(programme).some(
          (one) => one.fromMs < fromMs + MIN && (one.toMs ?? 0) > endMs - MIN,
        );
        if (isInOne)
          this.#say(
            'told of a cut, but one file has the whole programme',
            programme,
            `${body} loss ${lossMs / 1000} s`,
          );
        const lengths = this.#media(programme).map((one) => ((one.toMs ?? 0) - one.fromMs) / MIN);
        if (!isInOne && lossMs < 45_000)
          this.#say(
            'told of a cut, but all is saved in several files',
            programme,
            `${body} loss ${lossMs / 1000} s`,
          );
        const own = this.#media(programme).reduce(
          (sum, one) => sum + Math.max(0, Math.min(one.toMs ?? 0, endMs) - Math.max(one.fromMs, fromMs)),
          0,
        );
        const truths = [savedMs / MIN, own / MIN, ...lengths];
        if (!watch.hasChanged && truths.every((truth) => Math.abs(truth - (saved ?? 0)) > 1.6))
          this.#say(
            'told a wrong length',
            programme,
            `${body} in truth ${truths.map((one) => one.toFixed(1)).join()}`,
          );
        if (of === null && !isInOne) this.#say('told of a cut without a loss', programme, body);
      }
    }
    for (const { title, latchKey, readAtMs } of inbox)
      if (latchKey !== undefined && readAtMs === null)
        this.#say('a condition that is over is still told', null, title);
    const counts = groupBy(banners, ({ title }) => title);
    for (const [title, same] of counts)
      if (same.length > 3 && !/connection|online/.test(title))
        this.#say('a banner is shown again and again', null, `${same.length}× ${title}`);
  }

  #lossKind(programme: Programme): string {
    const { backend, obstacles } = this.#home;
    const isLeft = obstacles.some(
      ({ what, fromMs, toMs }) =>
        what === 'anotherRecorder' && fromMs < programme.endMs && toMs > programme.startMs,
    );
    if (isLeft && backend.rows.every((row) => row.programme !== programme)) return ', left to another agent';
    if (backend.rows.some((row) => row.programme === programme && row.by === 'another'))
      return ', after another agent';
    return (programme.heardMs ?? 0) > programme.startMs + MIN ? ', asked for while the agent was away' : '';
  }

  /** The latest end that a recording may have. */
  get lastEndMs(): number {
    return Math.max(0, ...[...this.#watches.values()].map(({ lastEndMs }) => lastEndMs));
  }

  #judgeViewers(): void {
    const { interruptions, disk } = this.#home;
    for (const { atMs, freeTuners } of interruptions) {
      const isForSomething = disk
        .recordings()
        .some(
          ([, { fromMs, toMs, channel }]) =>
            !WEB_CHANNELS.includes(channel) &&
            fromMs > atMs - 1000 &&
            fromMs < atMs + MIN &&
            (toMs ?? Infinity) - fromMs > MIN - 10_000,
        );
      const at = new Date(atMs).toISOString().slice(11, 19);
      if (freeTuners > 0 && !isForSomething)
        this.#say('a viewer was interrupted beside a free tuner', null, at);
      else if (!isForSomething) this.#say('a viewer was interrupted for nothing', null, at);
    }
  }
}

/** Reads a duration such as "1 hr 31 min" or "45 sec". */
function minutesIn(text: string | undefined): number | null {
  if (text === undefined) return null;
  const part = (unit: string) => Number(new RegExp(`(\\d+) ${unit}`).exec(text)?.[1] ?? 0);
  return part('hr') * 60 + part('min') + part('sec') / 60;
}

function groupBy<T, K>(items: readonly T[], keyOf: (item: T) => K): Map<K, T[]> {
  const groups = new Map<K, T[]>();
  for (const item of items) groups.set(keyOf(item), [...(groups.get(keyOf(item)) ?? []), item]);
  return groups;
}
