/** Loads the WebRTC library, and contains helpers for using it safely. */
import { createRequire } from 'node:module';
import type * as WebRtc from 'node-datachannel';
import { normaliseAddress } from '../../util/ipAddress.js';
import { errorText } from '../../util/records.js';

export type WebRtcModule = typeof WebRtc;

let loaded: WebRtcModule | null | undefined;

/** Returns the library, or null when it cannot be loaded. Only the first call tries to load it. */
export function loadWebRtcModule(): WebRtcModule | null {
  if (loaded !== undefined) return loaded;
  try {
    const library: WebRtcModule = createRequire(import.meta.url)('node-datachannel');
    loaded = library;
  } catch (error) {
    loaded = null;
    console.warn(`[p2p] node-datachannel did not load, peer-to-peer is off: ${errorText(error)}`);
  }
  return loaded;
}

/** Blocks the event loop until the library's threads have ended. Does nothing if the library was never loaded. */
export function cleanUpWebRtc(): void {
  loaded?.cleanup();
}

/** Wraps a callback for the library, and logs its exceptions. Otherwise an exception would end the process. */
export function guard<A extends unknown[]>(
  label: string,
  callback: (...args: A) => void,
): (...args: A) => void {
  return (...args) => {
    try {
      callback(...args);
    } catch (error) {
      console.error(`[p2p] ${label} threw (contained): ${errorText(error)}`);
    }
  };
}

/** Returns the player's address, or null when there is no connection yet. */
export function selectedRemoteAddress(connection: WebRtc.PeerConnection): string | null {
  try {
    return normaliseAddress(connection.getSelectedCandidatePair()?.remote.address);
  } catch {
    return null;
  }
}

/** Returns the type of the connection for the log, without the addresses. */
export function describeSelectedPair(connection: WebRtc.PeerConnection): string {
  const describe = ({ type, transportType, address }: WebRtc.SelectedCandidateInfo) =>
    `${type}/${transportType}/${address === '' ? '?' : address.includes(':') ? 'v6' : 'v4'}`;
  try {
    const pair = connection.getSelectedCandidatePair();
    return pair ? `${describe(pair.local)} ↔ ${describe(pair.remote)}` : 'unknown pair';
  } catch {
    return 'unknown pair';
  }
}
