/** The glance: one sentence that says whether tonight is recorded, what needs a person, and the controls. */
import { createPainter, forgetGroups, group, h, mark } from './dom.js';
import { cancelConfirm, forgetConfirm, refreshControls, startControls } from './glanceControls.js';
import { headline, notSignedIn, readSnapshot, snapshot } from './headline.js';
import { alertWhen, clockTime, dayPrefix, plural } from './words.js';

const REFRESH_MS = 5000;
const TICK_MS = 1000;
/** Further ahead the time of day says more than a countdown. */
const COUNTDOWN_MAX_MS = 6 * 3_600_000;
/** A longer list of alerts or missed recordings begins closed. */
const OPEN_LIST_LENGTH = 2;

const byId = (id) => document.getElementById(id);
const agent = window.trevik;
/**
 * The headline has its own painter because it is drawn even before the first snapshot has arrived,
 * while the status has to wait for one.
 */
const paintHeadline = createPainter(byId('headline'));
const paintStatus = createPainter(byId('status'));
/** The ids of the tuner devices that the agent is marking as the user's own. */
const confirming = new Set();
/** The height of the page and the free part of the screen, as the agent was last told. */
let lastFit = '';

// Painted once and never again. Its buttons keep working because each painter holds its own list
// of functions, which later paints elsewhere do not touch.
createPainter(byId('footer'))(() => [
  h('button', { click: agent.openDetails }, 'Show Details'),
  h('button', { click: agent.openDashboard }, 'Open Dashboard'),
]);
// Has to come before the first refresh: drawing the controls calls measure through the host, which
// is null until this call.
startControls({ container: byId('controls'), refresh, measure });
// Each showing starts afresh: no open question, the top of the page, and the two lists open or
// closed by their length again. The groups are forgotten before the refresh so that its paint
// decides anew. The groups of the controls keep their state.
agent.onGlanceShown(() => {
  forgetConfirm();
  forgetGroups('alerts', 'missed');
  document.querySelector('main').scrollTop = 0;
  void refresh();
});
// cancelConfirm both withdraws a question and tells whether there was one, so the first Escape
// answers the question and the next one closes the glance.
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape' && !cancelConfirm()) agent.closeGlance();
});
setInterval(refresh, REFRESH_MS);
// Draws again from the last snapshot without asking the agent.
setInterval(draw, TICK_MS); // only the countdowns and bars can have changed
draw();
void refresh();

/**
 * The controls are not awaited: they paint themselves when their answer comes, so a slow one does
 * not hold back the status. refreshControls catches its own errors.
 */
async function refresh() {
  void refreshControls();
  await readSnapshot(agent.getGlance);
  draw();
}

/**
 * Reads the imported snapshot anew at each call; imports are live bindings, so it need not be
 * passed in. Measuring comes last because either paint can change the height.
 */
function draw() {
  paintHeadline(headline);
  if (snapshot !== null) drawStatus();
  measure();
}

/**
 * Decides what appears and in which order; false entries are dropped by the painter. While signed
 * out, the device card, the missed recordings, the next recording and the health checks are left
 * out, but alerts and running recordings stay.
 */
function drawStatus() {
  paintStatus(() => {
    const alerts = snapshot.alerts?.unread > 0 && alertStrip(snapshot.alerts);
    const running = snapshot.recordingNow.length > 0 && recordingNow(snapshot.recordingNow);
    if (!snapshot.signedIn) return [alerts, signedOutNotice(), running];
    // The alerts then already include the missed recordings, and a strip of their own would say
    // the same twice.
    const isMissedListed = snapshot.alerts?.missedShown;
    return [
      alerts,
      snapshot.deviceConfirm?.anyUnconfirmed && deviceCard(snapshot.deviceConfirm.devices),
      snapshot.missed.count > 0 && !isMissedListed && missedStrip(snapshot.missed),
      running,
      upNext(snapshot),
      system(snapshot.health),
    ];
  });
}

/** Tells the agent how high the window must be to show everything, and again when the screen has changed. */
function measure() {
  const body = document.querySelector('main');
  const borders = 2;
  // scrollHeight counts the content that is scrolled out of view too, so the sum is the height the
  // page wants, not the one it has.
  const height = byId('headline').offsetHeight + body.scrollHeight + byId('footer').offsetHeight + borders;
  const { availLeft, availTop, availWidth, availHeight } = screen;
  // Draws happen every second, and this comparison keeps an unchanged height from being sent each
  // time. The screen's values are part of it, so a move to another screen sends the height again
  // even if it is the same.
  const fit = [height, availLeft, availTop, availWidth, availHeight].join();
  if (fit === lastFit) return;
  lastFit = fit;
  agent.setGlanceHeight(height);
}

/**
 * Builds a box with a list. A long list begins closed, so that it does not push the recordings off the screen: the
 * heading says how many there are.
 */
function strip(id, level, heading, items, ...rest) {
  // The length decides only on the first paint after the group is new or forgotten: two items
  // begin open, three closed. Opening or closing changes the height, hence the measuring on
  // toggle.
  return group(
    id,
    { class: `strip ${level}`, open: items.length <= OPEN_LIST_LENGTH, toggle: measure },
    [mark(level), h('span', { class: 'title grow' }, heading)],
    h('div', { class: 'list' }, items, rest),
  );
}

function alertStrip({ unread, items, ...alerts }) {
  // The list may hold fewer alerts than are unread. With 12 unread and 10 listed, 2 are hidden,
  // and the buttons then say which of them act on the 10 and which on all 12.
  const hidden = unread - items.length;
  const has = (delivery) => items.some((entry) => entry.delivery === delivery);
  // Explains the “not shown” marks of the entries below. If both reasons occur, only the rate
  // limit is explained; if neither does, the value is false and no line appears.
  const notShown = has('rateLimited')
    ? '“Not shown” — too many alerts arrived at once to display them all.'
    : has('unsupported') && '“Not shown” — this system cannot display notifications.';
  // Only the listed alerts are marked as read, so hidden ones stay unread until the user has had a
  // chance to see them.
  const ids = items.map(({ id }) => id);
  return strip(
    'alerts',
    'bad',
    unread === 1 ? '1 alert you may not have seen' : `${unread} alerts you may not have seen`,
    items.map(alertEntry),
    notShown && h('p', { class: 'quiet' }, notShown),
    hidden > 0 &&
      h('p', { class: 'quiet' }, `and ${hidden} more — open Details to read ${hidden === 1 ? 'it' : 'them'}`),
    alerts.missedShown && h('p', { class: 'quiet' }, 'Find another airing for these from the dashboard.'),
    h(
      'div',
      { class: 'buttons' },
      h(
        'button',
        { click: () => change(agent.markAlertsRead(ids)) },
        hidden > 0 ? `Got it (these ${items.length})` : 'Got it',
      ),
      h(
        'button',
        { click: () => change(agent.dismissAlerts()) },
        hidden > 0 ? `Clear all ${unread}` : 'Clear all',
      ),
    ),
  );
}

/**
 * The time of the event is preferred to that of the alert, which is used only when the first is
 * missing. The id keeps the entry the same element when others around it are dismissed.
 */
function alertEntry({ id, title, body, atMs, occurredAtMs, delivery }) {
  const isNotShown = delivery === 'rateLimited' || delivery === 'unsupported';
  const dismiss = { class: 'plain', title: 'Dismiss this alert', 'aria-label': `Dismiss “${title}”` };
  return h(
    'div',
    { class: 'entry', id: `alert-${id}` },
    h(
      'p',
      { class: 'wrap' },
      `${title} · ${alertWhen(occurredAtMs ?? atMs)}${isNotShown ? ' · not shown' : ''}`,
    ),
    h('button', { ...dismiss, click: () => change(agent.dismissAlerts([id])) }, '×'),
    body && h('p', { class: 'quiet wrap' }, body),
  );
}

/**
 * The count may exceed the listed items, and the rest is given as a number. The strip has the
 * problem mark only while alerts.missedUnread is set, and the neutral mark otherwise.
 */
function missedStrip({ count, items }) {
  const rest = count - items.length;
  return strip(
    'missed',
    snapshot.alerts?.missedUnread ? 'bad' : 'unknown',
    count === 1 ? 'A recording was missed' : `${count} recordings were missed`,
    items.map(({ title, atMs }) => h('p', { class: 'quiet wrap' }, `${title} · ${alertWhen(atMs)}`)),
    rest > 0 &&
      h('p', { class: 'quiet' }, `and ${rest} more — open Details to see ${rest === 1 ? 'it' : 'them'}`),
    h('p', { class: 'quiet' }, 'Find another airing from the dashboard.'),
  );
}

function signedOutNotice() {
  const purpose = snapshot.isKeyringLocked ? 'unlock the keyring' : 'connect it to your KORVA account';
  return h(
    'section',
    {},
    h('p', {}, `${notSignedIn(snapshot)} Sign in to ${purpose}.`),
    h('button', { class: 'primary', click: agent.signIn }, 'Sign In'),
  );
}

/**
 * Drawn while at least one device is unconfirmed. Confirmed ones stay in the list with a tick
 * until then, so the user sees what is left to do.
 */
function deviceCard(devices) {
  const isOne = devices.length === 1;
  return h(
    'section',
    { class: 'strip', id: 'devices' },
    h('p', { class: 'title' }, `📡 We found your HDHomeRun${isOne ? '' : ' tuners'}`),
    h('p', { class: 'quiet' }, isOne ? 'Is this your tuner?' : 'Confirm each tuner that belongs to you.'),
    devices.map(({ id, name, tuners, ip, confirmed }) => {
      // A tuner count of 0 and a missing address are both left out; with neither, the string is
      // empty and the paragraph is not drawn.
      const facts = [tuners > 0 && plural(tuners, 'tuner'), ip].filter(Boolean).join('  ·  ');
      return h(
        'div',
        { class: confirmed ? 'row confirmed' : 'row', id: `device-${id}` },
        h(
          'div',
          { class: 'grow' },
          h('p', {}, name),
          facts && h('p', { class: 'quiet' }, facts),
          h('p', { class: 'quiet' }, `ID ${id}`),
        ),
        confirmed
          ? h('p', {}, '✓ Confirmed')
          : h(
              'button',
              {
                class: 'primary',
                'aria-disabled': confirming.has(id),
                click: () => confirmDevice(id),
              },
              'This is mine',
            ),
      );
    }),
  );
}

/**
 * The id disables the button from the first draw until the refresh inside change has finished, so
 * the button does not become usable again before the new state is read. A rejected call is caught
 * in change and still leads to the removal.
 */
async function confirmDevice(id) {
  confirming.add(id);
  draw();
  await change(agent.runGlanceAction('confirm-device', id));
  confirming.delete(id);
  draw();
}

function recordingNow(recordings) {
  const now = Date.now();
  return h(
    'section',
    {},
    h('h2', {}, 'Recording now'),
    recordings.map(({ title, channelNumber, startedAtMs, endsAtMs }) => {
      // At least 1, so that equal start and end times do not divide by zero. The elapsed part is
      // kept between 0 and the total: 15 minutes into an hour gives 25.
      const total = Math.max(1, endsAtMs - startedAtMs);
      const done = Math.min(total, Math.max(0, now - startedAtMs));
      return h(
        'div',
        {},
        titleRow(title, channelNumber),
        h('progress', {
          max: 100,
          value: Math.round((done / total) * 100),
          'aria-label': `How much of ${title} is recorded`,
        }),
        h(
          'div',
          { class: 'row quiet' },
          h('span', {}, `Until ${clockTime(endsAtMs)}`),
          h('span', {}, `${durationWords(Math.max(0, endsAtMs - now))} left`),
        ),
      );
    }),
  );
}

/**
 * An empty plan and an unread plan get different words, so the user is not told that nothing is
 * scheduled before that is known. scheduledCount includes the next recording: 3 means 2 others.
 */
function upNext({ next, scheduledCount, isScheduleKnown }) {
  const heading = h('h2', {}, 'Up next');
  if (!next) {
    const plan = isScheduleKnown ? 'Nothing scheduled' : 'Not known yet';
    return h('section', {}, heading, h('p', { class: 'quiet' }, plan));
  }
  const { title, channelNumber, effStartMs } = next;
  // Can be negative when the start has passed; the countdown then says that it is starting. From
  // six hours on, only the time of day is shown.
  const untilMs = effStartMs - Date.now();
  const countdown = untilMs <= 0 ? 'starting now' : `in ${durationWords(untilMs)}`;
  return h(
    'section',
    {},
    heading,
    titleRow(title, channelNumber),
    h(
      'div',
      { class: 'row quiet' },
      h('span', {}, `${dayPrefix(effStartMs)}at ${clockTime(effStartMs)}`),
      untilMs < COUNTDOWN_MAX_MS && h('span', {}, countdown),
    ),
    scheduledCount > 1 &&
      h('p', { class: 'quiet' }, `${plural(scheduledCount - 1, 'other recording')} queued`),
  );
}

/**
 * Every level except ok counts as a problem, so a check whose result is unknown is listed too.
 * Passed checks are only counted, or summed up in one row when there are no others.
 */
function system(health) {
  const problems = health.filter(({ level }) => level !== 'ok');
  const passed = health.length - problems.length;
  const row = (level, label, detail) =>
    h(
      'div',
      { class: 'row' },
      mark(level),
      h(
        'p',
        { class: 'grow wrap' },
        h('span', { class: detail && 'title' }, label),
        detail && h('span', { class: 'quiet' }, ` ${detail}`),
      ),
    );
  if (problems.length === 0) return h('section', {}, h('h2', {}, 'System'), row('ok', 'All checks passed'));
  return h(
    'section',
    {},
    h('h2', {}, 'System'),
    problems.map(({ level, label, detail }) => row(level, label, detail)),
    passed > 0 && h('p', { class: 'quiet' }, `${plural(passed, 'other check')} passed`),
  );
}

function titleRow(title, channelNumber) {
  return h(
    'div',
    { class: 'row' },
    h('p', { class: 'title cut', title }, title),
    channelNumber && h('span', { class: 'chip' }, channelNumber),
  );
}

/**
 * Takes a promise, so the call is already under way. A failure is logged and the refresh follows
 * in either case, which brings the page back to what the agent reports.
 */
async function change(call) {
  await call.catch((error) => console.error('the change failed', error));
  await refresh();
}

/** Returns "under a minute", "45 mins", "1 hr 5 min" or "2 hrs". */
function durationWords(ms) {
  // Rounded before the units are chosen, so 59.6 minutes becomes one hour and not 60 minutes; 20
  // seconds rounds to 0, and 125 minutes gives “2 hr 5 min”.
  const minutes = Math.round(ms / 60_000);
  if (minutes < 1) return 'under a minute';
  if (minutes < 60) return plural(minutes, 'min');
  const hours = Math.floor(minutes / 60);
  return minutes % 60 === 0 ? plural(hours, 'hr') : `${hours} hr ${minutes % 60} min`;
}
