/** Lists the recordings and plays the one that is clicked. */
import { addList, ask, button } from './dom.js';
import { play } from './player.js';

export async function addRecordings(agent) {
  const list = addList('Recordings', 'None yet');
  const show = async () => {
    const recordings = await ask('/demo/recordings');
    list.replaceChildren(
      ...recordings.map(({ id, title, status }) => {
        const row = button(`${title} — ${status}`, () => play(title, `${agent}/recording/${id}/stream.m3u8`));
        // A recording that is still running or has failed stays in the list but cannot be clicked.
        row.disabled = status === 'recording' || status === 'failed';
        return row;
      }),
    );
  };
  await show();
  // The rows are made anew every two seconds, so a row becomes clickable soon after its recording
  // ends.
  setInterval(show, 2000);
}
