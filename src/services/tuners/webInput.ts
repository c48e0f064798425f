/** Builds ffmpeg's input arguments for playlist channels, which it reads through the relay while that runs. */
import { webSourceInputArgs } from '../../util/webSource.js';

/** Returns the relay's address for a channel, or null if ffmpeg has to read the channel itself. */
type RelayAddress = (url: string) => string | null;

let relayAddress: RelayAddress = () => null;

/** Called by the relay when it has started, and with null when it stops. */
export function setPlaylistRelay(address: RelayAddress | null): void {
  relayAddress = address ?? (() => null);
}

/** Returns the input arguments for a channel without a tuner: one of the household's playlist, or one of the TV provider. */
export function webInputArgs(url: string): string[] {
  const args = webSourceInputArgs(url); // throws if it is no web address
  const relayed = relayAddress(url);
  return relayed === null ? args : webSourceInputArgs(relayed);
}
