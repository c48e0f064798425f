/** Channels that need no tuner: one from a provider's playlist, and one of the household's TV provider. */
import type { SentRequest } from '../agent/httpLibrary.js';
import type { Clock } from './clock.js';

const SEGMENT_MS = 6000;
/** The address at which the agent itself offers the channels of the TV provider. */
export const RELAY = 'http://127.0.0.1:5100/tve/secret';

const CHANNELS = [
  {
    number: '901',
    sourceType: 'm3u',
    source: 'http://provider.invalid/901.m3u8',
    url: 'http://provider.invalid/901.m3u8',
  },
  { number: '801', sourceType: 'tve', source: 'tve:sports', url: `${RELAY}/sports/master.m3u8` },
];

export const WEB_CHANNELS = CHANNELS.map(({ number }) => number);

/** What the backend's list of channels says about them. */
export const WEB_ROWS = CHANNELS.map(({ number, sourceType, source }) => ({
  guide_number: number,
  source_type: sourceType,
  ...(sourceType === 'tve' ? { source_key: source } : { url: source }),
}));

export class WebChannels {
  /** The channels that send nothing. */
  readonly down = new Set<string>();
  /** Counts how often the provider has restarted each stream, and numbers its segments from the beginning again. */
  readonly restarts = new Map<string, number>();
  readonly #clock: Clock;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Answers a request for a playlist. Returns undefined when the address is not that of a channel. */
  answer({ url }: Pick<SentRequest, 'url'>): { status: number; data: unknown } | undefined {
    const channel = this.channelAt(url);
    if (channel === null) return undefined;
    if (this.down.has(channel)) return { status: 503, data: [] };
    const number = Math.floor(this.#clock.now / SEGMENT_MS);
    const text = `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:${number}\n#EXTINF:6,\n${number}.ts\n`;
    return { status: 200, data: [Buffer.from(text)] };
  }

  channelAt(url: string): string | null {
    return CHANNELS.find((channel) => channel.url === url)?.number ?? null;
  }
}

/** Returns what the backend's schedule says about the source of a channel. */
export function sourceOf(channel: string): object {
  const found = CHANNELS.find(({ number }) => number === channel);
  return found ? { source_type: found.sourceType, stream_url: found.source } : {};
}
