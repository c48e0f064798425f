/** Loads the small files that many segments need: keys and initialisation sections. */
import { buffer } from 'node:stream/consumers';
import { hasExpired } from '../streamLife.js';
import { timed } from '../tveSession.js';
import { verifyResource } from './addresses.js';
import type { RelayEntry } from './entries.js';
import { harvestNetwork } from './harvests.js';
import type { RelayDeps } from './state.js';

/** Takes the relay's path of a file. Returns a short name for it, because ffmpeg limits the length of an address. */
export function nameShared({ sharedFiles }: RelayEntry, path: string | undefined): string {
  const [, token, name] = /\/r\/([^.]+\.([^?]+))/.exec(path ?? '') ?? [];
  if (token === undefined || name === undefined) return '';
  if (!sharedFiles.has(name)) sharedFiles.set(name, { token, data: null });
  return name;
}

/** The file is kept, because its address may expire before the next segment needs it. */
export async function loadShared(deps: RelayDeps, entry: RelayEntry, name: string): Promise<Buffer> {
  const file = entry.sharedFiles.get(name);
  const url = file && verifyResource(entry.id, file.token);
  if (!url) throw new Error('unknown key or initialisation section');
  file.data ??= timed(async (signal) => {
    const { status, body } = await deps.fetch(url, entry.headers, signal, entry.cookies);
    if (status === 200) return buffer(body);
    body.destroy();
    // The playlist may still load, and would go on naming the expired address of the key.
    if (hasExpired({ status }, entry.lastGoodAt.video, deps.now()))
      void harvestNetwork(entry.id, `key ${status}`);
    throw new Error(`key or initialisation section ${status}`);
  });
  return file.data.catch((error: unknown) => {
    file.data = null;
    throw error;
  });
}
