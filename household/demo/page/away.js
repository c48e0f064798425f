/** Plays the selected channel as a viewer away from home receives it. */
import { pickedChannel } from './channels.js';
import { ask, button, byId } from './dom.js';
import { play } from './player.js';

export async function addAway() {
  const watch = button('Watch from away', () => {
    const channel = pickedChannel();
    play(
      `${channel} from away`,
      `/demo/away/stream/${encodeURIComponent(channel)}/playlist.m3u8?quality=720p`,
    );
  });
  watch.title = 'Pick a channel first. The recorder tells where it can be reached within its first minute.';
  byId('stage').append(watch);
  const update = async () => {
    const { ready } = await ask('/demo/away');
    watch.disabled = !ready || pickedChannel() === null;
  };
  await update();
  setInterval(update, 1000);
}
