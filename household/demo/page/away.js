/** Plays the selected channel as a viewer away from home receives it. */
import { addAction, ask } from './dom.js';
import { play, playedChannel } from './player.js';

/**
 * Adds a button that plays the current channel through the simulated dashboard, and asks every
 * second whether the agent can be reached that way.
 */
export async function addAway() {
  const watch = addAction('Watch from away', () => {
    const live = playedChannel();
    play(`${live} from away`, `/demo/away/stream/${encodeURIComponent(live)}/playlist.m3u8?quality=720p`, {
      live,
    });
  });
  watch.title = 'Pick a channel first. The recorder tells where it can be reached within its first minute.';
  const update = async () => {
    const { ready } = await ask('/demo/away');
    watch.disabled = !ready || playedChannel() === null;
  };
  // Sets the button's state once before the page continues, without waiting for the first
  // interval.
  await update();
  setInterval(update, 1000);
}
