/**
 * Turns the segments of a network into plain transport streams where ffmpeg could not read the network's own ones well.
 *
 * Fragmented MP4 describes its pictures in an initialisation section, and ffmpeg uses only the first one of a stream. Adverts with
 * another one would be unreadable, and so would be the whole programme after a start during an advert.
 *
 * Encrypted segments are decrypted, because the relay may have to change their PIDs and time stamps.
 */
import { createDecipheriv } from 'node:crypto';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream';
import { firstSegmentNumber } from '../../../util/firstSegmentNumber.js';
import { startMediaProcess } from '../../media/mediaProcess.js';
import { classifyEncryption, parseAttributes } from '../hlsPlaylist.js';
import { EXTENSION } from './addresses.js';
import type { RelayEntry } from './entries.js';
import { loadShared, nameShared } from './sharedFiles.js';
import type { RelayDeps } from './state.js';

const MAP_TAG = '#EXT-X-MAP:';
const KEY_TAG = '#EXT-X-KEY:';
const KEY_BYTES = 16;
const TO_TRANSPORT_STREAM = [
  ...'-hide_banner -loglevel error -copyts -i pipe:0 -map 0:v? -map 0:a? -c copy'.split(' '),
  ...'-muxdelay 0 -muxpreload 0 -mpegts_flags +initial_discontinuity -f mpegts pipe:1'.split(' '),
];

/** Returns true if ffmpeg has to decrypt the segments of the playlist itself. */
export function staysEncrypted(playlist: string): boolean {
  const isPlain = !playlist.includes(MAP_TAG) && !playlist.includes('BYTERANGE');
  return !isPlain && classifyEncryption(playlist) !== 'none';
}

/**
 * Takes a rewritten playlist. Returns it without initialisation sections and keys. The address of each segment then names those
 * that it needs.
 */
export function withPlainSegments(entry: RelayEntry, playlist: string): string {
  const isPlain = !playlist.includes(MAP_TAG) && classifyEncryption(playlist) === 'none';
  if (isPlain || playlist.includes('BYTERANGE') || staysEncrypted(playlist)) return playlist;
  let number = firstSegmentNumber(playlist);
  let section = '';
  let key = '';
  let vector: string | undefined;
  const lines = playlist.split('\n').flatMap((line) => {
    const attributes = parseAttributes(line);
    if (line.startsWith(MAP_TAG)) {
      section = nameShared(entry, attributes.get('URI'));
      return [];
    }
    if (line.startsWith(KEY_TAG)) {
      key = nameShared(entry, attributes.get('URI'));
      vector = attributes.get('IV')?.slice('0x'.length);
      return [];
    }
    if (line === '' || line.startsWith('#')) return line;
    const needs = [section, key, vector ?? number.toString(16)]; // RFC 8216, section 5.2
    number += 1;
    return line.replace(EXTENSION, `?${needs.join(',')}.ts`);
  });
  return lines.join('\n');
}

/**
 * Takes the query of a segment's address. Returns the function that makes the segment plain, or null if it is plain already.
 * Rejects if what the segment needs cannot be loaded.
 */
export async function plainReader(
  deps: RelayDeps,
  entry: RelayEntry,
  query: string,
): Promise<((segment: Readable) => AsyncIterable<Buffer>) | null> {
  const [section = '', key = '', vector = ''] = query.slice(0, -'.ts'.length).split(',');
  if (key !== '') {
    const file = await loadShared(deps, entry, key);
    const secret = file.subarray(0, KEY_BYTES); // some files end with a line break
    return (segment) => decrypt(segment, secret, Buffer.from(vector.padStart(32, '0'), 'hex'));
  }
  if (section === '') return null;
  const initSection = await loadShared(deps, entry, section);
  return (segment) => toTransportStream(segment, initSection);
}

async function* decrypt(segment: AsyncIterable<Buffer>, key: Buffer, vector: Buffer): AsyncGenerator<Buffer> {
  const decipher = createDecipheriv('aes-128-cbc', key, vector);
  for await (const chunk of segment) yield decipher.update(chunk);
  try {
    yield decipher.final();
  } catch {
    // Some networks do not pad their segments, and players accept that.
  }
}

function toTransportStream(segment: Readable, initSection: Buffer): Readable {
  const child = startMediaProcess('ffmpeg', TO_TRANSPORT_STREAM, { stdio: 'pipe' });
  const { stdin, stdout } = child;
  if (stdin === null || stdout === null) throw new Error('ffmpeg has no pipes');
  child.on('error', () => {}); // its output closes too
  stdout.once('close', () => child.kill('SIGKILL')); // it would wait for a segment that does not arrive
  stdin.write(initSection);
  pipeline(segment, stdin, () => {});
  return stdout;
}
