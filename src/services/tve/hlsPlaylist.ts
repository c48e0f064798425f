/** Parses the HLS playlists of TV networks, chooses the renditions to record, and replaces the addresses in playlists. */

export type EncryptionClass = 'none' | 'aes128' | 'drm';

export interface HlsVariant {
  /** The absolute address of the variant's media playlist. */
  uri: string;
  /** Bits per second; 0 when unknown. */
  bandwidth: number;
  /** Both null when the playlist names no usable size. */
  width: number | null;
  height: number | null;
  codecs: string | null;
  audioGroup: string | null;
}

export interface HlsRendition {
  type: string;
  groupId: string;
  /** Null when the rendition has no playlist of its own: its sound is part of the video segments. */
  uri: string | null;
  name: string | null;
  isDefault: boolean;
  language: string | null;
}

export interface MasterPlaylist {
  variants: HlsVariant[];
  renditions: HlsRendition[];
}

/** Lines of the tallest picture that is recorded. */
export const MAX_RECORD_HEIGHT = 1080;

const STRENGTH: EncryptionClass[] = ['none', 'aes128', 'drm'];
const STREAM_TAG = '#EXT-X-STREAM-INF:';
const MEDIA_TAG = '#EXT-X-MEDIA:';
const KEY_TAGS = ['#EXT-X-KEY:', '#EXT-X-SESSION-KEY:'];
const TAGS_WITH_ADDRESS = ['#EXT-X-KEY:', '#EXT-X-MAP:'];
/** Ends a playlist that does not get any more segments. */
export const END_TAG = '#EXT-X-ENDLIST';
/** ffmpeg reads whole segments, and the addresses of partial ones would bypass the relay. */
const LOW_LATENCY_TAGS = [
  '#EXT-X-PART:',
  '#EXT-X-PRELOAD-HINT:',
  '#EXT-X-RENDITION-REPORT:',
  '#EXT-X-SERVER-CONTROL:',
  '#EXT-X-PART-INF:',
];

export function isPlaylist(text: string): boolean {
  return text.trimStart().startsWith('#EXTM3U'); // trimStart also removes a byte-order mark
}

export function isMasterPlaylist(text: string): boolean {
  return isPlaylist(text) && text.split(/\r\n?|\n/).some((line) => line.startsWith(STREAM_TAG));
}

/** Returns true for a playlist that does not get any more segments. */
export function isFinished(text: string): boolean {
  return linesOf(text).includes(END_TAG);
}

/** Returns the attributes of a tag, with names in capitals and values without quotes. */
export function parseAttributes(list: string): Map<string, string> {
  const found = list.matchAll(/([A-Za-z0-9-]+)=(?:"([^"]*)"|([^,]*))/g);
  return new Map(
    Array.from(found, ([, name = '', quoted, plain]) => [name.toUpperCase(), quoted ?? plain ?? '']),
  );
}

/** Only AES-128 with a plain key, which the server hands to a signed-in session, can be recorded. */
export function encryptionOfKeyTag(attributes: Map<string, string>): EncryptionClass {
  const method = (attributes.get('METHOD') ?? 'NONE').toUpperCase();
  const keyFormat = (attributes.get('KEYFORMAT') ?? 'identity').toLowerCase();
  if (method === 'NONE') return 'none';
  return method === 'AES-128' && keyFormat === 'identity' ? 'aes128' : 'drm';
}

export function strongerEncryption(one: EncryptionClass, other: EncryptionClass): EncryptionClass {
  return STRENGTH.indexOf(one) > STRENGTH.indexOf(other) ? one : other;
}

/** Returns the strongest encryption in the key tags of the playlist. */
export function classifyEncryption(text: string): EncryptionClass {
  return linesOf(text)
    .filter((line) => KEY_TAGS.some((tag) => line.startsWith(tag)))
    .map((line) => encryptionOfKeyTag(attributesOf(line)))
    .reduce(strongerEncryption, 'none');
}

/** Throws when an address in the playlist cannot be resolved. */
export function parseMasterPlaylist(text: string, baseUrl: string): MasterPlaylist {
  const master: MasterPlaylist = { variants: [], renditions: [] };
  const lines = linesOf(text);
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at] ?? '';
    if (line.startsWith(MEDIA_TAG)) {
      master.renditions.push(parseRendition(attributesOf(line), baseUrl));
    } else if (line.startsWith(STREAM_TAG)) {
      at = lines.findIndex((next, index) => index > at && next !== '' && !next.startsWith('#'));
      if (at < 0) break;
      master.variants.push(parseVariant(attributesOf(line), new URL(lines[at] ?? '', baseUrl).href));
    }
  }
  return master;
}

/**
 * Returns the variant to record: the one with the highest bandwidth that is not taller than `maxHeight`. A variant
 * without a size may contain only audio or still images, so it is chosen only if no variant has a size.
 */
export function pickVariant(variants: HlsVariant[], maxHeight = MAX_RECORD_HEIGHT): HlsVariant | null {
  const sized = variants.filter(({ height }) => height !== null && height <= maxHeight);
  const pool = sized.length > 0 ? sized : variants.filter(({ height }) => height === null);
  return pool.reduce<HlsVariant | null>(
    (best, variant) => (best === null || variant.bandwidth > best.bandwidth ? variant : best),
    null,
  );
}

/** Returns the variant's separate sound, or null if the sound is part of the video segments. */
export function pickAudio({ renditions }: MasterPlaylist, { audioGroup }: HlsVariant): HlsRendition | null {
  const group = renditions.filter(({ type, groupId }) => type === 'AUDIO' && groupId === audioGroup);
  const english = group.find(({ language }) => language?.startsWith('en'));
  const chosen = group.find(({ isDefault }) => isDefault) ?? english ?? group[0];
  return chosen?.uri ? chosen : null;
}

/**
 * Replaces every address in a media playlist by the result of `mapUrl`. Removes the end mark, because ffmpeg would stop
 * there, but the network's next stream follows. Throws when an address cannot be resolved or mapped.
 */
export function rewriteMediaPlaylist(text: string, baseUrl: string, mapUrl: (url: string) => string): string {
  const map = (uri: string) => mapUrl(new URL(uri, baseUrl).href);
  const startsWithOneOf = (line: string, tags: string[]) => tags.some((tag) => line.startsWith(tag));
  const lines = linesOf(text)
    .filter((line) => line !== '' && line !== END_TAG && !startsWithOneOf(line, LOW_LATENCY_TAGS))
    .map((line) => {
      if (startsWithOneOf(line, TAGS_WITH_ADDRESS))
        return line.replace(/\bURI="([^"]*)"/, (_, uri: string) => `URI="${map(uri)}"`);
      return line.startsWith('#') ? line : map(line);
    });
  return `${lines.join('\n')}\n`;
}

/** Returns a master playlist with one variant, and with one audio rendition if the sound is separate. */
export function buildLocalMaster(
  variant: HlsVariant,
  videoPath: string,
  audio?: { rendition: HlsRendition; path: string },
): string {
  const { bandwidth, width, height, codecs } = variant;
  const stream = [
    `BANDWIDTH=${bandwidth || 1}`,
    ...(width && height ? [`RESOLUTION=${width}x${height}`] : []),
    ...(codecs ? [`CODECS="${codecs}"`] : []),
    ...(audio ? ['AUDIO="aud"'] : []),
  ];
  return [
    '#EXTM3U',
    '#EXT-X-VERSION:3',
    ...(audio ? [`${MEDIA_TAG}${audioAttributes(audio.rendition, audio.path)}`] : []),
    `${STREAM_TAG}${stream.join(',')}`,
    videoPath,
    '',
  ].join('\n');
}

function audioAttributes({ name, language }: HlsRendition, path: string): string {
  const quote = (text: string) => `"${text.replaceAll('"', '')}"`;
  return [
    'TYPE=AUDIO,GROUP-ID="aud"',
    `NAME=${quote(name ?? 'Audio')}`,
    'DEFAULT=YES,AUTOSELECT=YES',
    ...(language ? [`LANGUAGE=${quote(language)}`] : []),
    `URI="${path}"`,
  ].join(',');
}

function parseVariant(attributes: Map<string, string>, uri: string): HlsVariant {
  const [, width, height] = /^(\d+)x(\d+)$/.exec(attributes.get('RESOLUTION') ?? '') ?? [];
  return {
    uri,
    bandwidth: Number(attributes.get('AVERAGE-BANDWIDTH') ?? attributes.get('BANDWIDTH')) || 0,
    width: width === undefined ? null : Number(width),
    height: height === undefined ? null : Number(height),
    codecs: attributes.get('CODECS') ?? null,
    audioGroup: attributes.get('AUDIO') ?? null,
  };
}

function parseRendition(attributes: Map<string, string>, baseUrl: string): HlsRendition {
  const uri = attributes.get('URI');
  return {
    type: (attributes.get('TYPE') ?? '').toUpperCase(),
    groupId: attributes.get('GROUP-ID') ?? '',
    uri: uri ? new URL(uri, baseUrl).href : null,
    name: attributes.get('NAME') ?? null,
    isDefault: attributes.get('DEFAULT')?.toUpperCase() === 'YES',
    language: attributes.get('LANGUAGE') ?? null,
  };
}

function attributesOf(tagLine: string): Map<string, string> {
  return parseAttributes(tagLine.slice(tagLine.indexOf(':') + 1));
}

function linesOf(text: string): string[] {
  return text.split(/\r\n?|\n/).map((line) => line.trim());
}
