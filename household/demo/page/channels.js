/** Lists the channels, plays the one that is clicked, and records a minute of it. */
import { addList, ask, button, byId, tell } from './dom.js';
import { play } from './player.js';

/** The number of the channel that was clicked last, or null. */
let channel = null;

export function pickedChannel() {
  return channel;
}

export async function addChannels(agent) {
  const record = button('Record a minute', async () => {
    record.disabled = true;
    await fetch(`/demo/record/${encodeURIComponent(channel)}`, { method: 'POST' });
    tell('Recording. It appears on the left and can be played when it is done.');
    record.disabled = false;
  });
  record.className = 'record';
  record.disabled = true;
  byId('stage').append(record);

  const lineup = await ask(`${agent}/channels`);
  const others = await ask('/demo/channels'); // channels that need no tuner, such as those of a TV provider
  const added = others.map((row) => ({ GuideNumber: row.guide_number, GuideName: row.guide_name }));
  addList('Channels').replaceChildren(
    ...[...lineup, ...added].map(({ GuideNumber, GuideName, DRM }) =>
      button(`${GuideNumber} ${GuideName}${DRM ? ' (encrypted)' : ''}`, () => {
        // Stop the previous channel now, so that its tuner is free. Otherwise it would continue for some time.
        if (channel !== null && channel !== GuideNumber)
          void fetch(`${agent}/stream/${encodeURIComponent(channel)}/stop`);
        channel = GuideNumber;
        record.disabled = false;
        const playlist = `${agent}/stream/${encodeURIComponent(GuideNumber)}/playlist.m3u8?quality=720p`;
        play(`${GuideNumber} ${GuideName}`, playlist);
      }),
    ),
  );
}
