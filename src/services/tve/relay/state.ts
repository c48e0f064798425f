/** The state that the modules of the relay share. */
import type { HarvestResult, HarvestTarget } from '../harvestResult.js';
import type { UpstreamFetch } from '../tveSession.js';

export interface RelayDeps {
  /** Finds the network's live stream on its page. */
  harvest(target: HarvestTarget): Promise<HarvestResult>;
  fetch: UpstreamFetch;
  /** Null for a network that is not in the catalog. */
  target(id: string): HarvestTarget | null;
  /** Called with every result that the relay stores. */
  onVerdict(id: string, result: HarvestResult): void;
  /** Milliseconds since the epoch. */
  now(): number;
}

export const relay: {
  /** Null while the relay is stopped. */
  deps: RelayDeps | null;
  /** Part of every path of the relay, so that other programs on this computer cannot use it. */
  secret: string;
  /** Increased with every change of the provider sign-in. A harvest during which it changes is repeated. */
  epoch: number;
} = { deps: null, secret: '', epoch: 0 };
