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
    else if (details === Hls.ErrorDetails.FRAG_PARSING_ERROR)
      tell(
        'This was recorded as it was broadcast, in MPEG-2, which browsers cannot show. A recording of 5.1 plays here.',
      );
  });
  player.loadSource(playlist);
  const video = byId('video');
  player.attachMedia(video);
  video.play().catch(() => {});
  return player;
}

/** Long time limits, because the agent answers only when a channel can be played, which takes some seconds. */
function patient() {
  const retry = { maxNumRetry: 2, retryDelayMs: 1000, maxRetryDelayMs: 4000 };
  return {
    default: { maxTimeToFirstByteMs: 40_000, maxLoadTimeMs: 60_000, timeoutRetry: retry, errorRetry: retry },
  };
}
