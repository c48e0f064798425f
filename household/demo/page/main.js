/** Builds the page from its parts, in the order in which they are shown. */
import { addAway } from './away.js';
import { addBreaks } from './breaks.js';
import { addChannels } from './channels.js';
import { addDesktop } from './desktop.js';
import { ask, tell } from './dom.js';
import { addLibrary } from './library.js';
import { addMultiview } from './multiview.js';
import { addRecordings } from './recordings.js';
import { addSignalScan } from './signalScan.js';

/**
 * The order here is the order on the page. Each function receives the agent's address.
 */
const ADDITIONS = [
  addChannels,
  addBreaks,
  addMultiview,
  addAway,
  addRecordings,
  addLibrary,
  addSignalScan,
  addDesktop,
];

async function start() {
  const { agentPort } = await ask('/demo/state');
  // Takes the host from the page's own address, so the page also works when it is opened from
  // another machine.
  const agent = `http://${location.hostname}:${agentPort}`;
  // Waits for each part before the next. If one rejects, the later ones are not added and the
  // error is shown.
  for (const add of ADDITIONS) await add(agent);
}

start().catch((error) => tell(String(error)));
