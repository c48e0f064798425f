/** Plays one HLS playlist at a time, and shows why one cannot be played. */
import { byId, reasonIn, tell } from './dom.js';

const LOADING = 'Loading…';

let player = null;
/** The number of the live channel that the video shows, or null. */
let channel = null;
/** The arguments of the last call of `play`. */
let last = [];
const listeners = [];

addEventListener('pagehide', () => endPrevious(null)); // closed or reloaded: the tuners become free

export function playedChannel() {
  return channel;
}

/** The listener is called whenever another video starts or the page is left, with the number of its live channel or null. */
export function onPlay(listener) {
  listeners.push(listener);
}

/** Loads no more of the video. What is loaded still plays. */
export function stopLoading() {
  player?.stopLoad();
}

/** Plays the last video again. */
export function playAgain() {
  play(...last);
}

/**
 * Plays a playlist. `live` is the number of the live channel that it shows. The other options are settings of hls.js.
 * Returns the hls.js player.
 */
export function play(title, playlist, { live = null, ...options } = {}) {
  last = [title, playlist, { live, ...options }];
  byId('title').textContent = title;
  tell(LOADING);
  endPrevious(live);
  const started = new Hls({ manifestLoadPolicy: patient(), fragLoadPolicy: patient(), ...options });
  player = started;
  started.once(Hls.Events.FRAG_BUFFERED, () => {
    if (byId('message').textContent === LOADING) tell(''); // other messages are still to be read
  });
  started.on(Hls.Events.ERROR, (_event, { fatal, details, networkDetails }) => {
    if (!fatal) return;
    tell(`${title} does not play: ${reasonIn(networkDetails?.responseText) ?? details}`);
    started.destroy();
  });
  started.loadSource(playlist);
  const video = byId('video');
  started.attachMedia(video);
  video.play().catch(() => {});
  return started;
}

/** Ends the video before another one with the channel `live`, or none, takes its place. */
function endPrevious(live) {
  player?.destroy();
  player = null;
  channel = live;
  for (const listener of listeners) listener(live);
}

/** Long timeouts, because the agent answers only when the channel can be played, which takes some seconds. */
function patient() {
  const retry = { maxNumRetry: 2, retryDelayMs: 1000, maxRetryDelayMs: 4000 };
  return {
    default: { maxTimeToFirstByteMs: 40_000, maxLoadTimeMs: 60_000, timeoutRetry: retry, errorRetry: retry },
  };
}
