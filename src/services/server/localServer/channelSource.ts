/** Finds a channel's source for the routes that may start it. */
import type { ServerResponse } from 'node:http';
import type { StreamSource } from '../../tuners/channelSourceMap.js';
import { lookupChannelSource, otaFallbackSource } from '../../tuners/channelSourceMap.js';
import { json } from './answers.js';

/**
 * Returns the channel's source, or null after answering that there is no such channel. If no lineup can be
 * read, the antenna is assumed.
 */
export async function lineupSource(res: ServerResponse, channel: string): Promise<StreamSource | null> {
  const lookup = await lookupChannelSource(channel);
  if (lookup.found) return lookup.source;
  if (lookup.reason === 'unknown_channel') {
    json(res, 404, { error: `Channel ${channel} is not in your lineup`, code: 'unknown_channel' });
    return null;
  }
  console.warn(
    `[localServer] lineup could not be read — assuming channel ${channel} is over-the-air. If it is an IPTV channel, this tune will fail.`,
  );
  return otaFallbackSource(channel);
}
