/** Shows the details window. There is at most one. */
import { config } from '../../config.js';
import { shell } from '../../shell/index.js';
import { createSingleWindow } from './singleWindow.js';

const details = createSingleWindow('details', () =>
  shell().windows.open({
    title: 'KORVA',
    width: 900,
    height: 830,
    minSize: { width: 660, height: 480 },
    content: { page: 'details.html', imagesFrom: `https://${config.posterImageHost}` },
  }),
);

/**
 * `void` drops what show() returns, so a caller learns neither when the window is up nor whether
 * opening it failed.
 */
export const showDetailsWindow = () => void details.show();
