/** The WebRTC library, with what it takes to use it safely. */
import { createRequire } from 'node:module';
import type * as WebRtc from 'node-datachannel';
import { errorText } from '../../util/records.js';
import { normaliseAddress } from '../../viewers/directAddressBinding.js';

export type WebRtcModule = typeof WebRtc;

let loaded: WebRtcModule | null | undefined;

/** Returns the library, or null where it does not load. Only the first call tries. */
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

/** Halts the event loop until the library's threads have ended. Does nothing when this run has not loaded it. */
export function cleanUpWebRtc(): void {
  loaded?.cleanup();
}

/** Wraps a callback for the library. An exception that reached it would end the process, and every recording with it. */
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

/** Returns the address from which the player's packets come, or null while there is none. */
export function selectedRemoteAddress(connection: WebRtc.PeerConnection): string | null {
  try {
    return normaliseAddress(connection.getSelectedCandidatePair()?.remote.address);
  } catch {
    return null;
  }
}

/** Returns how the two sides are connected, for the log. Their addresses are left out. */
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
