/** The parts that the cards of the details window are built from. */
import { h, mark } from './dom.js';
import { clockTime, daysUntil, plural } from './words.js';

/** `trailing` stands at the right end of the title. */
export function card(id, title, { wide = false, alert = false, trailing = null } = {}, ...children) {
  const kind = ['card', wide && 'wide', alert && 'alert'].filter(Boolean).join(' ');
  return h(
    'section',
    { class: kind, id: `card-${id}`, 'aria-labelledby': `title-${id}` },
    h('div', { class: 'card-head' }, h('h2', { id: `title-${id}` }, title), trailing),
    ...children,
  );
}

/** `level` puts a mark before the label. `trailing` is a button at the end. */
export function row(label, value = '', level = null, trailing = null) {
  return h(
    'div',
    { class: 'row' },
    level && mark(level),
    h('span', { class: 'label' }, label),
    value !== '' && h('span', { class: 'value' }, value),
    trailing,
  );
}

/** A row with what belongs to it below. */
export function item(id, ...lines) {
  return h('div', { class: 'item', id }, lines);
}

export const quiet = (text) => h('p', { class: 'quiet wrap' }, text);

/** The level of a health row, so that the cards and the glance never disagree; null when there is none. */
export function healthLevel({ health }, label) {
  return health.find((item) => item.label === label)?.level ?? null;
}

export function ago(ms) {
  return ms ? `${durationWords(Date.now() - ms)} ago` : 'never';
}

/** Returns "under a minute", "45 mins", "1 hr 5 min", "2 hrs" or "2 days". */
export function durationWords(ms) {
  const minutes = Math.round(ms / 60_000);
  if (minutes < 1) return 'under a minute';
  if (minutes < 60) return plural(minutes, 'min');
  const hours = Math.floor(minutes / 60);
  if (hours >= 48) return plural(Math.floor(hours / 24), 'day');
  return minutes % 60 === 0 ? plural(hours, 'hr') : `${hours} hr ${minutes % 60} min`;
}

/** Returns "Today 7:30 PM", "Yesterday 7:30 PM" or "Mar 5 7:30 PM". */
export function dateLabel(ms) {
  const days = daysUntil(ms);
  if (days === 0) return `Today ${clockTime(ms)}`;
  if (days === -1) return `Yesterday ${clockTime(ms)}`;
  return `${new Date(ms).toLocaleDateString([], { month: 'short', day: 'numeric' })} ${clockTime(ms)}`;
}
