/** Shows the desktop of the recorder. A click in the picture is a click there. */
import { button, byId } from './dom.js';

/**
 * Shows the desktop as an image that is fetched again and again, and sends clicks back in the
 * desktop's own pixels.
 */
const INTERVAL_MS = 1000;

export async function addDesktop() {
  const title = document.createElement('h2');
  title.textContent = 'The recorder’s desktop';
  const hint = document.createElement('p');
  hint.textContent =
    'The agent’s icon in the tray opens and closes its window. You can click in the picture.';
  const picture = document.createElement('img');
  picture.alt = 'The screen of the computer that records';
  picture.style.cssText = 'display: block; width: 100%; border-radius: .5rem; cursor: pointer';
  const refresh = () => {
    // The changing query makes the browser fetch a new picture.
    picture.src = `/demo/desktop?${Date.now()}`;
  };
  // Timed from the end of each load, so slow pictures do not pile up, and a failed one is tried
  // again.
  const later = () => setTimeout(refresh, INTERVAL_MS);
  picture.onload = later;
  picture.onerror = later;
  picture.onclick = ({ offsetX, offsetY }) => {
    // A picture 1280 pixels wide shown at 640 gives 2, so a click at 100 is sent as 200.
    const scale = picture.naturalWidth / picture.clientWidth;
    void send('click', { x: offsetX * scale, y: offsetY * scale });
  };
  const icon = button('Click the tray icon', () => send('tray', {}));
  byId('stage').append(title, hint, icon, picture);
  refresh();
}

function send(what, body) {
  const headers = { 'content-type': 'application/json' };
  return fetch(`/demo/desktop/${what}`, { method: 'POST', headers, body: JSON.stringify(body) });
}
