/** `npm run bench`: measures how fast the agent is, and how much processor time it needs. */
import { benchFiles } from './bench/files.js';
import { benchLink } from './bench/link.js';
import { benchLive } from './bench/live.js';
import { benchPlayback } from './bench/playback.js';

const subjects = { live: benchLive, files: benchFiles, link: benchLink, playback: benchPlayback };

const asked = process.argv.slice(2);
for (const [name, bench] of Object.entries(subjects)) {
  if (asked.length > 0 && !asked.includes(name)) continue;
  console.log(`\n${name}`);
  await bench();
}
process.exit(0); // the measured modules may still have running timers
