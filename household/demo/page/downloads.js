/** Downloads the film that is playing: waits until the agent has prepared the file, and then saves it. */
import { addAction, ask, tell } from './dom.js';
import { onPlay } from './player.js';

const LABEL = 'Download in 720p';

let current = null;
onPlay(() => current?.remove());

/** Shows a button that downloads the library item, until something else is played. */
export function offerDownload(agent, id, title) {
  current = addAction(LABEL, async ({ target }) => {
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
}

async function save(address, title, onProgress) {
  for (;;) {
    const { state, progress } = await ask(`${address}.json`);
    if (state === 'ready') break;
    if (state === 'failed') throw new Error('the preparation failed');
    onProgress(progress);
    await new Promise((resolve) => setTimeout(resolve, 500));
  }
  // The agent would refuse a plain link, because it requires an Origin header.
  const file = await (await fetch(`${address}.mp4`)).blob();
  const href = URL.createObjectURL(file);
  Object.assign(document.createElement('a'), { href, download: `${title}.mp4` }).click();
  URL.revokeObjectURL(href);
}
