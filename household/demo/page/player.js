/** Plays one HLS playlist at a time, and shows why one cannot be played. */
import { byId, tell } from './dom.js';

let player = null;

/** Plays a playlist. `options` are settings of hls.js. Returns the hls.js player. */
export function play(title, playlist, options = {}) {
  byId('title').textContent = title;
  tell('Tuning…');
  player?.destroy();
  player = new Hls({ manifestLoadPolicy: patient(), fragLoadPolicy: patient(), ...options });
  player.on(Hls.Events.BUFFER_APPENDED, () => tell(''));
  player.on(Hls.Events.ERROR, (_event, { fatal, details, response }) => {
    if (fatal) tell(`It does not play: ${response?.code ?? ''} ${details}`);
  });
  player.loadSource(playlist);
  const video = byId('video');
  player.attachMedia(video);
  video.play().catch(() => {});
  return player;
}

/** Plays a recording or film. Without `startPosition`, hls.js starts near the end of one that is still being converted. */
export function playFromStart(title, playlist) {
  return play(title, playlist, { startPosition: 0 });
}

/** Long timeouts, because the agent answers only when the channel can be played, which takes some seconds. */
function patient() {
  const retry = { maxNumRetry: 2, retryDelayMs: 1000, maxRetryDelayMs: 4000 };
  return {
    default: { maxTimeToFirstByteMs: 40_000, maxLoadTimeMs: 60_000, timeoutRetry: retry, errorRetry: retry },
  };
}
