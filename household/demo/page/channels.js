/** Lists the channels, plays the one that is clicked, and records a minute of it. */
import { addAction, addList, ask, button, stop, tell } from './dom.js';
import { onPlay, play, playedChannel } from './player.js';

export async function addChannels(agent) {
  const record = addAction('Record a minute', async () => {
    record.disabled = true;
    await fetch(`/demo/record/${encodeURIComponent(playedChannel())}`, { method: 'POST' });
    tell('The recording appears on the left, and can be played when it is complete.');
    record.disabled = false;
  });
  record.className = 'record';
  record.disabled = true;

  const lineup = await ask(`${agent}/channels`);
  const others = await ask('/demo/channels'); // channels that need no tuner, such as those of a TV provider
  const added = others.map((row) => ({ GuideNumber: row.guide_number, GuideName: row.guide_name }));
  const buttons = new Map(
    [...lineup, ...added].map(({ GuideNumber: number, GuideName, DRM }) => [
      number,
      button(`${number} ${GuideName}${DRM ? ' (encrypted)' : ''}`, () => {
        const playlist = `${agent}/stream/${encodeURIComponent(number)}/playlist.m3u8?quality=720p`;
        play(`${number} ${GuideName}`, playlist, { live: number });
      }),
    ]),
  );
  addList('Channels').append(...buttons.values());

  let previous = null;
  onPlay((live) => {
    // Stop the previous channel now, so that its tuner is free. Otherwise it would continue for some time.
    if (previous !== null && previous !== live)
      void stop(`${agent}/stream/${encodeURIComponent(previous)}/stop`);
    previous = live;
    record.disabled = live === null;
    for (const [number, element] of buttons) element.setAttribute('aria-pressed', number === live);
  });
}
