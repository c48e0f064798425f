/** Downloads the film that plays: waits until the agent has prepared it, and then saves the file. */
import { ask, button, byId, tell } from './dom.js';

const LABEL = 'Download in 720p';

let current = null;

/** Shows the download button of a library item, in place of the one of the item that played before. */
export function offerDownload(agent, id, title) {
  current?.remove();
  current = button(LABEL, async ({ target }) => {
    target.disabled = true;
    try {
      await save(`${agent}/library/${id}/download-720`, title, (progress) => {
        target.textContent =
          progress === undefined ? 'Waiting…' : `Preparing: ${Math.round(progress * 100)} %`;
      });
    } catch {
      tell(`${title} cannot be downloaded.`);
    }
    target.textContent = LABEL;
    target.disabled = false;
  });
  byId('stage').append(current);
}

async function save(address, title, onProgress) {
  for (;;) {
    const { state, progress } = await ask(`${address}.json`);
    if (state === 'ready') break;
    if (state === 'failed') throw new Error('the preparation failed');
    onProgress(progress);
    await new Promise((resolve) => setTimeout(resolve, 500));
  }
  // A plain link would be refused: the agent answers only to pages that say where they come from.
  const file = await (await fetch(`${address}.mp4`)).blob();
  const href = URL.createObjectURL(file);
  Object.assign(document.createElement('a'), { href, download: `${title}.mp4` }).click();
  URL.revokeObjectURL(href);
}
