/** Changes the packets of transport streams on their way to FFmpeg. */
import { SYNC_BYTE, TS_PACKET, TsAligner } from '../../live/tsGop.js';

/** Yields the data after `change` was called with the position of each packet. Other formats than transport streams stay as they are. */
export async function* changePackets(
  data: AsyncIterable<Buffer>,
  change: (packets: Buffer, packet: number) => void,
): AsyncGenerator<Buffer> {
  const aligner = new TsAligner();
  let isTransportStream: boolean | null = null;
  for await (const chunk of data) {
    if (chunk.length === 0) continue; // a decrypted segment can begin with nothing
    isTransportStream ??= chunk[0] === SYNC_BYTE && (chunk[TS_PACKET] ?? SYNC_BYTE) === SYNC_BYTE;
    if (!isTransportStream) {
      yield chunk;
      continue;
    }
    const packets = Buffer.from(aligner.push(chunk));
    for (let packet = 0; packet < packets.length; packet += TS_PACKET) change(packets, packet);
    yield packets;
  }
}
