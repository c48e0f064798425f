/** Looks at the recordings that the agent has made. */
import { execFileSync } from 'node:child_process';
import { readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import { resolveFfprobeBin } from '../../src/services/media/platform.js';

/**
 * ffmpeg analyses 5 s of a stream before it writes the first byte of a recording. With this delay, the simulated tuner
 * sends them at once.
 */
export const AHEAD_MS = -8000;

export function recordingsDir(): string {
  return process.env.TREVIK_RECORDINGS_DIR ?? join(homedir(), 'Trevik', 'Recordings');
}

/** Returns the recordings in the folders of their shows, without the links beside those folders. */
export function files(): string[] {
  const names = readdirSync(recordingsDir(), { recursive: true, encoding: 'utf8' });
  return names.filter((name) => name.includes('/')).sort();
}

/** Waits until a running capture has written enough to be worth keeping. */
export async function watchable(title = 'Evening News') {
  const { getActiveRecordings } = await import('../../src/services/recording/recorder.js');
  return vi.waitFor(() => {
    const recording = getActiveRecordings().find((active) => active.title === title);
    if (!recording || statSync(recording.filePath).size < 1_048_576) throw new Error('not yet');
    return recording;
  });
}

/** Returns what a player finds in a recording. */
export function probe(path: string): { codecs: string[]; seconds: number } {
  const args = ['-v', 'error', '-show_entries', 'stream=codec_name:format=duration', '-of', 'json', path];
  const { streams, format } = JSON.parse(execFileSync(resolveFfprobeBin(), args, { encoding: 'utf8' }));
  const codecs = streams.map((stream: { codec_name: string }) => stream.codec_name);
  return { codecs, seconds: Number(format.duration) };
}
