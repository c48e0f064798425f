/** Limits what one source may ask of the direct listener. */
import { isIPv4 } from 'node:net';
import { trimMap } from '../../util/trimMap.js';
import { normaliseAddress, v6Groups } from '../../viewers/directAddressBinding.js';

export interface TokenBucket {
  /** Requests that may come at this moment; between two requests a fraction. */
  tokens: number;
  at: number;
}

export interface TokenRate {
  ratePerSec: number;
  rateBurst: number;
}

const MAX_BUCKETS = 20_000;
const BUCKET_IDLE_MS = 10_000;

/** What counts as one source: an IPv4 address, or the /64 network that one IPv6 host can move in freely. */
export function sourceKey(peer: string | undefined): string {
  const address = normaliseAddress(peer);
  if (address === null) return 'unknown';
  if (isIPv4(address)) return address;
  const network = v6Groups(address).slice(0, 4);
  return `${network.map((group) => group.toString(16)).join(':')}::/64`;
}

/** Takes a token out of the bucket. False when there is none, so that the request has to be refused. */
export function takeToken(bucket: TokenBucket, { ratePerSec, rateBurst }: TokenRate, now: number): boolean {
  const seconds = Math.max(0, now - bucket.at) / 1000; // the clock may have been set back
  bucket.tokens = Math.min(rateBurst, bucket.tokens + seconds * ratePerSec);
  bucket.at = now;
  if (bucket.tokens < 1) return false;
  bucket.tokens -= 1;
  return true;
}

/** The buckets of all sources. A new source starts with a full one. */
export function createSourceBuckets(rate: TokenRate): (source: string, now: number) => boolean {
  const buckets = new Map<string, TokenBucket>();
  return (source, now) => {
    let bucket = buckets.get(source);
    if (!bucket) {
      trimMap(buckets, MAX_BUCKETS, ({ at }) => now - at <= BUCKET_IDLE_MS);
      bucket = { tokens: rate.rateBurst, at: now };
      buckets.set(source, bucket);
    }
    return takeToken(bucket, rate, now);
  };
}
