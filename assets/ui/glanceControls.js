/** The glance's controls: the actions of the tray menu, in groups that open on a click. */
import { createPainter, group, h } from './dom.js';

const agent = window.trevik;
let host = null;
let paint = () => {};
/**
 * The last answer of the agent. It is kept when a later read fails, and draws between two reads
 * use it.
 */
let sections = [];
/** The action whose question is showing, or null. */
let pendingConfirm = null;
/** The action that the agent is carrying out, or null. */
let busyAction = null;

/** `host` has the element to draw in, and the functions that refresh the page and measure its height. */
export function startControls(options) {
  host = options;
  paint = createPainter(host.container);
}

export async function refreshControls() {
  try {
    const answer = await agent.getGlanceControls();
    // An answer that is not a list is drawn as no controls at all.
    sections = Array.isArray(answer) ? answer : [];
    draw();
  } catch (error) {
    console.error('the controls could not be read', error);
  }
}

/** A question that was showing when the glance closed is not asked again. */
export function forgetConfirm() {
  // Does not draw: the caller refreshes right afterwards, and that paint removes the question.
  pendingConfirm = null;
}

/** Takes the question back. Returns false when there was none. */
export function cancelConfirm() {
  if (pendingConfirm === null) return false;
  // Remembered because the draw needs pendingConfirm cleared: only then is the action's button
  // back in the page, ready to take the focus.
  const action = pendingConfirm;
  pendingConfirm = null;
  draw();
  document.getElementById(`action-${action}`)?.focus();
  return true;
}

function draw() {
  paint(() => sections.map(drawSection));
  host.measure();
}

/**
 * A section with an open question is forced open, so a repaint cannot hide the question. Otherwise
 * the user's own choice stands.
 */
function drawSection({ id, title, summary, rows }) {
  const isAsking = rows.some((row) => row.confirm && row.action === pendingConfirm);
  return group(
    `group-${id}`,
    { mustBeOpen: isAsking, toggle: host.measure },
    [h('span', {}, title), summary && h('span', { class: 'summary', title: summary }, h('bdi', {}, summary))],
    h('div', { class: 'rows' }, rows.map(drawRow)),
  );
}

function drawRow(row) {
  // Marks only the row whose action is running. Clicks on other rows are turned away in run.
  const isBusy = row.action !== undefined && row.action === busyAction;
  switch (row.kind) {
    case 'text':
      return h('p', { class: `wrap ${{ muted: 'quiet', warn: 'warning' }[row.tone] ?? ''}` }, row.text);
    case 'action':
      return row.confirm && pendingConfirm === row.action ? drawConfirm(row) : drawAction(row, isBusy);
    case 'toggle':
      return h(
        'div',
        {},
        h(
          'label',
          {},
          h('input', {
            type: 'checkbox',
            checked: row.checked,
            'aria-disabled': isBusy,
            // Sends the new state of the box. While the row is busy, the painter cancels the
            // click, so the box does not flip.
            change: ({ target }) => run(row.action, target.checked),
          }),
          h('span', {}, row.label),
        ),
        row.detail && h('p', { class: 'quiet' }, row.detail),
      );
    case 'choice':
      return h(
        'fieldset',
        { 'aria-label': row.label, 'aria-disabled': isBusy },
        row.options.map(({ value, label, checked }) =>
          h(
            'label',
            {},
            h('input', { type: 'radio', name: row.action, checked, change: () => run(row.action, value) }),
            h('span', {}, label),
          ),
        ),
      );
    case 'safety':
      return group(
        'safety',
        { toggle: host.measure },
        h('span', {}, row.title),
        row.groups.map(({ title, points }) => [
          h('p', { class: 'title' }, title),
          h(
            'ul',
            {},
            points.map((point) => h('li', {}, point)),
          ),
        ]),
      );
    case 'folder':
      return drawFolder(row);
    default:
      return null;
  }
}

/**
 * Without a confirm text the action runs at once. Otherwise the click only stores the action and
 * draws, which swaps this button for the question; the painter works synchronously, so Cancel
 * exists when the focus is set.
 */
function drawAction({ action, label, tone, confirm }, isBusy) {
  const click = () => {
    if (!confirm) return run(action);
    pendingConfirm = action;
    draw();
    document.getElementById('cancel')?.focus();
  };
  return h('button', { id: `action-${action}`, class: tone, 'aria-disabled': isBusy, click }, label);
}

/**
 * The fixed ids rely on pendingConfirm holding one action at a time. The danger button calls run
 * directly and so does not ask again.
 */
function drawConfirm({ action, confirm }) {
  return h(
    'div',
    {
      class: 'confirm',
      role: 'alertdialog',
      'aria-labelledby': 'question',
      'aria-describedby': 'consequence',
    },
    h('p', { class: 'title', id: 'question' }, confirm.message),
    h('p', { class: 'quiet', id: 'consequence' }, confirm.detail),
    h(
      'div',
      { class: 'buttons' },
      h('button', { id: 'cancel', click: cancelConfirm }, 'Cancel'),
      h('button', { class: 'danger', click: () => run(action) }, confirm.confirmLabel),
    ),
  );
}

/**
 * All folders share the same two action names; the id sent as the argument tells them apart.
 */
function drawFolder({ id, path, enabled, problem }) {
  return h(
    'div',
    { id: `folder-${id}`, class: 'folder' },
    h('p', { class: enabled ? 'path' : 'path quiet' }, path),
    !enabled && h('p', { class: 'quiet' }, 'Disabled'),
    problem && h('p', { class: 'warning' }, problem),
    h(
      'div',
      { class: 'buttons' },
      h('button', { click: () => run('library-toggle-folder', id) }, enabled ? 'Disable' : 'Enable'),
      h('button', { click: () => run('library-delete-folder', id) }, 'Remove…'),
    ),
  );
}

/** One action at a time: what is clicked meanwhile is not sent later. */
async function run(action, argument) {
  if (busyAction !== null) return;
  busyAction = action;
  // Cleared together with setting busyAction, so one draw closes the question and shows the row as
  // busy.
  pendingConfirm = null;
  draw();
  try {
    // Compared with undefined, not tested for truth, because false is a real argument: it is what
    // an unticked box sends.
    await (argument === undefined ? agent.runGlanceAction(action) : agent.runGlanceAction(action, argument));
  } catch (error) {
    console.error(`${action} failed`, error);
  } finally {
    // Comes before the refresh, and also after a failure, so that the next paint of the controls
    // enables the row again.
    busyAction = null;
    await host.refresh();
  }
}
