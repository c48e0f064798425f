/** The media that viewers away from home may read. Everything else is answered with 404. */

export interface AwayTarget {
  kind: 'probe' | 'stream';
  path: string;
  query: URLSearchParams;
}

/** The backend requests this path to check that it has reached this agent. */
export const DIRECT_PROBE_PATH = '/direct/probe';

/** Does not match ".." or encoded path separators. */
const ID = String.raw`[A-Za-z0-9][\w.-]{0,63}`;
const SEGMENT = String.raw`[A-Za-z0-9][\w.-]{0,127}\.ts`;

export const DIRECT_STREAM_ROUTES: readonly RegExp[] = [
  String.raw`/stream/${ID}/(?:playlist|stream|stream_\d+)\.m3u8`,
  `/stream/${ID}/${SEGMENT}`,
  `/stream/${ID}/(?:progress|status|breaks)`,
  String.raw`/recording/${ID}/(?:stream\.m3u8|${SEGMENT})`,
  String.raw`/library/${ID}/stream(?:-t\d+)?\.m3u8`,
  String.raw`/library/${ID}/(?:t\d+_)?seg_\d+\.ts`,
  String.raw`/library/${ID}/direct-[a-z]{1,4}(?:\.m3u8|\.json|_seg_\d+\.ts)`,
  String.raw`/library/${ID}/download-(?:source|720|480)\.(?:json|mp4)`,
  `/library/${ID}/subtitles/${ID}`,
  String.raw`/library/${ID}/thumb\.jpg`,
].map((path) => new RegExp(`^${path}$`));

/** The tuner's unprocessed stream. Its path also matches the pattern for segments. */
const LAN_ONLY_STREAM = new RegExp(`^/stream/${ID}/raw\\.ts$`);

/** The allowed query parameters with their values. Others could lead to another route of the local server. */
const FORWARDED_QUERY: Readonly<Record<string, RegExp>> = {
  position: /^\d{1,7}(?:\.\d{1,3})?$/,
  quality: /^(?:best|auto|1080p|720p|480p)$/,
  reason: /^downshift$/,
  w: /^\d{2,4}$/,
};

/** Parses the target of a request. Returns null when its path is not on the list. */
export function readAwayTarget(target: string): AwayTarget | null {
  // The URL parser could turn a target with "//" or a backslash into a listed path.
  if (!/^\/(?!\/)[^\\]*$/.test(target) || !URL.canParse(target, 'http://recorder.invalid')) return null;
  const { pathname: path, searchParams: query } = new URL(target, 'http://recorder.invalid');
  const kind = classifyDirectPath(path);
  return kind && { kind, path, query };
}

export function classifyDirectPath(pathname: string): AwayTarget['kind'] | null {
  if (pathname === DIRECT_PROBE_PATH) return 'probe';
  if (LAN_ONLY_STREAM.test(pathname)) return null;
  return DIRECT_STREAM_ROUTES.some((route) => route.test(pathname)) ? 'stream' : null;
}

/** Returns the part of a viewer's query that may reach the local server. Repeated parameters are left out. */
export function forwardableStreamQuery(query: URLSearchParams): string {
  const kept = new URLSearchParams();
  for (const [name, shape] of Object.entries(FORWARDED_QUERY)) {
    const [value, ...more] = query.getAll(name);
    if (value !== undefined && more.length === 0 && shape.test(value)) kept.append(name, value);
  }
  return kept.toString();
}
