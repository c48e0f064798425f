/** The card about the recordings: the library's folders, or the recent recordings. */
import { card, dateLabel, durationWords, quiet } from './cards.js';
import { h } from './dom.js';
import { plural } from './words.js';

const agent = window.trevik;

export function libraryCard({ library, storage, recordingNow, next, signedIn }) {
  const open = h('button', { click: agent.openDashboard }, 'Open library in dashboard');
  const options = { wide: true, trailing: open };
  if (library.totalRecordings === 0) return card('library', 'Library', options, nothingListed(storage));
  const summary = [
    plural(library.totalRecordings, 'recording'),
    library.hoursRecorded && `≈ ${library.hoursRecorded} h`,
    `${library.totalText} recordings`,
    library.freeText && `${library.freeText} free`,
  ].filter(Boolean);
  const news =
    recordingNow.length > 0
      ? `Recording now: ${recordingNow[0].title}`
      : signedIn && next && `Next: “${next.title}” ${dateLabel(next.startMs)}`;
  shadeTiles(library.gradientStops);
  return card(
    'library',
    'Library',
    options,
    h('div', { class: 'tiles' }, library.folders.map(tile)),
    quiet(summary.join(' · ')),
    news && quiet(news),
  );
}

/** Sets the gradient that keeps the captions readable. The pages allow no `style` attributes. */
function shadeTiles(stops) {
  const colours = stops.map(({ at, alpha }) => `rgb(0 0 0 / ${alpha}) ${Math.round(at * 100)}%`);
  document.documentElement.style.setProperty('--shade', `linear-gradient(to bottom, ${colours.join(', ')})`);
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

export function recentCard({ recent, storage }) {
  if (recent === null) return null; // the drive has not answered yet
  const trailing = h('button', { click: agent.openDashboard }, 'View all in dashboard');
  return card(
    'recent',
    'Recent recordings',
    { wide: true, trailing },
    recent.length === 0 ? nothingListed(storage) : recent.map(recentRow),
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

function nothingListed({ volumePresent }) {
  return quiet(
    volumePresent
      ? 'Nothing recorded yet. Schedule something from the dashboard and it will appear here.'
      : 'The recordings are listed here when their drive is connected.',
  );
}
