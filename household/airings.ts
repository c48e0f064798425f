/** The TV schedule of the simulated channels, for both the stations' PSIP tables and the tuner maker's guide. */

export interface Airing {
  id: number;
  startUnix: number;
  durationSec: number;
  title: string;
  episode: string;
  description: string;
}

const HALF_HOUR_SEC = 1800;
const TITLES = ['Evening News', 'Harbour Lights', 'Café & Friends', 'The Long Way', 'Weather'];

/** Returns a channel's programmes, each half an hour long, starting with the one on air at `fromUnix`. */
export function airings(channelNumber: string, fromUnix: number, hours: number): Airing[] {
  const firstSlot = Math.floor(fromUnix / HALF_HOUR_SEC);
  return Array.from({ length: hours * 2 }, (_, index) => {
    const slot = firstSlot + index;
    const title = TITLES[(slot + Number.parseInt(channelNumber, 10)) % TITLES.length] ?? '';
    return {
      id: slot % 0x4000,
      startUnix: slot * HALF_HOUR_SEC,
      durationSec: HALF_HOUR_SEC,
      title,
      episode: `Part ${slot % 100}`,
      description: `"${title}" on channel ${channelNumber}, as on every day.`,
    };
  });
}
