/** Starts simulated ffmpeg processes. */
import type { MediaProcessOptions, MediaResult } from '../../../../../../src/services/media/mediaProcess.js';
import { outside } from '../../../outside.js';

export const TROUBLE = /error|fail|invalid|cannot|unable/i;

export const startMediaProcess = (
  _program: string,
  args: readonly string[],
  { onErrorLine = () => {} }: MediaProcessOptions = {},
) => outside.startFfmpeg(args, onErrorLine);

/** The agent's tests of the encoders all fail, so that it encodes in software. */
export const runMediaProcess = async (): Promise<MediaResult> => ({
  code: null,
  output: Buffer.alloc(0),
  errors: '',
});
