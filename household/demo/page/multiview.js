/** Shows four channels in one picture. A click on one of them brings its sound. */
import { addAction, ask, byId, stop, tell } from './dom.js';
import { onPlay, play, playAgain, playedChannel, stopLoading } from './player.js';

const TILES = 4;

export async function addMultiview(agent) {
  const video = byId('video');
  const lineup = await ask(`${agent}/channels`);
  const channels = lineup.filter(({ DRM }) => !DRM).map(({ GuideNumber }) => GuideNumber);
  addAction('Four channels at once', start);
  /** True from the click until something else is played. */
  let isWanted = false;
  onPlay(() => {
    if (isWanted) void stop(`${agent}/composite/stop`);
    isWanted = false;
  });

  async function start() {
    isWanted = true;
    tell('Asking for four tuners…');
    // The channel that is being watched needs no tuner of its own any more.
    const live = playedChannel();
    if (live !== null) {
      stopLoading(); // the agent would take the next request for a new viewer
      await stop(`${agent}/stream/${encodeURIComponent(live)}/stop`);
    }
    const query = new URLSearchParams({ layout: '4sym', channels: channels.slice(0, TILES).join(',') });
    if (!isWanted) return;
    const { canvas, slots } = await ask(`${agent}/composite/start?${query}`).catch((error) => {
      if (!isWanted) return {};
      if (live !== null) playAgain();
      throw error;
    });
    if (!isWanted) return;
    isWanted = false; // so that `play` does not stop the four channels
    const player = play('Four channels at once', `${agent}/composite/master.m3u8`);
    isWanted = true;
    player.once(Hls.Events.FRAG_BUFFERED, () => tell('Click a channel in the picture to hear it.'));
    video.controls = false; // a click would pause
    video.onclick = ({ offsetX, offsetY }) => {
      const x = (offsetX / video.clientWidth) * canvas.w;
      const y = (offsetY / video.clientHeight) * canvas.h;
      const tile = slots.findLast((slot) => isInside(slot, x, y));
      player.audioTrack = player.audioTracks.findIndex(({ name }) => name === tile.audioRendition);
      video.muted = false;
      byId('title').textContent = `You hear ${channels[tile.slot]}`;
    };
    player.on(Hls.Events.DESTROYING, () => {
      video.controls = true;
      video.onclick = null;
    });
  }
}

function isInside(slot, x, y) {
  return x >= slot.x && x < slot.x + slot.w && y >= slot.y && y < slot.y + slot.h;
}
