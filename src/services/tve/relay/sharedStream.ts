/** Passes a plain transport stream on to everybody who receives it. */
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import type { UpstreamResponse } from '../tveSession.js';

/**
 * A reader that is this far behind is dropped, because the others do not wait for it. A recording can be a minute behind while its
 * drive wakes up.
 */
const MAX_BACKLOG_BYTES = 128 * 1024 * 1024;
/** The beginning of an HLS playlist or a DASH manifest. */
const MANIFEST = /^\s*[#<]/;

/**
 * Resolves when one side has ended the stream. Returns false for a file, in which ffmpeg may have to jump, and for a manifest, which
 * names other addresses.
 */
export async function passOn(
  { headers, body }: UpstreamResponse,
  connection: { readonly readers: Set<ServerResponse>; receivedAt: number },
): Promise<boolean> {
  const { readers } = connection;
  const isFile = headers['accept-ranges'] === 'bytes' && headers['content-length'] !== undefined;
  let isBegun = false;
  try {
    for await (const chunk of body as AsyncIterable<Buffer>) {
      if (!isBegun && (isFile || MANIFEST.test(chunk.toString('latin1', 0, 9)))) return false;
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
  return true;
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
