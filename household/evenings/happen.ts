/** Lets an event of an evening happen in a simulated home. */
import type { Event } from './evening.js';
import { BEGIN_MS, createDice, MIN } from './evening.js';
import type { Programme } from './home/backend.js';
import type { Home } from './home/home.js';

const RESTART_MS = 6000;
/** With so little space, the agent starts no recording, and stops the running ones. */
const FEW_BYTES = 1.5e9;
const HEARTBEAT_MS = MIN;
/** How long the agent may need to notice that ffmpeg no longer follows a stream. */
const STALL_MS = 3 * MIN;
const SHORTEST_SLEEP_MS = 60_000;
/** How many of its operations a network drive holds up for seconds. */
const HELD_UP = 1 / 30;

/** An event that has no sense at this time is left out, such as a trouble that is there already. */
export function happen(home: Home, event: Event): void {
  const { clock, backend, box, disk, web } = home;
  home.tell(`*** ${JSON.stringify(event)}`);
  if (home.isGoingOn(event.does)) return;
  const lasts = (end: () => void, channel?: string) => {
    home.beginObstacle(event.does, channel);
    clock.after('for' in event ? event.for * MIN : 0, () => {
      home.tell(`*** over: ${event.does}`);
      end();
      home.endObstacle(event.does);
    });
  };
  switch (event.does) {
    case 'schedule':
      backend.programmes.push(programmeOf(home, event));
      break;
    case 'recordNow': {
      const programme = programmeOf(home, event);
      backend.programmes.push(programme);
      home.recordNow(programme);
      break;
    }
    case 'cancel':
    case 'stop':
    case 'stopAtHome':
    case 'again':
    case 'move':
    case 'extend':
    case 'pad': {
      const programme = backend.programmes.find(({ title }) => title === event.title);
      if (programme !== undefined) change(home, event, programme);
      break;
    }
    case 'backend':
      home.setBackend(event.health);
      lasts(() => home.setBackend('up'));
      break;
    case 'boxOff':
      box.powerOff();
      lasts(() => {
        box.isOn = true;
      });
      break;
    case 'mute':
      box.isMute = true;
      lasts(() => {
        box.isMute = false;
      });
      break;
    case 'noSignal':
      box.silent.add(event.channel);
      lasts(() => box.silent.delete(event.channel), event.channel);
      break;
    case 'refuse':
      box.refused.add(event.channel);
      lasts(() => box.refused.delete(event.channel), event.channel);
      break;
    case 'neighbour': {
      const connection = box.open('/auto/', () => {});
      if (typeof connection === 'object') lasts(() => connection.close());
      break;
    }
    case 'pullDrive':
      home.pullDrive();
      lasts(() => {
        disk.isDriveThere = true;
      });
      break;
    case 'silentDrive':
      home.silenceDrive();
      lasts(() => home.wakeDrive());
      break;
    case 'sleepyDrive':
      disk.sleep = { afterMs: event.after * MIN, wakingMs: event.for * MIN };
      break;
    case 'farDrive': {
      const { random } = createDice(event.dice);
      disk.isFar = true;
      disk.delayMs = () => (random() < HELD_UP ? 8000 : 10) * random();
      break;
    }
    case 'wrongClock':
      clock.errorMs = event.by * MIN;
      lasts(() => {
        clock.errorMs = 0;
      });
      break;
    case 'signOut':
      if (home.agent === null || home.isAsleep) return;
      home.signOut();
      clock.after(event.for * MIN, () => home.signIn());
      break;
    case 'anotherRecorder':
      home.otherAgent.start();
      home.beginObstacle(event.does);
      clock.after(event.for * MIN, () => {
        home.otherAgent.stop(event.crashes);
        endWhenTold(home);
      });
      break;
    case 'webOff': {
      const sinceMs = clock.now;
      web.down.add(event.channel);
      lasts(() => {
        web.down.delete(event.channel);
        // While the channel was off, the agent could not notice that ffmpeg no longer follows the stream.
        if (home.had(sinceMs, clock.now, 'restartStream'))
          home.noteObstacle('restartStream', STALL_MS, event.channel);
      }, event.channel);
      break;
    }
    case 'restartStream':
      web.restarts.set(event.channel, clock.now);
      home.noteObstacle(event.does, STALL_MS, event.channel);
      break;
    case 'fillDrive':
      lasts(home.fillDrive());
      break;
    case 'lowSpace':
      lasts(disk.takeSpace(FEW_BYTES));
      break;
    case 'kill':
    case 'quit':
    case 'powerCut':
      if (home.agent === null || home.isAsleep) return;
      home.noteObstacle(event.does);
      home.stopAgent(event.does);
      clock.after(event.for * MIN + RESTART_MS, () => home.startAgent());
      break;
    case 'sleep':
      home.sleep(event.for * MIN + SHORTEST_SLEEP_MS);
      break;
    case 'watch':
      home.watch(event.channel, clock.now + event.for * MIN);
      break;
    case 'leaveOut':
      backend.leavesOut = event.what;
      break;
    case 'guest':
      if (home.agent === null || home.isAsleep || home.isGoingOn('signOut')) return;
      home.signOut();
      clock.after(0.3 * MIN, () => {
        home.signIn('guest');
        clock.after(event.for * MIN, () => {
          home.signOut();
          clock.after(0.3 * MIN, () => home.signIn());
        });
      });
      break;
    case 'limitAway':
      home.limitAway();
      break;
    case 'scan':
      if (home.isAsleep) return;
      void home.agent
        ?.startSignalScan()
        .then((answer) => home.tell(`SCAN ${JSON.stringify(answer).slice(0, 200)}`));
      break;
    case 'sample':
      if (home.isAsleep) return;
      void home.agent
        ?.runSampleOnce()
        .then((answer) => home.tell(`SAMPLE ${JSON.stringify(answer).slice(0, 200)}`));
      break;
    case 'crashFfmpeg':
      home.crashFfmpeg();
      home.noteObstacle('crash');
  }
}

/** This agent cannot record before it knows that it may. */
function endWhenTold(home: Home): void {
  if (home.backend.toldRecorder === 'this') home.endObstacle('anotherRecorder');
  else home.clock.after(HEARTBEAT_MS, () => endWhenTold(home));
}

function programmeOf(home: Home, event: Event & { does: 'schedule' | 'recordNow' }): Programme {
  const startMs = BEGIN_MS + event.from * MIN;
  const endMs = BEGIN_MS + event.to * MIN;
  const paddingMs = event.padding * MIN;
  return {
    id: `s${home.backend.programmes.length + 1}`,
    title: event.title,
    channel: event.channel,
    startMs,
    endMs,
    paddingMs,
    earliestMs: startMs - paddingMs,
    latestMs: endMs + paddingMs,
    latestEndMs: endMs,
    firstEndMs: endMs + paddingMs,
    changeDueMs: Number.POSITIVE_INFINITY,
    askedMs: home.clock.now,
    cancelledMs: null,
    account: event.account ?? 'user',
    sentMs: null,
    told: null,
    looksCancelled: false,
    heardMs: null,
    unwantedMs: null,
    refusedMs: null,
  };
}

type Change = Event & { does: 'cancel' | 'stop' | 'stopAtHome' | 'again' | 'move' | 'extend' | 'pad' };

function change(home: Home, event: Change, programme: Programme): void {
  const { now } = home.clock;
  if (event.does === 'stopAtHome') {
    home.stopAtHome(programme);
    home.noteObstacle('cancel', MIN);
    return;
  }
  const { endMs } = programme;
  if (now > endMs) return;
  switch (event.does) {
    case 'cancel':
    case 'stop':
      home.cancel(programme, event.does === 'stop');
      home.noteObstacle('cancel', MIN);
      break;
    case 'again':
      if (programme.cancelledMs !== null || programme.unwantedMs === null || !home.isReachable) return;
      Object.assign(programme, { unwantedMs: null, askedMs: now, sentMs: null, heardMs: null });
      home.recordNow(programme);
      break;
    case 'move':
    case 'extend':
      if (programme.cancelledMs !== null || (event.does === 'move' && now > programme.startMs)) return;
      if (event.does === 'move') programme.startMs += event.by * MIN;
      programme.endMs = Math.max(programme.startMs + MIN, programme.endMs + event.by * MIN);
      noteChange(
        programme,
        event.does === 'move'
          ? Math.min(programme.earliestMs, programme.startMs - programme.paddingMs)
          : endMs,
      );
      break;
    case 'pad':
      programme.paddingMs = event.to * MIN;
      noteChange(programme, endMs);
  }
}

/** The agent can record the programme as if it had never been changed if it hears of the change before `dueMs`. */
function noteChange(programme: Programme, dueMs: number): void {
  const { startMs, endMs, paddingMs } = programme;
  programme.earliestMs = Math.min(programme.earliestMs, startMs - paddingMs);
  programme.latestMs = Math.max(programme.latestMs, endMs + paddingMs);
  programme.changeDueMs = Math.min(programme.changeDueMs, dueMs, endMs);
  programme.latestEndMs = Math.max(programme.latestEndMs, endMs);
  programme.sentMs = null; // the agent does not know it yet
}
