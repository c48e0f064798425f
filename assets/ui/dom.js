/** Draws the pages. A repaint changes in place what has changed: focus, selection and scroll position stay. */
import morphdom from './lib/morphdom.js';

const SVG = 'http://www.w3.org/2000/svg';
const MARKS = {
  ok: ['fine', 'M3 8.5l3.5 3.5L13 4.5'],
  recording: ['recording', 'M8 3a5 5 0 100 10A5 5 0 008 3z'],
  warn: ['needs attention', 'M8 2.5L14.5 13.5h-13zM8 6.5v3.5M8 11.8v.1'],
  bad: ['problem', 'M5.2 1.5h5.6l3.7 3.7v5.6l-3.7 3.7H5.2l-3.7-3.7V5.2zM5.8 5.8l4.4 4.4M10.2 5.8l-4.4 4.4'],
  unknown: ['not known yet', 'M8 3a5 5 0 100 10A5 5 0 008 3z'],
};

/** The functions of the elements that are being built. */
let building = [];

/**
 * Builds an element. A property that holds a function, such as `click`, is called for that event. Children that are
 * null or false are left out. All texts are shown as they are, never as markup.
 */
export function h(tag, properties = {}, ...children) {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(properties)) {
    if (typeof value === 'function')
      element.setAttribute(`data-on-${name}`, String(building.push(value) - 1));
    else if (value !== null && value !== undefined && value !== false)
      element.setAttribute(name, value === true && !name.startsWith('aria-') ? '' : String(value));
  }
  element.append(
    ...children.flat(Infinity).filter((child) => child !== null && child !== undefined && child !== false),
  );
  return element;
}

/** Whether the groups are open, by id. */
const groups = new Map();

/**
 * Builds a group that the user can open and close. `open` matters only for its first paint: a repaint closes nothing
 * that somebody is reading. `mustBeOpen` always matters.
 */
export function group(id, { open = false, mustBeOpen = false, ...properties }, heading, ...content) {
  if (!groups.has(id)) groups.set(id, open);
  const remember = ({ target }) => groups.set(id, !target.closest('details').open);
  return h(
    'details',
    { id, open: mustBeOpen || groups.get(id), ...properties },
    h('summary', { click: remember }, heading),
    ...content,
  );
}

/** The next paint decides again whether these groups are open. */
export function forgetGroups(...ids) {
  for (const id of ids) groups.delete(id);
}

/** Builds the mark of a level. Its shape tells the level as well as its colour. */
export function mark(level) {
  const [name, path] = MARKS[level] ?? MARKS.unknown;
  const svg = document.createElementNS(SVG, 'svg');
  const attributes = {
    class: `mark ${level in MARKS ? level : 'unknown'}`,
    viewBox: '0 0 16 16',
    role: 'img',
    'aria-label': name,
  };
  for (const [key, value] of Object.entries(attributes)) svg.setAttribute(key, value);
  const line = document.createElementNS(SVG, 'path');
  line.setAttribute('d', path);
  svg.append(line);
  return svg;
}

/**
 * Returns the function that repaints the container with what `build` returns. Elements with the same `id` stay the
 * same element. A click always calls the function of the newest paint. A control with `aria-disabled` keeps the focus,
 * unlike one with `disabled`, but cannot be used. The second click of a double click is ignored, because many people
 * double-click everything: it could hit a button that the first click has just shown, such as the one that confirms a sign-out.
 */
export function createPainter(container) {
  let functions = [];
  for (const event of ['click', 'change', 'toggle', 'submit', 'error']) {
    const listen = (happened) => {
      if (event === 'click' && (happened.detail === 2 || happened.target.closest('[aria-disabled]')))
        return happened.preventDefault();
      const element = happened.target.closest?.(`[data-on-${event}]`);
      if (element && container.contains(element))
        functions[Number(element.getAttribute(`data-on-${event}`))]?.(happened);
    };
    container.addEventListener(event, listen, { capture: true }); // `toggle` and `error` do not bubble
  }
  return (build) => {
    building = [];
    const next = container.cloneNode(false);
    next.append(...[build()].flat(Infinity).filter(Boolean));
    functions = building;
    const focused = document.activeElement;
    alignChildren(container, next);
    morphdom(container, next, { childrenOnly: true });
    if (focused !== document.activeElement && container.contains(focused))
      focused.focus({ preventScroll: true });
  };
}

/**
 * Removes the old children with an `id`, and inserts the new ones at their places. `morphdom` alone would move all
 * children after a new one, and a moved element loses the focus and the user's selection.
 */
function alignChildren(container, next) {
  for (const child of [...container.children])
    if (child.id && !next.children.namedItem(child.id)) child.remove();
  let following = null;
  for (const child of [...next.children].reverse()) {
    if (!child.id) continue;
    following =
      container.children.namedItem(child.id) ?? container.insertBefore(child.cloneNode(true), following);
  }
}
