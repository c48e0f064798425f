/** The cards about the agent's state. Each function returns its card, or null when there is nothing to show. */
import { ago, card, dateLabel, durationWords, healthLevel, item, quiet, row } from './cards.js';
import { h } from './dom.js';
import { notSignedIn } from './headline.js';
import { clockTime, plural } from './words.js';

const ENCODER_MARK = { accelerated: 'ok', preferred: 'ok', fallback: 'warn' };
const TUNNEL_WORDS = {
  connected: 'On',
  connecting: 'Connecting…',
  stopped: 'Off',
  signedOut: 'Sign in to enable remote viewing',
};
const agent = window.trevik;

export function problemsCard({ health }) {
  const problems = health.filter(({ level }) => level === 'warn' || level === 'bad');
  if (problems.length === 0) return null;
  const title =
    problems.length === 1 ? 'One thing needs attention' : `${problems.length} things need attention`;
  const alert = problems.some(({ level }) => level === 'bad');
  const advice =
    'We do not have advice for this one yet. Press Copy Diagnostics below and send it to support.';
  return card(
    'problems',
    title,
    { wide: true, alert },
    problems.map(({ label, detail, level, action }) =>
      item(
        null,
        row(label, detail, level),
        quiet(action ?? advice),
        label === 'Free space' && h('div', { class: 'buttons' }, changeFolderButton()),
      ),
    ),
  );
}

export function accountCard(snapshot) {
  if (snapshot.signedIn) return null;
  return card(
    'account',
    'Account',
    {},
    quiet(`${notSignedIn(snapshot)} Everything below is still live — it just has nowhere to report to.`),
    h('div', { class: 'buttons' }, h('button', { class: 'primary', click: agent.signIn }, 'Sign In')),
  );
}

export function recordingNowCard({ recordingNow }) {
  if (recordingNow.length === 0) return null;
  return card(
    'recording',
    'Recording now',
    {},
    recordingNow.map(({ title, channelNumber, endsAtMs }) => {
      const left = durationWords(Math.max(0, endsAtMs - Date.now()));
      return h(
        'div',
        {},
        h('p', { class: 'wrap' }, title),
        quiet(`Channel ${channelNumber} · Until ${clockTime(endsAtMs)} · ${left} left`),
      );
    }),
  );
}

/** The alerts name missed recordings, too. The card is shown when they do not name all of them. */
export function missedCard({ missed, notifications }, page) {
  const named = notifications.inbox.filter(({ category }) => category === 'missed');
  if (missed.count <= named.length) return null;
  const isNews = named.some(({ readAtMs }) => !readAtMs);
  const dismiss = {
    class: 'plain',
    title: 'Dismiss — a newly missed recording will bring this back',
    'aria-label': 'Dismiss missed recordings',
    click: () => page.change(agent.acknowledgeMissed()),
  };
  const sentence =
    missed.count === 1
      ? 'One scheduled recording did not run.'
      : `${missed.count} scheduled recordings did not run.`;
  return card(
    'missed',
    'Missed recordings',
    { wide: true, alert: isNews, trailing: h('button', dismiss, '×') },
    row(sentence, '', isNews ? 'bad' : 'unknown'),
    h(
      'div',
      { class: 'entries', tabindex: 0 }, // it contains no control through which the keyboard could scroll it
      missed.items.map(({ title, channelNumber, atMs, reason }) =>
        item(null, row(title, `Channel ${channelNumber} · ${dateLabel(atMs)}`), reason && quiet(reason)),
      ),
    ),
    h('div', { class: 'buttons' }, h('button', { click: agent.openDashboard }, 'Find Another Airing')),
  );
}

export function storageCard({ storage, health }) {
  const space = health.find(({ label }) => label === 'Free space');
  return card(
    'storage',
    'Storage',
    {},
    h('p', { class: 'path' }, storage.dir),
    row('Free space', space?.detail ?? 'unknown', space?.level),
    storage.recordingCount !== null &&
      row('Recordings kept', storage.volumePresent ? plural(storage.recordingCount, 'file') : 'unknown'),
    storage.source === 'env' && row('Set by', 'TREVIK_RECORDINGS_DIR'),
    h(
      'div',
      { class: 'buttons' },
      changeFolderButton(),
      h('button', { click: agent.openRecordingsFolder }, 'Open Folder'),
    ),
  );
}

function changeFolderButton() {
  return h('button', { click: agent.changeRecordingsFolder }, 'Change Folder…');
}

export function connectionCard(snapshot) {
  const { heartbeatLastOkAtMs, tunnel, tunnelRetryInSec, localServerHealthy, lanAddress, takenPort } =
    snapshot.connection;
  const retry = tunnelRetryInSec ? `Retrying in ${tunnelRetryInSec}s` : 'Retrying…';
  return card(
    'connection',
    'Connection',
    {},
    row(
      'KORVA',
      heartbeatLastOkAtMs ? `Last reply ${ago(heartbeatLastOkAtMs)}` : 'No reply yet',
      healthLevel(snapshot, 'KORVA connection'),
    ),
    row('Watching away from home', takenPort ? 'unavailable' : (TUNNEL_WORDS[tunnel] ?? retry)),
    localServerHealthy === false && row(snapshot.computerLabel || 'This PC', 'Not responding', 'bad'),
    row('On your network', lanAddress ?? 'unavailable'),
    takenPort &&
      quiet(
        `Players can’t reach this KORVA, because another program has port ${takenPort}. It may be the KORVA of another user. Recordings are not affected.`,
      ),
  );
}

export function guideCard(snapshot) {
  const { lastSuccessAt, lastChannels, running, nextRunAt, lastSkipReason } = snapshot.epg;
  return card(
    'guide',
    'Guide data',
    {},
    row('Last updated', ago(lastSuccessAt), healthLevel(snapshot, 'Guide data')),
    lastChannels !== null && row('Channels with listings', String(lastChannels)),
    row('Next update', running ? whenNext(nextRunAt) : 'not running'),
    lastSkipReason && row('Last attempt', lastSkipReason),
  );
}

export function systemCard(snapshot) {
  const { encoder, schedulerLastPollAtMs } = snapshot;
  return card(
    'system',
    snapshot.computerLabel || 'This PC',
    {},
    row('Video encoding', encoder.summary, ENCODER_MARK[encoder.verdict] ?? 'unknown'),
    row('Updates', ...updateWords(snapshot)),
    schedulerLastPollAtMs && row('Checked for new recordings', ago(schedulerLastPollAtMs)),
  );
}

function updateWords({ update, updateCheck }) {
  if (updateCheck?.lastError) return ['Could not check for updates', 'warn'];
  if (!updateCheck?.lastCheckAtMs) return ['Not checked yet', 'unknown'];
  if (update.updateAvailable && update.security) return ['Security update available — Install now', 'warn'];
  if (update.updateAvailable) return [`Version ${update.latestVersion} available`];
  return [`Up to date · checked ${ago(updateCheck.lastCheckAtMs)}`, 'ok'];
}

function whenNext(ms) {
  if (!ms) return 'not scheduled';
  return ms <= Date.now() ? 'due now' : `in ${durationWords(ms - Date.now())}`;
}
