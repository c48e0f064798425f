/** What the parts of the relay share while it runs. */
import type { HarvestResult, HarvestTarget } from '../harvestResult.js';
import type { UpstreamFetch } from '../tveSession.js';

export interface RelayDeps {
  /** Finds the network's live stream on its page. */
  harvest(target: HarvestTarget): Promise<HarvestResult>;
  fetch: UpstreamFetch;
  /** Null for a network that is not in the catalog. */
  target(id: string): HarvestTarget | null;
  /** Hears every result that the relay takes over. */
  onVerdict(id: string, result: HarvestResult): void;
  /** Milliseconds since the epoch. */
  now(): number;
}

export const relay: {
  /** Null while the relay is stopped. */
  deps: RelayDeps | null;
  /** The part of every relay path that keeps other programs of this computer out. */
  secret: string;
  /** Rises with every change of the provider sign-in. A harvest that sees it move used the old session. */
  epoch: number;
} = { deps: null, secret: '', epoch: 0 };
