/** The cards with lists: alerts, notifications, the library, recent recordings and the update. */
import { ago, card, dateLabel, durationWords, item, quiet, row } from './cards.js';
import { group, h } from './dom.js';
import { plural } from './words.js';

const TEST_NOTE_MS = 20_000;
const NOT_SHOWN = {
  rateLimited: 'Never shown on screen — too many alerts arrived at once.',
  unsupported: 'Never shown on screen — this system has no notification support.',
};
const agent = window.trevik;
const computer = agent.platform === 'darwin' ? 'Mac' : 'PC';
/** The switches that the agent is changing: by category, whether they will be on. */
const changing = new Map();
/** The result of the last test notification. */
let testNote = null;

export function alertsCard({ notifications }, page) {
  const { inbox } = notifications;
  if (inbox.length === 0) return null;
  const unread = inbox.filter(({ readAtMs }) => !readAtMs);
  const read = inbox.filter(({ readAtMs }) => readAtMs);
  const idsOf = (entries) => entries.map(({ id }) => id);
  const change = async (call) => {
    await call.catch((error) => console.error('the alerts could not be changed', error));
    await page.refresh();
  };
  const title =
    unread.length === 0
      ? 'Recent alerts'
      : unread.length === 1
        ? '1 alert you may not have seen'
        : `${unread.length} alerts you may not have seen`;
  // Only what is on the screen: an alert that arrived a moment ago stays.
  const buttons = h(
    'div',
    { class: 'buttons' },
    unread.length > 0 &&
      h('button', { click: () => change(agent.markAlertsRead(idsOf(unread))) }, 'Mark all as read'),
    h('button', { click: () => change(agent.dismissAlerts(idsOf(inbox))) }, 'Clear all'),
  );
  const entryOf = ({ id, title, body, delivery, readAtMs, occurredAtMs, atMs }) => {
    const properties = {
      class: 'plain',
      title: 'Dismiss this alert',
      'aria-label': `Dismiss “${title}”`,
      click: () => change(agent.dismissAlerts([id])),
    };
    const level = readAtMs ? 'unknown' : 'bad';
    return item(
      `alert-${id}`,
      row(title, dateLabel(occurredAtMs ?? atMs), level, h('button', properties, '×')),
      quiet([body, NOT_SHOWN[delivery]].filter(Boolean).join(' ')),
    );
  };
  return card(
    'alerts',
    title,
    { wide: true, alert: unread.length > 0, trailing: buttons },
    h(
      'div',
      { class: 'alerts' },
      unread.map(entryOf),
      read.length > 0 && quiet('Already read — kept here for a week:'),
      read.map(entryOf),
    ),
    inbox.some(({ category }) => category === 'missed') &&
      h('div', { class: 'buttons' }, h('button', { click: agent.openDashboard }, 'Find Another Airing')),
  );
}

export function notificationsCard({ notifications: state }, page) {
  if (testNote && Date.now() - testNote.atMs > TEST_NOTE_MS) testNote = null;
  const { permissionExplained, lastTestAt, lastSentAt, holding } = state;
  const place = state.platform === 'darwin' ? 'System Settings' : 'Settings → System';
  const test = () => sendTest(state.settingsName || 'this app', page);
  const skip = async () => {
    agent.dismissNotificationExplainer();
    await page.refresh();
  };
  return card(
    'notifications',
    'Notifications',
    {},
    !state.supported &&
      row('This system cannot show notifications. Problems will still appear here.', '', 'warn'),
    !permissionExplained &&
      h(
        'div',
        { class: 'explainer' },
        h('strong', {}, 'KORVA will tell you if a recording fails'),
        quiet(
          `Send a test notification so you can confirm your ${computer} is letting them through. Nothing else asks for permission, and you can turn any of these off below.`,
        ),
        h(
          'div',
          { class: 'buttons' },
          h('button', { class: 'primary', click: test }, 'Send Test Notification'),
          h('button', { click: skip }, 'Not now'),
        ),
      ),
    state.supported &&
      permissionExplained &&
      !lastTestAt &&
      row('Delivery unconfirmed', 'No test notification has been sent yet', 'warn'),
    state.categories.length > 0 && switches(state.categories, page),
    holding.length > 0 && row('Still unresolved', holding.join(', '), 'warn'),
    state.suppressedByRateLimit > 0 &&
      row(
        'Alerts never shown on screen',
        `${plural(state.suppressedByRateLimit, 'alert')} — too many at once; kept here, not discarded`,
      ),
    state.neverSupported > 0 &&
      row(
        `Alerts this ${computer} could not display`,
        `${plural(state.neverSupported, 'alert')} — notifications are unavailable here; kept in this list`,
        'warn',
      ),
    lastSentAt && row('Last notification', ago(lastSentAt)),
    lastTestAt && row('Last test', ago(lastTestAt)),
    permissionExplained &&
      h('div', { class: 'buttons' }, h('button', { click: test }, 'Send Test Notification')),
    testNote && h('p', { class: testNote.bad ? 'wrong' : 'good', role: 'status' }, testNote.text),
    quiet(
      `If a test notification never appears, turn alerts on in ${place} → Notifications → ${state.settingsName}.`,
    ),
  );
}

function switches(categories, page) {
  const off = categories.filter(({ enabled }) => !enabled).length;
  const summary = off === 0 ? `all ${categories.length} on` : `${off} turned off`;
  const switchesOf = (kind, title, hint) => {
    const members = categories.filter((category) => category.kind === kind);
    if (members.length === 0) return null;
    return [h('h3', { class: 'quiet' }, title), hint && quiet(hint), members.map((one) => toggle(one, page))];
  };
  return group(
    'switches',
    {},
    `Choose what you are told about — ${summary}`,
    switchesOf(
      'alert',
      'When something goes wrong',
      'Unticking one stops the banner and keeps no record of it in the alert list above.',
    ),
    switchesOf('info', 'When everything works'),
  );
}

function toggle({ id, label, detail, enabled }, page) {
  const change = async ({ target }) => {
    changing.set(id, target.checked);
    page.draw();
    await agent
      .setNotificationCategory(id, target.checked)
      .catch((error) => console.error(`${id} could not be changed`, error));
    changing.delete(id);
    await page.refresh();
  };
  return h(
    'label',
    { class: 'switch', id: `category-${id}` },
    h('input', {
      type: 'checkbox',
      checked: changing.get(id) ?? enabled,
      'aria-disabled': changing.has(id),
      change,
    }),
    h('span', {}, label, h('span', { class: 'quiet' }, ` ${detail}`)),
  );
}

async function sendTest(settingsName, page) {
  const tell = (text, bad = false) => {
    testNote = { text, bad, atMs: Date.now() };
    page.draw();
  };
  tell('Sending…');
  try {
    const { ok, reason } = await agent.testNotification();
    if (ok)
      tell(
        `Sent. If nothing appeared, alerts are turned off for ${settingsName} in your notification settings.`,
      );
    else tell(`Could not send: ${reason ?? 'unknown reason'}`, true);
  } catch (error) {
    console.error('the test notification failed', error);
    tell('Could not send the test notification.', true);
  }
  await page.refresh();
}

export function libraryCard({ library, recordingNow, next }) {
  const open = h('button', { click: agent.openDashboard }, 'Open library in dashboard');
  const options = { wide: true, trailing: open };
  if (library.totalRecordings === 0) return card('library', 'Library', options, nothingRecorded());
  const summary = [
    plural(library.totalRecordings, 'recording'),
    library.hoursRecorded && `≈ ${library.hoursRecorded} h`,
    `${library.totalText} recordings`,
    library.freeText && `${library.freeText} free`,
  ].filter(Boolean);
  const news =
    recordingNow.length > 0
      ? `Recording now: ${recordingNow[0].title}`
      : next && `Next: “${next.title}” ${dateLabel(next.startMs)}`;
  return card(
    'library',
    'Library',
    options,
    h('div', { class: 'tiles' }, library.folders.map(tile)),
    quiet(summary.join(' · ')),
    news && quiet(news),
  );
}

function tile({ title, count, sizeText, plan }) {
  const recordings = plural(count, 'recording');
  const art = {
    mosaic: () => h('div', { class: 'mosaic' }, plan.posters.map(poster)),
    single: () => h('div', { class: 'single' }, plan.poster && poster(plan.poster)),
    stack: () => plan.poster && poster(plan.poster),
  }[plan.kind]?.();
  return h(
    'div',
    { class: 'tile', title: `${title} — ${recordings}, ${sizeText}` },
    art,
    h('div', { class: 'shade' }),
    h('div', { class: 'caption' }, h('strong', { class: 'cut' }, title), h('span', {}, recordings)),
  );
}

/** A picture that cannot be loaded leaves its place empty. */
function poster(address) {
  const remove = ({ target }) => target.remove();
  return h('img', { src: address, alt: '', loading: 'lazy', decoding: 'async', error: remove });
}

export function recentCard({ recent }) {
  const trailing = h('button', { click: agent.openDashboard }, 'View all in dashboard');
  return card(
    'recent',
    'Recent recordings',
    { wide: true, trailing },
    recent.length === 0 ? nothingRecorded() : recent.map(recentRow),
  );
}

function recentRow(recording) {
  const { title, episodeTitle, channelNumber, atMs, durationSec, sizeText, failed, partial } = recording;
  const facts = [
    channelNumber && `Channel ${channelNumber}`,
    dateLabel(atMs),
    durationSec && durationWords(durationSec * 1000),
    sizeText,
  ].filter(Boolean);
  const reveal = agent.platform === 'darwin' ? 'Reveal in Finder' : 'Show in File Explorer';
  const badge = (failed && 'failed') || (partial && 'partial');
  return h(
    'div',
    { class: 'recording' },
    h('div', { class: 'poster' }, recording.posterUrl && poster(recording.posterUrl)),
    h(
      'div',
      { class: 'grow' },
      h('p', { class: 'cut' }, episodeTitle ? `${title} — ${episodeTitle}` : title),
      quiet(facts.join(' · ')),
    ),
    badge && h('span', { class: failed ? 'chip wrong' : 'chip warning' }, badge),
    !failed && h('button', { click: () => agent.revealRecording(recording.filePath) }, reveal),
  );
}

function nothingRecorded() {
  return quiet('Nothing recorded yet. Schedule something from the dashboard and it will appear here.');
}

export function updateCard({ update, version, updateDownloadable, updateDownload }) {
  if (!update.updateAvailable) return null;
  const { security, latestVersion, notesSummary, busyReason, safeNow } = update;
  const download = (click) =>
    h(
      'div',
      { class: 'buttons' },
      h(
        'button',
        { class: safeNow && 'primary', click },
        safeNow ? 'Download Update' : 'Download Update Anyway',
      ),
    );
  return card(
    'update',
    security ? 'Security update available — Install now' : 'Software update',
    {},
    row('Installed', `v${version}`),
    latestVersion && row('Latest', `v${latestVersion}`),
    h(
      'p',
      { class: 'notes quiet', tabindex: 0 },
      notesSummary ?? 'No release notes were published for this version.',
    ),
    busyReason && quiet(busyReason),
    updateDownloadable ? downloadSection(update, updateDownload, download) : download(agent.openReleasePage),
  );
}

function downloadSection({ latestVersion, safeNow, busyReason }, status, download) {
  const isOwn = status.version === null || status.version === latestVersion;
  switch (isOwn && status.phase) {
    case 'downloading':
      return [
        h('progress', { max: 100, value: status.percent ?? 0, 'aria-label': 'Download' }),
        quiet(status.progressText ? `Downloading — ${status.progressText}` : 'Downloading…'),
      ];
    case 'verifying':
      return [
        h('progress', { max: 100, value: 100, 'aria-label': 'Download' }),
        quiet('Checking the signature…'),
      ];
    case 'ready':
      return [
        quiet(
          safeNow
            ? 'Ready to install — nothing is recording and nobody is watching.'
            : `Ready to install — ${lowerFirst(busyReason ?? 'the recorder is busy')}.`,
        ),
        quiet(
          'Opening it mounts the disk image. Quit KORVA from the menu bar first, then drag it to Applications — the agent does not replace itself.',
        ),
        h(
          'div',
          { class: 'buttons' },
          h('button', { class: safeNow && 'primary', click: agent.openInstaller }, 'Open Installer'),
          h('button', { click: agent.resetUpdateDownload }, 'Discard'),
        ),
      ];
    case 'failed':
      return [
        h('p', { class: 'wrong' }, status.error ?? 'The download failed.'),
        status.findings.filter(({ ok }) => !ok).map(({ name, detail }) => row(name, detail, 'bad')),
        h('div', { class: 'buttons' }, h('button', { click: agent.startUpdateDownload }, 'Try Again')),
      ];
    default:
      return download(agent.startUpdateDownload);
  }
}

function lowerFirst(text) {
  return text.charAt(0).toLowerCase() + text.slice(1).replace(/\.$/, '');
}
