/**
 * The raw format of every tile between its feeder and the composite. All feeders produce exactly this, so that any of
 * them can be replaced while the composite runs.
 */
export const TILE_W = 960;
export const TILE_H = 540;
/** Always given to ffmpeg as this ratio: with 30, it would repeat a frame every 33 s. */
export const FPS_RATIONAL = '30000/1001';
export const FPS = 30_000 / 1001;
/** The bytes of a frame in yuv420p. */
export const FRAME_BYTES = TILE_W * TILE_H * 1.5;
/** Audio samples per second. */
export const AR = 48_000;
export const ACH = 2;
/** The bytes of one sample of both channels, 16 bits each. */
export const AUDIO_QUANTUM = ACH * 2;
