/** Measures how fast the stations' tables are parsed, and how long parsing a large guide blocks the event loop. */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { PsipCollector } from '../../src/services/guide/psipParser.js';
import { parseXmltv } from '../../src/services/guide/xmltvGuide.js';
import { xmltv } from '../guideHost.js';
import { CHANNELS } from '../tuner/channels.js';
import { loadProgramme } from '../tuner/programmes.js';
import { announce } from '../tuner/stationTables.js';
import { fastest } from './fastest.js';

const ROUNDS = 10;
/** The bit rate of one ATSC 1.0 signal. */
const BROADCAST_BYTES_PER_SEC = 19_390_000 / 8;
const CHUNK_BYTES = 65_536;
/** With this many channels, the guide for one day has 5 MB. */
const GUIDE_CHANNELS = 180;

export async function benchGuide(): Promise<void> {
  const programme = await loadProgramme('hd');
  const tables = announce(CHANNELS);
  const seconds = Array.from({ length: 30 }, (_, second) => [
    programme.between(second, second + 1),
    tables(),
  ]);
  const stream = Buffer.concat(seconds.flat());
  const [readMs = 0] = await fastest(ROUNDS, [
    async () => {
      const collector = new PsipCollector();
      for (let at = 0; at < stream.length; at += CHUNK_BYTES)
        collector.push(stream.subarray(at, at + CHUNK_BYTES));
    },
  ]);
  const speed = Math.round(stream.length / (readMs / 1000) / BROADCAST_BYTES_PER_SEC);
  console.log(`the stations' tables: ${speed} times as fast as they are broadcast (100 required)`);

  const channels = Array.from({ length: GUIDE_CHANNELS }, (_, index) => ({
    number: `${index}.1`,
    name: 'Station',
  }));
  const guide = xmltv(channels, Date.now() / 1000);
  const megabytes = (guide.length / 1e6).toFixed(1);
  const documents = {
    whole: guide,
    'cut off': guide.slice(0, guide.length * 0.9),
    'without closing tags': guide.replaceAll('</programme>', ''),
  };
  for (const [state, document] of Object.entries(documents)) {
    const ms = await longestTurn(() => parseXmltv(document));
    console.log(`a guide of ${megabytes} MB, ${state}: blocks the event loop for ${ms} ms (300 ms allowed)`);
  }
}

/** Returns the longest time for which the work blocks the event loop, in milliseconds. */
async function longestTurn(work: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await sleep(10);
  delay.reset();
  await work();
  await sleep(10);
  delay.disable();
  return Math.round(delay.max / 1e6);
}
