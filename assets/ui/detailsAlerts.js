/** The cards about the alerts and the notification settings. */
import { ago, card, dateLabel, item, quiet, row } from './cards.js';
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
      h('button', { click: () => page.change(agent.markAlertsRead(idsOf(unread))) }, 'Mark all as read'),
    h('button', { click: () => page.change(agent.dismissAlerts(idsOf(inbox))) }, 'Clear all'),
  );
  const entryOf = ({ id, title, body, delivery, readAtMs, occurredAtMs, atMs }) => {
    const properties = {
      class: 'plain',
      title: 'Dismiss this alert',
      'aria-label': `Dismiss “${title}”`,
      click: () => page.change(agent.dismissAlerts([id])),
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
  return card(
    'notifications',
    'Notifications',
    {},
    !state.supported &&
      row('This system cannot show notifications. Problems will still appear here.', '', 'warn'),
    !permissionExplained && explainer(test, page),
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

/** Invites a new user to see whether notifications arrive. `test` sends one. */
function explainer(test, page) {
  const skip = async () => {
    agent.dismissNotificationExplainer();
    await page.refresh();
  };
  return h(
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
    const changed = agent.setNotificationCategory(id, target.checked);
    await page.change(changed.finally(() => changing.delete(id)));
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
