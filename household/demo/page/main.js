/** Builds the page from its parts, in the order in which they are shown. */
import { addChannels } from './channels.js';
import { ask, tell } from './dom.js';
import { addRecordings } from './recordings.js';

const ADDITIONS = [addChannels, addRecordings];

async function start() {
  const { agentPort } = await ask('/demo/state');
  const agent = `http://${location.hostname}:${agentPort}`;
  for (const add of ADDITIONS) await add(agent);
}

start().catch((error) => tell(String(error)));
