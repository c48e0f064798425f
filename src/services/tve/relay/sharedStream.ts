/** Passes a plain transport stream on to everybody who receives it. */
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import type { UpstreamResponse } from '../tveSession.js';
import type { Programs } from './samePids.js';
import { withSamePids } from './samePids.js';

/**
 * A reader that is this far behind is dropped, because the others do not wait for it. A recording can be a minute behind while its
 * drive wakes up.
 */
const MAX_BACKLOG_BYTES = 128 * 1024 * 1024;
const HLS_PLAYLIST = /^\s*#/;
const DASH_MANIFEST = /^\s*</;

/** `other`: a DASH manifest, or a file in which ffmpeg may have to seek. */
type Content = 'stream' | 'playlist' | 'other';

/** Passes a stream on to the readers until the provider or the last reader ends it. Does not pass on playlists and files. */
export async function passOn(
  { headers, body }: UpstreamResponse,
  connection: { readonly readers: Set<ServerResponse>; readonly programs: Programs; receivedAt: number },
): Promise<Content> {
  const { readers, programs } = connection;
  const isFile = headers['accept-ranges'] === 'bytes' && headers['content-length'] !== undefined;
  let isBegun = false;
  try {
    for await (const chunk of withSamePids(programs, 'video', body)) {
      const content = isBegun ? 'stream' : contentOf(chunk, isFile);
      if (content !== 'stream') return content;
      isBegun = true;
      connection.receivedAt = Date.now();
      for (const reader of readers) {
        if (!reader.headersSent) reader.writeHead(200, { 'content-type': 'video/mp2t' });
        if (reader.writableLength > MAX_BACKLOG_BYTES) reader.destroy();
        else reader.write(chunk);
      }
      await untilReady([...readers]);
    }
  } catch (error) {
    if (!isBegun) throw error;
  }
  return 'stream';
}

function contentOf(data: Buffer, isFile: boolean): Content {
  const beginning = data.toString('latin1', 0, 9);
  if (HLS_PLAYLIST.test(beginning)) return 'playlist';
  return isFile || DASH_MANIFEST.test(beginning) ? 'other' : 'stream';
}

/** Resolves when one of the readers takes more. */
async function untilReady(readers: readonly ServerResponse[]): Promise<void> {
  if (readers.length === 0 || readers.some(({ writableNeedDrain }) => !writableNeedDrain)) return;
  const over = new AbortController();
  const events = readers.flatMap((reader) =>
    ['drain', 'close'].map((event) => once(reader, event, { signal: over.signal })),
  );
  await Promise.race(events).catch(() => {});
  over.abort();
}
