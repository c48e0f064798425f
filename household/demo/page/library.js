/** Lists the household's library, plays the film that is clicked, and can start a scan of the folders. */
import { addList, ask, button } from './dom.js';
import { offerDownload } from './downloads.js';
import { play } from './player.js';

export async function addLibrary(agent) {
  const list = addList('Library', 'Empty until the folders are scanned');
  // The answer is not read here. Newly found titles show up when the polling below asks for the
  // library again.
  list.after(button('Scan the folders', () => fetch('/demo/rescan', { method: 'POST' })));
  const show = async () => {
    const items = await ask('/demo/library');
    list.replaceChildren(
      ...items.map(({ id, title_raw: title, duration_seconds: seconds, subtitles = [] }) => {
        const languages = subtitles.map((subtitle) => subtitle.language_name).join(', ');
        // Two subtitle languages give "Film — 5400 s, English, German subtitles". Without any,
        // `languages` is an empty string, so `&&` adds nothing after the seconds.
        const label = `${title} — ${seconds} s${languages && `, ${languages} subtitles`}`;
        return button(label, () => {
          play(title, `${agent}/library/${id}/stream.m3u8`);
          offerDownload(agent, id, title);
        });
      }),
    );
  };
  await show();
  // Rebuilds the list every two seconds, so the results of a scan appear without a reload.
  setInterval(show, 2000);
}
