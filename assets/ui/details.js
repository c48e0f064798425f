/** The details window: everything that the agent knows about itself, as cards. */
import { alertsCard, notificationsCard } from './detailsAlerts.js';
import { libraryCard, recentCard } from './detailsLibrary.js';
import {
  accountCard,
  connectionCard,
  guideCard,
  missedCard,
  problemsCard,
  recordingNowCard,
  storageCard,
  systemCard,
} from './detailsStatus.js';
import { tunerCard } from './detailsTuners.js';
import { updateCard } from './detailsUpdate.js';
import { createPainter, h } from './dom.js';
import { headline, readSnapshot, snapshot } from './headline.js';

const REFRESH_MS = 5000;
/** While an update is being downloaded, its bar moves. */
const DOWNLOAD_REFRESH_MS = 800;
const COPIED_NOTE_MS = 2600;
const CARDS = [
  problemsCard,
  alertsCard,
  accountCard,
  recordingNowCard,
  missedCard,
  tunerCard,
  storageCard,
  connectionCard,
  guideCard,
  updateCard,
  systemCard,
  notificationsCard,
  (snapshot, page) => (snapshot.library ? libraryCard : recentCard)(snapshot, page),
];

const agent = window.trevik;
const byId = (id) => document.getElementById(id);
const paintHeadline = createPainter(byId('headline'));
const paintCards = createPainter(byId('cards'));
const paintFooter = createPainter(byId('footer'));
let copied = false;
let hasLogFile = false;

/** What the cards may do with the page. */
const page = { draw, refresh, change };

document.body.classList.toggle('darwin', agent.platform === 'darwin');
draw();
void keepFresh();

async function keepFresh() {
  const start = Date.now();
  await refresh();
  const phase = snapshot?.updateDownload?.phase;
  const isMoving = phase === 'downloading' || phase === 'verifying';
  const period = isMoving ? DOWNLOAD_REFRESH_MS : REFRESH_MS;
  // Count from the start of the request, because it can take seconds while a tuner does not answer.
  setTimeout(keepFresh, Math.max(DOWNLOAD_REFRESH_MS, start + period - Date.now()));
}

async function refresh() {
  await readSnapshot(agent.getDetails);
  hasLogFile = snapshot?.hasLogFile;
  draw();
}

/** Shows the new state when the agent has finished the work. */
async function change(work) {
  await work.catch((error) => console.error('the change failed', error));
  await refresh();
}

function draw() {
  paintHeadline(() => [h('span', { class: 'wordmark' }, 'KORVA'), headline()]);
  if (snapshot !== null) paintCards(() => CARDS.map((card) => card(snapshot, page)));
  drawFooter();
}

function drawFooter() {
  paintFooter(() => [
    h('button', { click: copyDiagnostics }, 'Copy Diagnostics'),
    hasLogFile && h('button', { click: revealLogFile }, 'Show Log File'),
    h('span', { class: 'quiet' }, 'Status and recent log, to send with a support request'),
    h('span', { class: 'good grow', role: 'status' }, copied ? 'Copied to clipboard' : ''),
    snapshot && h('span', { class: 'quiet' }, `v${snapshot.version}`),
    h('button', { click: agent.openDashboard }, 'Open Dashboard'),
  ]);
}

async function copyDiagnostics() {
  await agent.copyDiagnostics();
  copied = true;
  drawFooter();
  setTimeout(() => {
    copied = false;
    drawFooter();
  }, COPIED_NOTE_MS);
}

async function revealLogFile() {
  hasLogFile = await agent.revealLogFile();
  drawFooter();
}
