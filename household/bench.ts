/** `npm run bench`: measures how fast the agent is, and how much processor time it needs. */
import { benchAnalysis } from './bench/analysis.js';
import { benchDesktop } from './bench/desktop.js';
import { benchDirect } from './bench/direct.js';
import { benchDrives } from './bench/drives.js';
import { benchFiles } from './bench/files.js';
import { benchGrown } from './bench/grown.js';
import { benchGuide } from './bench/guide.js';
import { benchLibrary } from './bench/library.js';
import { benchLink } from './bench/link.js';
import { benchLive } from './bench/live.js';
import { benchMultiview } from './bench/multiview.js';
import { benchP2p } from './bench/p2p.js';
import { benchPlayback } from './bench/playback.js';
import { benchProvider } from './bench/provider.js';
import { benchTiles } from './bench/tiles.js';

/**
 * The keys are the names accepted on the command line, and their order here is the order of the
 * runs: asked for `guide live`, the loop below still runs live first.
 */
const subjects = {
  live: benchLive,
  files: benchFiles,
  drives: benchDrives,
  link: benchLink,
  direct: benchDirect,
  p2p: benchP2p,
  guide: benchGuide,
  library: benchLibrary,
  analysis: benchAnalysis,
  playback: benchPlayback,
  provider: benchProvider,
  desktop: benchDesktop,
  grown: benchGrown,
  multiview: benchMultiview,
  tiles: benchTiles,
};

const asked = process.argv.slice(2);
for (const [name, bench] of Object.entries(subjects)) {
  // Without arguments everything runs. Otherwise a subject runs if its exact key is among them.
  if (asked.length > 0 && !asked.includes(name)) continue;
  console.log(`\n${name}`);
  // Awaited one by one, so that two subjects do not compete for the processor. If one throws, the
  // loop ends and the later ones do not run.
  await bench();
}
process.exit(0); // the measured modules may still have running timers
