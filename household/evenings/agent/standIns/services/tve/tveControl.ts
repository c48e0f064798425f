/** Offers the channels of the simulated TV provider. */
import { setTimeout as delay } from 'node:timers/promises';
import { setTveRelayBase } from '../../../../../../src/services/tuners/channelSourceMap.js';
import { RELAY } from '../../../../home/webChannels.js';

const START_MS = 2000;

export async function startTve(): Promise<void> {
  await delay(START_MS);
  setTveRelayBase(RELAY);
}
