/** Tells under the video whether the picked channel shows commercials. */
import { pickedChannel } from './channels.js';
import { byId } from './dom.js';

const STATES = {
  learning: 'The agent is learning the logo of this channel, which takes at least two minutes.',
  show: 'The programme is on.',
  break: 'Commercials are on.',
  unknown: 'Whether commercials are on is not known.',
};

export async function addBreaks(agent) {
  const line = document.createElement('p');
  byId('message').after(line);
  setInterval(async () => {
    const channel = pickedChannel();
    const answer = channel && (await fetch(`${agent}/stream/${encodeURIComponent(channel)}/breaks`));
    line.textContent = answer?.ok ? describe(await answer.json()) : '';
  }, 2000);
}

function describe({ state, breaks }) {
  const past = breaks.filter(({ endAgoSec }) => endAgoSec !== null);
  const minutes = past.map(({ startAgoSec }) => `${Math.round(startAgoSec / 60)} min`);
  return `${STATES[state]}${past.length > 0 ? ` Earlier breaks: ${minutes.join(' and ')} ago.` : ''}`;
}
