/** Cuts the raw gray video that ffmpeg writes into pictures. */
import { FRAME_BYTES } from './stationLogo.js';

/** Colour properties are set first, because a change of them within a file would end ffmpeg. */
export const SAME_COLOURS = 'setparams=range=tv:color_primaries=bt709:color_trc=bt709:colorspace=bt709';

/**
 * Chooses two pictures a second and prints their times. They are chosen by time, because a frame rate filter would fill
 * a gap in the time stamps with copies.
 */
export const SAMPLED_PICTURES = String.raw`select='isnan(prev_selected_t)+gte(t-prev_selected_t\,0.49)',scale=w=320:h=180:flags=area,signalstats,metadata=mode=print:key=lavfi.signalstats.YAVG,format=gray`;

/** Yields every complete picture. Use it before asking for the next one, because its memory is reused. */
export async function* grayFrames(
  output: AsyncIterable<Buffer> | Iterable<Buffer>,
): AsyncGenerator<Uint8Array> {
  const frame = Buffer.alloc(FRAME_BYTES);
  let filled = 0;
  for await (const chunk of output) {
    for (let at = 0; at < chunk.length; ) {
      const copied = chunk.copy(frame, filled, at);
      at += copied;
      filled += copied;
      if (filled < FRAME_BYTES) continue;
      yield frame;
      filled = 0;
    }
  }
}
