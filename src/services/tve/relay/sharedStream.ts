/** Passes a plain transport stream on to everybody who receives it. */
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import type { Readable } from 'node:stream';
import type { StreamFacts } from '../../live/tsGop.js';
import { scanChunk, TsAligner } from '../../live/tsGop.js';
import type { UpstreamResponse } from '../tveSession.js';

interface SharedStream {
  readonly readers: Set<ServerResponse>;
  /** Says which streams the transport stream has. Null until it is known. */
  programMap: string | null;
}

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
export async function passOn({ headers, body }: UpstreamResponse, shared: SharedStream): Promise<boolean> {
  const { readers } = shared;
  const isFile = headers['accept-ranges'] === 'bytes' && headers['content-length'] !== undefined;
  let isBegun = false;
  try {
    for await (const chunk of withSamePrograms(body, shared)) {
      if (!isBegun && (isFile || MANIFEST.test(chunk.toString('latin1', 0, 9)))) return false;
      isBegun = true;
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

/**
 * Yields the stream. One that continues an interrupted stream ends at once if its program map is another one, because ffmpeg would
 * ignore what is new.
 */
async function* withSamePrograms(body: Readable, shared: SharedStream): AsyncGenerator<Buffer> {
  const { programMap: expected } = shared;
  const aligner = new TsAligner();
  const facts: StreamFacts = { pmtPid: null, videoPid: null, videoType: null };
  const held: Buffer[] = [];
  let found: string | null = null;
  for await (const chunk of body as AsyncIterable<Buffer>) {
    // Without the packet's header, which numbers the packets.
    found ??= scanChunk(aligner.push(chunk), facts).pmt?.toString('latin1', 4) ?? null;
    shared.programMap ??= found;
    held.push(chunk);
    if (expected !== null && found === null) continue;
    if (expected !== null && found !== expected) return;
    yield* held.splice(0);
  }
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
