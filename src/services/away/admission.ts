/** Limits how many requests one source can send. */
import { isIPv4 } from 'node:net';
import { normaliseAddress, v6Groups } from '../../util/ipAddress.js';
import { trimMap } from '../../util/trimMap.js';

export interface TokenBucket {
  /** How many requests are allowed now. Can be a fraction. */
  tokens: number;
  at: number;
}

export interface TokenRate {
  ratePerSec: number;
  rateBurst: number;
}

const MAX_BUCKETS = 20_000;
const BUCKET_IDLE_MS = 10_000;

/** Returns the key of a source: its IPv4 address, or its IPv6 /64 network, where one host can use any address. */
export function sourceKey(peer: string | undefined): string {
  const address = normaliseAddress(peer);
  if (address === null) return 'unknown';
  if (isIPv4(address)) return address;
  const network = v6Groups(address).slice(0, 4);
  return `${network.map((group) => group.toString(16)).join(':')}::/64`;
}

/** Takes a token for a request. Returns false when there is none, and the request must be refused. */
export function takeToken(bucket: TokenBucket, { ratePerSec, rateBurst }: TokenRate, now: number): boolean {
  const seconds = Math.max(0, now - bucket.at) / 1000; // negative when the clock was set back
  bucket.tokens = Math.min(rateBurst, bucket.tokens + seconds * ratePerSec);
  bucket.at = now;
  if (bucket.tokens < 1) return false;
  bucket.tokens -= 1;
  return true;
}

/** Returns a function that takes a token from the bucket of a source. */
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
