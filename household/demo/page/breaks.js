/** Tells under the video whether the live channel shows commercials. */
import { byId } from './dom.js';
import { onPlay, playedChannel } from './player.js';

/**
 * Asks the agent every two seconds about the channel being played and turns the answer into one
 * line of text. Starting something else clears that line at once. The keys are the states that the
 * agent answers with.
 */
const STATES = {
  learning: 'The agent is learning the logo of this channel, which takes at least two minutes.',
  show: 'The programme is on.',
  break: 'Commercials are on.',
  unknown: 'Whether commercials are on is not known.',
};

export async function addBreaks(agent) {
  const line = document.createElement('p');
  byId('message').after(line);
  onPlay(() => {
    line.textContent = '';
  });
  setInterval(async () => {
    const channel = playedChannel();
    if (channel === null || byId('video').readyState === 0) return; // the agent has no stream of the channel yet
    const answer = await fetch(`${agent}/stream/${encodeURIComponent(channel)}/breaks`);
    const text = answer.ok ? describe(await answer.json()) : '';
    // The viewer may have changed channel during the request, and then the answer is about the old
    // one.
    if (channel === playedChannel()) line.textContent = text;
  }, 2000);
}

function describe({ state, breaks }) {
  // A break without an end is still running. Of the others, a start 400 s ago reads "7 min".
  const past = breaks.filter(({ endAgoSec }) => endAgoSec !== null);
  const minutes = past.map(({ startAgoSec }) => `${Math.round(startAgoSec / 60)} min`);
  return `${STATES[state]}${past.length > 0 ? ` Earlier breaks: ${minutes.join(' and ')} ago.` : ''}`;
}
