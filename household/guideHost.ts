/** Simulates the tuner maker's guide service, which returns the guide for the tuner device with a given `DeviceAuth`. */
import { gzipSync } from 'node:zlib';
import { airings } from './airings.js';
import type { Router } from './backend/router.js';
import { startSecureHost } from './secureHost.js';
import type { TunerBox } from './tuner/box.js';
import type { BoxChannel } from './tuner/channels.js';

/** The value for `TREVIK_GUIDE_HOST`. */
export interface GuideHost extends Router {
  /**
   * Host name plus any non-default port, without a scheme, because it comes from the `host` of the
   * router's URL.
   */
  readonly host: string;
  /** The tuner boxes whose `DeviceAuth` it accepts. */
  readonly boxes: TunerBox[];
}

const GUIDE_HOURS = 24;

/** Starts the guide host. Clients must trust the certificate authority in `AUTHORITY_FILE`. */
export async function startGuideHost(): Promise<GuideHost> {
  const router = await startSecureHost();
  // The handler searches this same array on each request and the caller receives it as `boxes`, so
  // a box pushed after the start is accepted at once.
  const boxes: TunerBox[] = [];
  router.route(
    'GET /api/xmltv',
    ({ query }) => {
      // `query.get` returns null when the parameter is missing. Null equals no string, so such a
      // request gets the 403 as well.
      const box = boxes.find(({ deviceAuth }) => deviceAuth === query.get('DeviceAuth'));
      if (box === undefined) return { status: 403, body: 'unknown DeviceAuth' };
      // `Date.now()` counts milliseconds, while the guide counts Unix seconds. The body is
      // compressed here, so the `content-encoding` header below has to stay with it.
      const document = gzipSync(xmltv(box.channels, Date.now() / 1000));
      return { headers: { 'content-type': 'application/xml', 'content-encoding': 'gzip' }, body: document };
    },
    { open: true },
  );
  return { ...router, host: new URL(router.url).host, boxes };
}

/** Returns the guide of these channels as an XMLTV document. */
export function xmltv(channels: readonly Pick<BoxChannel, 'number' | 'name'>[], fromUnix: number): string {
  // Keeps the first 14 digits of the ISO time, which drops the milliseconds: 90061 gives
  // 1970-01-02T01:01:01.000Z and then "19700102010101 +0000". The fixed offset is right because
  // `toISOString` always writes UTC.
  const time = (unix: number) =>
    `${new Date(unix * 1000).toISOString().replace(/\D/g, '').slice(0, 14)} +0000`;
  const stations = channels.map(
    ({ number, name }) =>
      `<channel id="S${number}">\n  <display-name>${escapeXml(name)}</display-name>\n  <display-name>${number}</display-name>\n  <lcn>${number}</lcn>\n</channel>`,
  );
  // The id picks the variant of each entry, so the same id always gives the same one. Id 6 is a
  // new "Series" entry with SH1 and S01E6, and id 7 is a previously shown "Talk" entry with SH2
  // and S01E7. The `channel` value must equal the station's id above, which is "S" and the number.
  const programmes = channels.flatMap(({ number }) =>
    airings(number, fromUnix, GUIDE_HOURS).map(
      ({ id, startUnix, durationSec, title, episode, description }) =>
        `<programme start="${time(startUnix)}" stop="${time(startUnix + durationSec)}" channel="S${number}">
  <title lang="en">${escapeXml(title)}</title>
  <sub-title>${episode}</sub-title>
  <desc>${escapeXml(description)}</desc>
  <category>${id % 3 === 0 ? 'Series' : 'Talk &#38; News'}</category>
  <series-id>SH${id % 5}</series-id>
  <episode-num system="dd_progid">EP${id}</episode-num>
  <episode-num system="onscreen">S01E${id % 100}</episode-num>
  <icon src="https://images.guide.invalid/${id}.jpg?size=m&amp;shape=wide"/>
  ${id % 2 === 0 ? '<new />' : '<previously-shown start="20200101" />'}
</programme>`,
    ),
  );
  return `<?xml version="1.0" encoding="UTF-8"?>\n<tv>\n${[...stations, ...programmes].join('\n')}\n</tv>\n`;
}

/**
 * The ampersand must be replaced first. Otherwise the ampersands that the other two replacements
 * insert would be escaped again.
 */
function escapeXml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;');
}
