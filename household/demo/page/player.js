/** The picture: plays one HLS playlist at a time, and says under it why one does not play. */
import { byId, tell } from './dom.js';

let player = null;

/** `options` are hls.js settings. Returns the player, for its events and audio tracks. */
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

/** Plays from the start what may still be converted: hls.js takes a growing playlist for live TV and begins at its end. */
export function playFromStart(title, playlist) {
  return play(title, playlist, { startPosition: 0 });
}

/** Long time limits, because a cold channel answers only when it can be played, which takes some seconds. */
function patient() {
  const retry = { maxNumRetry: 2, retryDelayMs: 1000, maxRetryDelayMs: 4000 };
  return {
    default: { maxTimeToFirstByteMs: 40_000, maxLoadTimeMs: 60_000, timeoutRetry: retry, errorRetry: retry },
  };
}
