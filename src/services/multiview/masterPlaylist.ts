/** Corrects the composite's master playlist for players. ffmpeg rewrites the file itself, so this is done for each request. */

/**
 * Names each audio rendition after its tile, so that players can switch to the tile that the viewer looks at. Removes the
 * variants without video, which a player with little bandwidth would choose, and declares that there are no captions.
 */
export function rewriteCompositeMaster(text: string): string {
  let tiles = 0;
  let skipsAddress = false;
  const edited = text.split('\n').flatMap((line) => {
    if (skipsAddress) {
      skipsAddress = false;
      return [];
    }
    if (line.startsWith('#EXT-X-STREAM-INF:')) {
      skipsAddress = !/CODECS="[^"]*avc1/.test(line);
      return skipsAddress ? [] : [withoutCaptions(line)];
    }
    if (!line.startsWith('#EXT-X-MEDIA:')) return [line];
    if (line.includes('TYPE=CLOSED-CAPTIONS')) return [];
    const tile = /URI="stream_(slot\d+)\.m3u8"/.exec(line)?.[1];
    if (tile === undefined || !line.includes('TYPE=AUDIO')) return [line];
    // A group may have only one default (RFC 8216, section 4.3.4.1.1).
    const isDefault = tiles === 0 ? 'YES' : 'NO';
    tiles += 1;
    return [
      line
        .replace(/NAME="[^"]*"/, `NAME="${tile}"`)
        .replace('DEFAULT=YES', `DEFAULT=${isDefault},AUTOSELECT=NO`),
    ];
  });
  return edited.join('\n');
}

function withoutCaptions(line: string): string {
  const captions = /CLOSED-CAPTIONS=(?:NONE|"[^"]*")/;
  return captions.test(line)
    ? line.replace(captions, 'CLOSED-CAPTIONS=NONE')
    : `${line},CLOSED-CAPTIONS=NONE`;
}
