/** Shows four channels in one picture. A click on one of them brings its sound. */
import { addAction, ask, byId, tell } from './dom.js';
import { play, playedChannel } from './player.js';

const TILES = 4;

export async function addMultiview(agent) {
  const video = byId('video');
  const lineup = await ask(`${agent}/channels`);
  const channels = lineup.filter(({ DRM }) => !DRM).map(({ GuideNumber }) => GuideNumber);
  addAction('Four channels at once', start);
  /** False while this player is replaced by another one of the same picture. */
  let stopsWithPlayer = true;

  async function start() {
    // The channel that is being watched needs no tuner of its own any more.
    const live = playedChannel();
    if (live !== null) await fetch(`${agent}/stream/${encodeURIComponent(live)}/stop`);
    const query = new URLSearchParams({ layout: '4sym', channels: channels.slice(0, TILES).join(',') });
    const { canvas, slots } = await ask(`${agent}/composite/start?${query}`);
    stopsWithPlayer = false;
    const player = play('Four channels at once', `${agent}/composite/master.m3u8`);
    stopsWithPlayer = true;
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
      if (stopsWithPlayer) void fetch(`${agent}/composite/stop`);
    });
  }
}

function isInside(slot, x, y) {
  return x >= slot.x && x < slot.x + slot.w && y >= slot.y && y < slot.y + slot.h;
}
